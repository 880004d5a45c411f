import type { CommandParameter } from '../../../common/commands';
import type { ImportOptions } from '../../../common/token-results';
import { CertDto, parseNames } from '../records/cert-dto';
import type { CommandRunner } from './command-runner';
import { IPCException } from './ipc-exception';

export const certificateCalls = (commands: CommandRunner) => {
  const find = async (where: string, parameter?: CommandParameter<'certificate'>) => {
    const { certificates } = await commands.run(where, 'certificate', parameter);
    return certificates.map((record) => new CertDto(record));
  };

  return {
    getCertificates: () => find('getCertificates'),

    /** Two tokens can give their certificates the same id. */
    async getCertificateById(id: string, tokenId: string) {
      return (await find('getCertificateById', { id, tokenId }))[0] ?? null;
    },

    async getCertificateBySpkiHash(spkiHash: string) {
      return (await find('getCertificateBySpkiHash', { spkiHash }))[0] ?? null;
    },

    /** Reads a certificate or key file. A file that can't be read is an answer, not an exception. */
    async parseFile(datab64: string, password = '') {
      const reply = await commands.exchange('parseFile', 'parseFile', { datab64, password });
      return { ...reply, certs: (reply.certs ?? []).map(parseNames) };
    },

    /** `importCA` holds the SHA-256 thumbprints of the CA certificates to take along, or their serials. */
    importCert: (
      tokenId: string,
      format: string,
      datab64: string,
      passwd: string,
      importCA: string[],
      extractable?: boolean,
      options?: ImportOptions,
    ) =>
      commands.run('importCert', 'importCert', {
        tokenId,
        format,
        datab64,
        passwd,
        importCA,
        extractable,
        options,
      }),

    async exportCert(
      tokenId: string,
      certId: string,
      format: 'PKCS12' | 'GLCK',
      passwd: string,
      importCA: string[],
      encAlgo?: string,
    ) {
      if (encAlgo && encAlgo !== 'AES-256-CBC' && encAlgo !== 'DES-EDE3-CBC') {
        throw new IPCException('exportCert', `Unsupported encAlgo: ${encAlgo}`);
      }
      const parameter = { tokenId, format, certId, passwd, importCA, encAlgo };
      return commands.run('exportCert', 'exportCert', parameter);
    },

    /** Deletes the keys with it. */
    async deleteCert(tokenId: string, certId: string) {
      await commands.run('deleteCert', 'deleteCert', { tokenId, certId });
      return true;
    },

    /** No command imports a key alone. */
    async importKey(_tokenId: string, _format: string, _datab64: string, _passwd: string) {
      return false;
    },
  };
};
