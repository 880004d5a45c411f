/*
 * Shows that a status check whose OCSP responder keeps silent ends with its dialog or its window,
 * and that the next check then gets its turn. A local HTTP server plays the issuer: it serves the
 * CA certificate and OCSP answers, and leaves other paths without a response. Of two certificates
 * one names the answering path and one the silent path.
 */
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { afterAll, beforeAll, expect, it, vi } from 'vitest';
import { useDesktop } from '../../../platform/desktop';
import { RecordingDesktop } from '../../../platform/desktop/fixture/recording';
import { OpensslAuthority } from '../../../testbed/harness/openssl-authority';
import { ConfigManager } from '../../core/config/config-manager';
import { Certificate } from '../../pki/certificate';
import type { BaseToken } from '../../token/base-token';
import { TokenManager } from '../../token/token-manager';
import { registerEvents } from '../events';

const desktop = new RecordingDesktop();
useDesktop(desktop);
registerEvents();

let authority: OpensslAuthority;
const asked = vi.fn();
const server = createServer(async (request, response) => {
  asked(request.url);
  // Neither branch ends the response for /silence, so its client waits until it gives up.
  if (request.url === '/ca') response.end(authority.certificate);
  if (request.url === '/ocsp') response.end(authority.answer(Buffer.concat(await request.toArray())));
});

beforeAll(async () => {
  const config = ConfigManager.getInstance().getConfig();
  // Nobody would wait so long for a silent server.
  config.setting.hvTlsClient.timeoutSec = 600;
  vi.spyOn(ConfigManager.getInstance(), 'getConfig').mockReturnValue(config);
  // Port 0 lets the system pick a free port. The certificates contain the address, so they can be
  // issued only after this.
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  const at = `URI:http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  authority = new OpensslAuthority('Issuer', {
    answered: [`authorityInfoAccess = OCSP;${at}/ocsp, caIssuers;${at}/ca`],
    unanswered: [`authorityInfoAccess = OCSP;${at}/silence, caIssuers;${at}/ca`],
  });
  const [answered, unanswered] = ['answered', 'unanswered'].map((name) =>
    Certificate.parse(1, '', '', '', '', '', '', '', authority.issue(name, name)),
  );
  const findCertByThumbprint = async (name: string) => (name === 'answered' ? answered : unanswered);
  // No real token is needed: the thumbprint is a plain name that chooses one of the two
  // certificates.
  vi.spyOn(TokenManager.getInstance(), 'getToken').mockReturnValue({ findCertByThumbprint } as BaseToken);
});
afterAll(() => void server.closeAllConnections());

/** Each comes from a window of its own. */
const request = (parameter: object) => {
  const window = desktop.openWindow({ title: '', width: 1, height: 1 });
  return desktop.invoke('main', { from: 'Dashboard', parameter }, window);
};
/**
 * The thumbprint doubles as the check's id, so the dialog case can end the check as 'unanswered'.
 */
const check = (certThumbPrint: string) =>
  request({ type: 'TokenCommand', event: 'GetCertStatus', certThumbPrint, checkId: certThumbPrint });

it.each([
  { name: 'dialog', close: () => request({ type: 'Window', event: 'EndCheck', checkId: 'unanswered' }) },
  { name: 'window', close: () => desktop.windows[0]!.close() },
])(
  'asks about the next certificate as soon as the $name closes whose responder keeps silent',
  async ({ close }) => {
    // Emptied so that index 0 is the window of the first check, which the window case closes.
    desktop.windows.length = 0;
    const first = check('unanswered');
    // Only now does the first check hang at the responder; closing earlier would prove nothing
    // about a silent server.
    await vi.waitFor(() => expect(asked).toHaveBeenLastCalledWith('/silence'), 30_000);
    const second = check('answered');
    await close();
    expect(await second).toMatchObject({
      data: { revocation: expect.arrayContaining([{ source: 'OCSP', result: 'good' }]) },
    });
    await first;
  },
);
