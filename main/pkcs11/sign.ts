import { MechanismEnum } from '../../platform/cryptoki/constants';
import type { HandleObject } from '../../platform/cryptoki/handle-object';
import type { MechanismType } from '../../platform/cryptoki/mechanism-record';
import { runCall } from '../../platform/cryptoki/running-calls';
import type { Session } from '../../platform/cryptoki/session';
import type { Cryptoki } from '../../platform/cryptoki/types';
import { Logger } from '../core/logger';
import { Mechanism } from './mechanism';

const log = Logger.getLogger('Sign');

type SignCallback = (error: unknown, signature?: Buffer) => void;

/** One signing operation. It starts when it is made, and ends with `once` or `final`. */
export class Sign {
  constructor(
    readonly session: Session,
    readonly mechanism: MechanismType,
    key: HandleObject,
    readonly lib: Cryptoki = session.lib,
  ) {
    this.log('C_SignInit');
    lib.C_SignInit(session.handle, Mechanism.create(mechanism), key.handle);
  }

  /** Signs everything at once. With a callback this returns before the outcome is told. */
  once(data: Uint8Array): Buffer;
  once(data: Uint8Array, callback: SignCallback): void;
  once(data: Uint8Array, callback?: SignCallback): Buffer | undefined {
    if (!callback) {
      this.log('C_Sign');
      return this.lib.C_Sign(this.session.handle, data, this.getSignatureBufferSize());
    }
    // The library has its say at once: nothing else may come between the start of an operation and its end.
    try {
      setImmediate(callback, undefined, this.once(data));
    } catch (error) {
      setImmediate(callback, error);
    }
    return undefined;
  }

  /** `once` beside the event loop. */
  onceAsync(data: Uint8Array): Promise<Buffer> {
    this.log('C_Sign');
    const room = this.getSignatureBufferSize();
    return runCall(this.lib, (lib) => lib.C_SignAsync(this.session.handle, data, room));
  }

  update(data: Uint8Array): void {
    this.log('C_SignUpdate');
    try {
      this.lib.C_SignUpdate(this.session.handle, data);
    } catch (error) {
      this.abandon();
      throw error;
    }
  }

  final(): Buffer {
    this.log('C_SignFinal');
    return this.lib.C_SignFinal(this.session.handle, this.getSignatureBufferSize());
  }

  /** Bytes of the longest signature of the mechanism's family. */
  getSignatureBufferSize(): number {
    const name = MechanismEnum[Mechanism.create(this.mechanism).mechanism] ?? '';
    if (/^(HASH_)?ML_DSA/.test(name)) return 4627;
    if (/^(HASH_)?SLH_DSA/.test(name)) return 49856;
    return 1024;
  }

  /** A session has only one signing operation, and one left open would refuse the next. */
  private abandon(): void {
    try {
      this.final();
    } catch {
      // The library had ended it already.
    }
  }

  private log(method: string): void {
    log.info(`${method}():hSession = ${this.session.handle.toString('hex')}`);
  }
}
