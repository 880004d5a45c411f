import { expect, it, vi } from 'vitest';
import { CertMgmtService } from '../certops/cert-mgmt-service';
import { Logger } from '../core/logger';
import { TokenMgmtService } from '../token/token-mgmt-service';
import { LogMgmtService } from './log-mgmt-service';
import { ServiceManager } from './service-manager';

it('starts, lists and stops the services in their order, past a failed and a disabled one', async () => {
  const lines: string[] = [];
  const write = (level: string, name: string, line: string) => lines.push(`${level} ${name}.${line}`);
  Logger.getInstance().setTarget({ level: 'debug', write });
  const manager = ServiceManager.getInstance();
  expect(manager.getAll()).toEqual([]);
  const stopped: string[] = [];
  for (const service of [LogMgmtService, TokenMgmtService, CertMgmtService].map((each) =>
    each.getInstance(),
  )) {
    const stop = service.stop.bind(service);
    vi.spyOn(service, 'stop').mockImplementation(() => {
      stopped.push(service.name);
      return stop();
    });
  }
  LogMgmtService.getInstance().setEnable(false);
  const load = vi.spyOn(CertMgmtService.getInstance(), 'load').mockRejectedValueOnce(new Error('no token'));

  const states = () => manager.getAll().map(({ name, status }) => `${name} ${status}`);
  await manager.start();
  const running = [
    'LogMgmtService INACTIVE',
    'TokenMgmtService ACTIVE',
    'CertMgmtService ACTIVE',
    'APIService ACTIVE',
    'DiagnosisService ACTIVE',
    'PostScriptService ACTIVE',
    'AuthMgmtService ACTIVE',
    'UpdateService ACTIVE',
    'JobMgmtService ACTIVE',
    'LocalInfoService ACTIVE',
  ];
  expect(states()).toEqual(running);
  expect(lines).toContain('error ServiceManager.start():CertMgmtService:no token');

  await manager.start();
  expect(states()).toEqual(running);
  expect(load).toHaveBeenCalledTimes(1);

  await manager.stop();
  expect(stopped).toEqual(['TokenMgmtService', 'CertMgmtService']);
  await manager.start();
  expect(load).toHaveBeenCalledTimes(2);
});
