import type { ServiceConfig, ServiceSetting } from '../../common/configuration';
import { ActionStatus } from '../../common/enums';
import { Lock } from './lock';
import { Logger } from './logger';

const log = Logger.getLogger('Service');

/** Handed from `start` and `stop` to the service's own steps. */
export type ServiceCallback = (...args: unknown[]) => unknown;

/** The base of the long-lived services. Their life-cycle steps, and whatever else takes the lock, run one by one. */
export abstract class Service {
  index: number;
  name: string;
  enable: boolean;
  type = 'Service';
  startedAt = new Date();
  updatedAt = new Date();
  status: 'ACTIVE' | 'INACTIVE' = 'INACTIVE';
  error = '';
  setting: ServiceSetting;
  readonly apipath: string[] = [];
  #actionStatus = ActionStatus.NONE;
  /** Those who want to know how the user's operation ends. */
  private waiting: ((status: ActionStatus) => void)[] = [];
  /** Its key is `name`. It doesn't let its holder in again. */
  protected readonly lock = new Lock();

  constructor({ index, name, enable, setting }: ServiceConfig) {
    this.index = index;
    this.name = name;
    this.enable = enable;
    this.setting = setting;
  }

  /** Each service has its own. */
  static getInstance(): Service {
    throw new Error('Not Implemented');
  }

  /** What a kind of service does of its own in each step. */
  protected async _start(_callback?: ServiceCallback): Promise<void> {}
  protected async _update(): Promise<void> {}
  protected async _stop(_callback?: ServiceCallback): Promise<void> {}

  async start(callback?: ServiceCallback): Promise<void> {
    await this.lock.acquire(this.name, async () => {
      if (this.status === 'ACTIVE') {
        log.warn(`start():${this.name} is active already`);
        return;
      }
      if (!this.enable) return;
      this.status = 'ACTIVE';
      await this._start(callback);
    });
  }

  async update(): Promise<void> {
    await this.lock.acquire(this.name, async () => {
      if (this.enable) await this._update();
    });
  }

  async stop(callback?: ServiceCallback): Promise<void> {
    await this.lock.acquire(this.name, async () => {
      if (!this.enable) return;
      await this._stop(callback);
      this.status = 'INACTIVE';
    });
  }

  async reload(): Promise<void> {}

  getIndex(): number {
    return this.index;
  }

  setIndex(index: number): void {
    this.index = index;
  }

  isEnable(): boolean {
    return this.enable;
  }

  setEnable(enable: boolean): void {
    this.enable = enable;
  }

  getName(): string {
    return this.name;
  }

  setName(name: string): void {
    this.name = name;
  }

  getType(): string {
    return this.type;
  }

  setType(type: string): void {
    this.type = type;
  }

  getStartedAt(): Date {
    return this.startedAt;
  }

  setStartedAt(time: Date): void {
    this.startedAt = time;
  }

  getUpdatedAt(): Date {
    return this.updatedAt;
  }

  setUpdatedAt(time: Date): void {
    this.updatedAt = time;
  }

  getStatus(): Service['status'] {
    return this.status;
  }

  setStatus(status: Service['status']): void {
    this.status = status;
  }

  getActionStatus(): ActionStatus {
    return this.actionStatus;
  }

  /** Of the user's operation that the service runs. */
  get actionStatus(): ActionStatus {
    return this.#actionStatus;
  }

  set actionStatus(status: ActionStatus) {
    this.#actionStatus = status;
    if (status !== ActionStatus.RUNNING) for (const tell of this.waiting.splice(0)) tell(status);
  }

  /** How the user's operation ends, or the last one has ended. */
  waitForEnd(): Promise<ActionStatus> {
    if (this.actionStatus !== ActionStatus.RUNNING) return Promise.resolve(this.actionStatus);
    return new Promise((resolve) => this.waiting.push(resolve));
  }

  getError(): string {
    return this.error;
  }

  setError(error: string): void {
    this.error = error;
  }

  getSetting(): ServiceSetting {
    return this.setting;
  }

  setSetting(setting: ServiceSetting): void {
    this.setting = setting;
  }

  getAPIPath(): string[] {
    return this.apipath;
  }

  addAPIPath(path: string): void {
    this.apipath.push(path);
  }

  /** The local API lists the services. What a service works with stays out of it. */
  toJSON() {
    const { index, name, enable, type, startedAt, updatedAt, status, actionStatus, error, setting, apipath } =
      this;
    return { index, name, enable, type, startedAt, updatedAt, status, actionStatus, error, setting, apipath };
  }
}
