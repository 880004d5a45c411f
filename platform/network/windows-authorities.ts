/*
 * Reads the certificate stores of Windows through crypt32.dll, which is loaded only when the
 * function is called. One helper turns a store into PEM texts, and the result is the ROOT store
 * without what Disallowed holds.
 */
import koffi from 'koffi';

/** The authorities that Windows trusts, also by the policy of a company, in PEM. */
export function readWindowsAuthorities(): string[] {
  // Order and widths must match the native structure, since koffi finds the fields by their
  // offsets.
  const Context = koffi.struct({
    encoding: 'uint32_t',
    bytes: 'void *',
    length: 'uint32_t',
    info: 'void *',
    store: 'void *',
  });
  const crypt32 = koffi.load('crypt32.dll');
  const CertOpenSystemStore = crypt32.func('void *CertOpenSystemStoreW(uintptr_t provider, str16 name)');
  const CertEnumCertificatesInStore = crypt32.func(
    'void *CertEnumCertificatesInStore(void *store, void *previous)',
  );
  const CertCloseStore = crypt32.func('bool CertCloseStore(void *store, uint32_t flags)');

  const read = (name: string): string[] => {
    const store = CertOpenSystemStore(0, name);
    if (!store) return [];
    const found: string[] = [];
    // Each call frees the certificate before.
    for (let at = CertEnumCertificatesInStore(store, null); at; at = CertEnumCertificatesInStore(store, at)) {
      const { bytes, length } = koffi.decode(at, Context) as { bytes: unknown; length: number };
      // The bytes have to be copied before the next call frees the certificate.
      const der = Buffer.from(koffi.decode(bytes, 'uint8_t', length) as Uint8Array);
      found.push(`-----BEGIN CERTIFICATE-----\n${der.toString('base64')}\n-----END CERTIFICATE-----`);
    }
    CertCloseStore(store, 0);
    return found;
  };
  // Comparing texts works because both lists are encoded in the same way.
  const refused = new Set(read('Disallowed'));
  return read('ROOT').filter((certificate) => !refused.has(certificate));
}
