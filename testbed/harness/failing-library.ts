import { ulong } from '../../companions/hvswkeystore/attributes';
import { CKA, CKR, ObjectClass } from '../../platform/cryptoki/constants';
import { Pkcs11Error } from '../../platform/cryptoki/error';
import type { Cryptoki } from '../../platform/cryptoki/types';

export interface Fault {
  /** Counted from 1, from the moment on that the fault is set. */
  call: number;
  /** With `DEVICE_REMOVED` and `SESSION_CLOSED` the session ends, and the login with it. */
  code: CKR;
  /** The card does the work, and only its answer is lost. */
  isDone?: boolean;
}

const ENDS_SESSIONS: readonly CKR[] = [CKR.DEVICE_REMOVED, CKR.SESSION_CLOSED];

/** Makes one call of a library fail. */
export class FailingLibrary {
  /** The function that failed. */
  failed = '';
  private wanted: Fault | undefined;
  private calls = 0;

  set fault(fault: Fault | undefined) {
    this.wanted = fault;
    this.calls = 0;
  }

  /** The library as that of a device, which is stricter than the software key store. */
  cover(library: Cryptoki): Cryptoki {
    const device = withoutPrivatePoints(library);
    const get = (_: Cryptoki, name: string) => {
      const member: unknown = Reflect.get(device, name);
      if (typeof member !== 'function') return member;
      const call = member.bind(device);
      return name.startsWith('C_')
        ? (...args: unknown[]) => this.run(library, name, () => call(...args))
        : call;
    };
    return new Proxy({} as Cryptoki, { get });
  }

  private run(library: Cryptoki, name: string, call: () => unknown): unknown {
    const { wanted } = this;
    if (!wanted || ++this.calls !== wanted.call) return call();
    this.failed = name.replace(/Async$/, '');
    const fail = () => {
      if (ENDS_SESSIONS.includes(wanted.code)) {
        for (const slot of library.C_GetSlotList(true)) library.C_CloseAllSessions(slot);
      }
      throw new Pkcs11Error(wanted.code, this.failed);
    };
    const answer = wanted.isDone ? call() : undefined;
    return name.endsWith('Async') ? Promise.resolve(answer).then(fail) : fail();
  }
}

/** PKCS#11 gives CKA_EC_POINT to public keys alone. */
function withoutPrivatePoints(library: Cryptoki): Cryptoki {
  const value: Cryptoki['C_GetAttributeValue'] = (session, object, types, partial) => {
    const answers = library.C_GetAttributeValue(session, object, types, partial);
    if (!types.includes(CKA.EC_POINT)) return answers;
    const [kind] = library.C_GetAttributeValue(session, object, [CKA.CLASS]);
    if (!kind?.value?.equals(ulong(ObjectClass.PRIVATE_KEY))) return answers;
    if (!partial) throw new Pkcs11Error(CKR.ATTRIBUTE_TYPE_INVALID, 'C_GetAttributeValue');
    return answers.map((answer) => (answer.type === CKA.EC_POINT ? { ...answer, value: undefined } : answer));
  };
  return Object.create(library, { C_GetAttributeValue: { value } });
}
