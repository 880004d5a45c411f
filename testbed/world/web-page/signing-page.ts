import { LocalApiClient, toBase64 } from './local-api-client';

/** Signs a text with one of the visitor's certificates. */

const find = <T extends HTMLElement>(id: string) => document.getElementById(id) as T;
const choice = find<HTMLSelectElement>('certificate');
const outcome = find('outcome');

/** Only a program that runs beside an installed one has another port. */
const port = new URLSearchParams(location.search).get('port') ?? '8900';
const connect = () => LocalApiClient.open(`http://localhost:${port}`);

/** By the key's type. */
const ALGORITHMS: Record<string, object> = {
  RSA: { sigAlgo: 'sha256WithRsaEncryption', format: 'RSASSA-PKCS1-v1_5' },
  ECDSA: { sigAlgo: 'ecdsaWithSha256', format: 'ECDSA' },
};

const commonName = (subject: string) => String(new Map(JSON.parse(subject)).get('CN') ?? subject);

let certificates: Record<string, string>[] = [];

/** Shows why it didn't work. */
async function attempt(work: () => Promise<string>): Promise<void> {
  try {
    outcome.textContent = 'One moment…';
    outcome.textContent = await work();
  } catch (error) {
    outcome.textContent = `Failed: ${error instanceof Error ? error.message : error}`;
  }
}

find('find').addEventListener('click', () =>
  attempt(async () => {
    const reply = await (await connect()).run('certificate');
    if (!reply.success) throw new Error(reply.error);
    // Which ones have a private key is unknown while their key store is locked. Signing asks for its PIN.
    certificates = reply.certificates.filter(
      (each: Record<string, string>) => !each.isCA && ALGORITHMS[each.keyType!],
    );
    choice.replaceChildren(...certificates.map(({ subject }) => new Option(commonName(subject!))));
    return certificates.length > 0 ? 'Choose one and sign.' : 'There is none that this page can use.';
  }),
);

find('sign').addEventListener('click', () =>
  attempt(async () => {
    const certificate = certificates[choice.selectedIndex];
    if (!certificate) throw new Error('Choose a certificate first');
    const text = new TextEncoder().encode(find<HTMLTextAreaElement>('text').value);
    const reply = await (await connect()).run('sign', {
      tokenId: certificate.tokenId,
      certId: certificate.id,
      ...ALGORITHMS[certificate.keyType!],
      datab64: toBase64(text),
    });
    if (!reply.success) throw new Error(reply.error);
    return reply.datab64;
  }),
);
