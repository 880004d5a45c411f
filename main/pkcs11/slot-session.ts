/*
 * Sessions opened on a slot are of this class, so the signing operations they create are this
 * folder's `Sign`, bound to the session.
 */
import type { HandleObject } from '../../platform/cryptoki/handle-object';
import type { MechanismType } from '../../platform/cryptoki/mechanism-record';
import { Session } from '../../platform/cryptoki/session';
import { Sign } from './sign';
import type { Slot } from './slot';

export class SlotSession extends Session<Slot> {
  override createSign(mechanism: MechanismType, key: HandleObject): Sign {
    return new Sign(this, mechanism, key);
  }
}
