import { X509Certificate } from 'node:crypto';
import { CKA, CKR, ObjectClass } from '../../platform/cryptoki/constants';
import { type Attributes, numberOf, required } from '../hvswkeystore/attributes';
import { toPrivateKey } from '../hvswkeystore/key-objects';
import { Refusal } from '../hvswkeystore/refusal';
import { softwareKeyStore } from '../hvswkeystore/settings';
import { TokenFolder } from '../hvswkeystore/token-folder';

/** For the TLS handshake alone. */
export interface ClientKey {
  key: string;
  cert: string;
}

/** The key pair with this CKA_ID on the token with this label. */
export function readClientKey({ token, cid, pin }: { token: string; cid: string; pin: string }): ClientKey {
  const id = Buffer.from(cid, 'hex');
  const has = (objectClass: ObjectClass) => (object: Attributes) =>
    numberOf(object, CKA.CLASS) === objectClass && object.get(CKA.ID)?.equals(id) === true;
  for (const folder of TokenFolder.list(softwareKeyStore().folder)) {
    const { header } = folder;
    if (header.label !== token) continue;
    const objects = folder.openObjects(header);
    // Certificates need no PIN: one that belongs to another token of this label must not be tried here.
    const certificate = objects.findNewest(has(ObjectClass.CERTIFICATE));
    if (!certificate) continue;
    const privateKey = objects.findNewest(has(ObjectClass.PRIVATE_KEY), folder.unlock('user', pin, header));
    if (!privateKey) throw new Refusal(CKR.KEY_HANDLE_INVALID);
    return {
      key: toPrivateKey(privateKey).export({ type: 'pkcs8', format: 'pem' }) as string,
      cert: new X509Certificate(required(certificate, CKA.VALUE)).toString(),
    };
  }
  throw new Error(`No certificate with the id ${cid} on a token "${token}"`);
}
