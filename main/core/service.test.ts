import { beforeEach, expect, it } from 'vitest';
import { Service, type ServiceCallback } from './service';

const entry = { index: 3, name: 'Sample', enable: true, setting: { authenticate: true } };

class Sample extends Service {
  readonly calls: string[] = [];
  failure?: Error;

  protected override async _start(callback?: ServiceCallback): Promise<void> {
    await this.step(`start ${this.status} ${callback?.()}`);
  }
  protected override async _update(): Promise<void> {
    await this.step('update');
  }
  protected override async _stop(): Promise<void> {
    await this.step(`stop ${this.status}`);
  }
  private async step(name: string): Promise<void> {
    this.calls.push(name);
    await Promise.resolve();
    this.calls.push('done');
    if (this.failure) throw this.failure;
  }
}

let service: Sample;

beforeEach(() => {
  service = new Sample(entry);
});

it('runs its steps one after the other, and starts only once until it is stopped', async () => {
  const callback = () => 'called';
  await Promise.all([
    service.start(callback),
    service.start(),
    service.update(),
    service.stop(),
    service.start(),
  ]);
  expect(service.calls.filter((call) => call !== 'done')).toEqual([
    'start ACTIVE called',
    'update',
    'stop ACTIVE',
    'start ACTIVE undefined',
  ]);
  expect(service.calls.filter((_, index) => index % 2 === 1)).toEqual(Array(4).fill('done'));
  expect(service.getStatus()).toBe('ACTIVE');
});

it('does nothing while it is switched off', async () => {
  service.setEnable(false);
  await Promise.all([service.start(), service.update(), service.stop()]);
  expect([service.calls, service.status]).toEqual([[], 'INACTIVE']);
});

it('keeps its state when a step fails, and takes the next one', async () => {
  service.failure = new Error('no port');
  await expect(service.start()).rejects.toThrow('no port');
  await expect(service.stop()).rejects.toThrow('no port');
  expect(service.status).toBe('ACTIVE');
  service.failure = undefined;
  await service.stop();
  expect(service.status).toBe('INACTIVE');
});

it('lists itself without what it works with', () => {
  const { setting, ...fields } = entry;
  const record = JSON.parse(JSON.stringify(service));
  expect(record).toMatchObject({ ...fields, setting, type: 'Service', actionStatus: 'NONE', error: '' });
  expect(Object.keys(record)).not.toContain('lock');
  expect(() => Service.getInstance()).toThrow('Not Implemented');
});
