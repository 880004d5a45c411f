import { readFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { dirname, join } from 'node:path';
import { PKCS11CertAttributes } from '../../common/enums';
import { createCryptoki as createKeyStore } from '../../companions/hvswkeystore';
import { bool, ulong } from '../../companions/hvswkeystore/attributes';
import { parsePrivateKeyInfo } from '../../companions/hvswkeystore/private-key-info';
import { CKA, CKC, CKR, ObjectClass } from '../../platform/cryptoki/constants';
import { Pkcs11Error } from '../../platform/cryptoki/error';
import type { Attribute, Cryptoki, Handle } from '../../platform/cryptoki/types';
import type { Credential } from './credentials';

export const isStandIn = true;

/**
 * Stands in for the library of the document-signing agent. What it gets as the PIN of a login tells it what to do
 * with the user's credentials: bring those of all regions, take all away, or unlock one.
 */
export function createCryptoki(path: string): Cryptoki {
  const name = 'Penwick Desktop Signer';
  const library = createKeyStore(path, () => ({
    folder: join(homedir(), '.quiremanager', 'credentials'),
    manufacturer: 'Penwick',
    description: name,
    model: 'Desktop Signer',
    loginRequired: false,
    slots: [{ description: name, manufacturer: 'Penwick' }],
  }));
  const service = join(dirname(path), '../credentials.json');
  let isLoggedIn = false;

  const login: Cryptoki['C_Login'] = (session, _userType, region) => {
    if (isLoggedIn) throw new Pkcs11Error(CKR.USER_ALREADY_LOGGED_IN, 'C_Login');
    const credentials: Credential[] = JSON.parse(readFileSync(service, 'utf8'));
    if (region === 'HKW_UNSYNC') removeAll(library, session);
    else if (region === 'HKW_ALL_REGIONS') {
      for (const credential of credentials) {
        if (!find(library, session, idOf(credential)).length) add(library, session, credential);
      }
    } else {
      const locked = credentials.find(({ region: place, userName }) => `${place}/${userName}` === region);
      if (!locked) throw new Pkcs11Error(CKR.PIN_INCORRECT, 'C_Login');
      for (const object of find(library, session, idOf(locked))) library.C_DestroyObject(session, object);
      add(library, session, { ...locked, status: 'ACTIVE' });
    }
    isLoggedIn = true;
  };
  const logout: Cryptoki['C_Logout'] = () => {
    if (!isLoggedIn) throw new Pkcs11Error(CKR.USER_NOT_LOGGED_IN, 'C_Logout');
    isLoggedIn = false;
  };
  return Object.create(library, {
    C_Login: { value: login },
    C_LoginAsync: { value: async (...args: Parameters<typeof login>) => login(...args) },
    C_Logout: { value: logout },
    close: { value: () => library.close() },
  });
}

const idOf = ({ region, userName }: Credential): Attribute => ({
  type: CKA.ID,
  value: Buffer.from(`${region}/${userName}`),
});

function find(library: Cryptoki, session: Handle, ...template: Attribute[]): Handle[] {
  library.C_FindObjectsInit(session, template);
  const found = library.C_FindObjects(session, 1000);
  library.C_FindObjectsFinal(session);
  return found;
}

function removeAll(library: Cryptoki, session: Handle): void {
  for (const objectClass of [ObjectClass.CERTIFICATE, ObjectClass.PRIVATE_KEY]) {
    for (const object of find(library, session, { type: CKA.CLASS, value: ulong(objectClass) })) {
      library.C_DestroyObject(session, object);
    }
  }
}

function add(library: Cryptoki, session: Handle, credential: Credential): void {
  const text = (type: number, value: string) => ({ type, value: Buffer.from(value) });
  const shared = [
    idOf(credential),
    { type: CKA.TOKEN, value: bool(true) },
    text(CKA.LABEL, `${credential.userName} (${credential.region})`),
  ];
  const key = parsePrivateKeyInfo(Buffer.from(credential.key, 'base64'));
  library.C_CreateObject(session, [
    ...shared,
    { type: CKA.CLASS, value: ulong(ObjectClass.PRIVATE_KEY) },
    { type: CKA.PRIVATE, value: bool(true) },
    { type: CKA.SIGN, value: bool(true) },
    ...[...key].map(([type, value]) => ({ type, value })),
  ]);
  library.C_CreateObject(session, [
    ...shared,
    { type: CKA.CLASS, value: ulong(ObjectClass.CERTIFICATE) },
    { type: CKA.CERTIFICATE_TYPE, value: ulong(CKC.X_509) },
    { type: CKA.VALUE, value: Buffer.from(credential.certificate, 'base64') },
    text(PKCS11CertAttributes.CERT_STATUS, credential.status),
    text(PKCS11CertAttributes.CERT_TYPE, credential.type),
    text(PKCS11CertAttributes.CKA_APPLICATION, credential.region),
    text(PKCS11CertAttributes.CKA_CERT_USER_NAME, credential.userName),
  ]);
}
