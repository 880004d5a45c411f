import { CKR } from '../../platform/cryptoki/constants';
import type { Transform } from './ciphers';
import { Refusal } from './refusal';
import type { Verify } from './signatures';

/** What a session can have under way, one of each. */
interface Kinds {
  sign: Transform;
  encrypt: Transform;
  decrypt: Transform;
  digest: Transform;
  verify: Verify;
  search: number[];
}

interface Operation<Kind extends keyof Kinds> {
  work: Kinds[Kind];
  /** True until the PIN was given again, for keys that ask for it before each use. */
  needsPin: boolean;
}

/** The operations of one session between their start and their end. */
export class Operations {
  private readonly active: { [Kind in keyof Kinds]?: Operation<Kind> } = {};

  /** `prepare` runs only when the way is free. */
  start<Kind extends keyof Kinds>(kind: Kind, prepare: () => Kinds[Kind], needsPin = false): void {
    if (this.active[kind]) throw new Refusal(CKR.OPERATION_ACTIVE);
    const operations: { [Each in Kind]?: Operation<Each> } = this.active;
    operations[kind] = { work: prepare(), needsPin };
  }

  get<Kind extends keyof Kinds>(kind: Kind): Kinds[Kind] {
    const operation = this.active[kind];
    if (!operation) throw new Refusal(CKR.OPERATION_NOT_INITIALIZED);
    return operation.work as Kinds[Kind];
  }

  /** Ends the operation, whatever its last step then gives. */
  finish<Kind extends keyof Kinds>(kind: Kind): Kinds[Kind] {
    const work = this.get(kind);
    const needsPin = this.active[kind]!.needsPin;
    delete this.active[kind];
    if (needsPin) throw new Refusal(CKR.USER_NOT_LOGGED_IN);
    return work;
  }

  get waitsForPin(): boolean {
    return Object.values(this.active).some((operation) => operation.needsPin);
  }

  acceptPin(): void {
    for (const operation of Object.values(this.active)) operation.needsPin = false;
  }
}
