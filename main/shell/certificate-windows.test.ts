import { beforeEach, describe, expect, it, vi } from 'vitest';
import type { CertProfileRecord } from '../../common/cert-profile';
import { useDesktop } from '../../platform/desktop';
import { RecordingDesktop } from '../../platform/desktop/fixture/recording';
import { CertManager } from '../certops/cert-manager';
import { CertMgmtService } from '../certops/cert-mgmt-service';
import { obtainTnc } from '../certops/operations/terms';
import { startResult } from '../certops/types';
import { runFor } from '../core/caller';
import { Misc } from '../core/misc';
import { connectNotices, type Notices } from '../core/notices';
import { program } from '../core/program';
import { APIHandler } from '../localapi/api-handler';
import { startTranslator } from '../locales';
import { ProfileManager } from '../server/records/profile-manager';
import { connectCertificateOperations } from './connect-certops';
import { IPCClient } from './ipc-client';
import { registerRequests } from './requests';
import { TncManager } from './tnc-manager';

/** The windows in which the user enrolls and accepts terms, on a desktop that only records. */

vi.stubEnv('NODE_ENV', 'development');
vi.stubEnv('HKW_PLATFORM', 'mac');
const desktop = new RecordingDesktop();
useDesktop(desktop);
connectCertificateOperations();
registerRequests();
const removeUnique = vi.fn<Notices['removeUnique']>();
connectNotices({ post() {}, createAction: vi.fn(), removeUnique });

const profile = { id: 'p', name: 'Documents', policy: { requireAdobeTnc: true } } as CertProfileRecord;
const service = CertMgmtService.getInstance();
const terms = TncManager.getInstance();

beforeEach(() => {
  vi.restoreAllMocks();
  vi.useRealTimers();
  vi.spyOn(ProfileManager.getInstance(), 'getAll').mockResolvedValue([]);
  vi.spyOn(ProfileManager.getInstance(), 'get').mockResolvedValue({ ...profile, cachedDate: new Date() });
  for (const window of desktop.openWindows) window.close();
  desktop.windows.length = 0;
});

const command = (name: string, parameter?: object) => new APIHandler().handle(`/api/v1/${name}`, parameter);
const answer = (tncAccepted: unknown) =>
  IPCClient.invk({ from: 'TncWindow', parameter: { type: 'Tnc', event: 'AcceptDecline', tncAccepted } });

describe('The enrollment window', () => {
  const open = () => runFor({ kind: 'user' }, () => service.enroll({ operation: 'open', profileId: 'p' }));

  it('opens once, on the page of the profile, and takes the size that its page wants', async () => {
    await open();
    await service.renew({ operation: 'open', profileId: 'q', hksCertId: 'c' });
    const [window, ...others] = desktop.windows;
    expect(others).toEqual([]);
    expect(window).toMatchObject({ title: 'Halvern Keyward - Certificate enrollment', size: [480, 400] });
    expect(window!.loads).toEqual([
      { target: 'enroll', type: 'enroll', profileIds: 'p' },
      { target: 'enroll', type: 'renew', profileIds: 'q', hksCertId: 'c' },
    ]);
    const resize = { type: 'Window', event: 'Resize', width: 500, height: 'x' };
    await IPCClient.invk({ from: 'EnrollWindow', parameter: resize });
    expect(window!.size).toEqual([500, 400]);
  });

  it('opens once for a user who clicks again before it shows, unless the first click has failed', async () => {
    vi.mocked(ProfileManager.getInstance().getAll).mockRejectedValueOnce(new Error('no answer'));
    const replies = await Promise.allSettled([open(), open(), open()]);
    expect(replies.map(({ status }) => status)).toEqual(['rejected', 'fulfilled', 'fulfilled']);
    const [window] = desktop.windows;
    expect(window!.loads).toHaveLength(1);
    await open();
    expect(window!.loads).toHaveLength(2);
  });

  it('keeps its page while the operation works that was begun there', async () => {
    await open();
    const [window] = desktop.windows;
    let finish = () => {};
    const enroll = vi.spyOn(CertManager.getInstance(), 'enroll').mockImplementationOnce(async () => {
      await new Promise<void>((resolve) => {
        finish = resolve;
      });
      return { ...startResult('enroll', 't'), success: true };
    });
    const another = service.enroll({ operation: 'open', profileId: 'q' });
    const running = service.enroll({ operation: 'enroll', profileId: 'p', tokenId: 't', nvp: new Map() });
    expect(await another).toMatchObject({ success: true });
    await vi.waitFor(() => expect(enroll).toHaveBeenCalled());
    expect(await service.enroll({ operation: 'open', profileId: 'q' })).toMatchObject({ success: true });
    expect(window!.loads).toHaveLength(1);
    // Closing it now stops nothing, so nothing counts as cancelled.
    window!.close();
    expect(service.getActionStatus()).toBe('RUNNING');
    finish();
    await running;
    expect(service.getActionStatus()).toBe('SUCCESS');
    await service.enroll({ operation: 'open', profileId: 'q' });
    expect(desktop.windows).toHaveLength(2);
  });

  it('has done its part with a request that somebody must approve', async () => {
    const enroll = vi.spyOn(CertManager.getInstance(), 'enroll');
    const parameter = { operation: 'enroll', profileId: 'p', tokenId: 't', nvp: new Map() };
    for (const end of [{ status: 'PENDING' }, { success: true }]) {
      await open();
      enroll.mockResolvedValueOnce({ ...startResult('enroll', 't'), ...end });
      await service.enroll(parameter);
      expect([service.getActionStatus(), service.isWaiting]).toEqual(['SUCCESS', end.success !== true]);
    }
  });

  it('closed by the user cancels, but takes no success back', async () => {
    await open();
    expect(service.getActionStatus()).toBe('RUNNING');
    await expect(service.enrollCheck()).rejects.toThrow('Action is already running');
    desktop.windows[0]!.close();
    expect(service.getActionStatus()).toBe('CANCELLED');

    await open();
    vi.spyOn(CertManager.getInstance(), 'enroll').mockResolvedValueOnce({
      ...startResult('enroll', 't'),
      success: true,
    });
    const reply = await service.enroll({ operation: 'enroll', profileId: 'p', tokenId: 't', nvp: new Map() });
    expect(reply).toMatchObject({ success: true, result: { type: 'enroll' } });
    expect(removeUnique).toHaveBeenCalledWith('EnrollCertAction-p');
    desktop.openWindows[0]!.close();
    expect(service.getActionStatus()).toBe('SUCCESS');
    await service.enroll({ operation: 'close' });
    expect(service.getActionStatus()).toBe('SUCCESS');
  });

  it.each([
    ['enroll', { nvp: '[]' }, 'Invalid Request (parameter.operation is empty)'],
    ['enroll', { nvp: '[]', operation: 'open' }, 'Invalid Request (parameter.profileId is empty)'],
    [
      'enroll',
      { nvp: '[]', operation: 'enroll', profileId: 'p' },
      'Invalid Request (parameter.tokenId is empty)',
    ],
    ['enroll', { nvp: '[]', operation: 'dance' }, 'Unknown Operation'],
    ['renew', undefined, 'Unknown Operation'],
    ['recover', { operation: 'openTnc', profileId: 'p' }, 'Unknown Operation'],
    [
      'resume',
      { operation: 'resume', tokenId: 't' },
      'Invalid parameters tid= t pid= undefined cid= undefined',
    ],
  ])('answers %s %j', async (name, parameter, error) => {
    expect(await command(name, parameter)).toMatchObject({ success: false, error });
    expect(service.getActionStatus()).toBe('FAIL');
  });
});

describe('The terms window', () => {
  it.each([
    { given: true, accepted: true },
    { given: 'true', accepted: false },
    { given: undefined, accepted: false },
  ])('tells the enrollment window and its opener of $given', async ({ given, accepted }) => {
    await service.enroll({ operation: 'open', profileId: 'p' });
    const closed = vi.fn();
    await terms.openDialog('p', 'auto-enroll', closed);
    const [enrollment, window] = desktop.windows;
    expect(window!.loads).toEqual([{ target: 'termsAndConditions', type: 'auto-enroll' }]);
    startTranslator('de');
    expect([enrollment, window].map((each) => each!.title)).toEqual([
      'Halvern Keyward - Zertifikatsregistrierung',
      'Halvern Keyward - Zustimmung zu den Geschäftsbedingungen',
    ]);
    startTranslator('en');
    if (given === undefined) window!.close();
    else await answer(given);
    expect(closed.mock.calls).toEqual([[accepted]]);
    await vi.waitFor(() => expect(enrollment!.sent).toHaveLength(1));
    expect(JSON.parse(String(enrollment!.sent[0]!.args[0]))).toMatchObject({
      from: 'TncManager',
      parameter: { event: 'AcceptDecline', tncAccepted: accepted },
    });
  });

  it('opened by itself keeps no check waiting', async () => {
    const before = service.getActionStatus();
    expect(await service.enroll({ operation: 'openTnc', profileId: 'p' })).toMatchObject({ success: true });
    expect(service.getActionStatus()).toBe(before);
    desktop.windows[0]!.close();
  });

  it('doesn’t open for a profile without terms', async () => {
    const policy = { requireAdobeTnc: false };
    vi.mocked(ProfileManager.getInstance().get).mockResolvedValue({
      ...profile,
      policy,
      cachedDate: new Date(),
    });
    await expect(service.enroll({ operation: 'openTnc', profileId: 'p' })).rejects.toThrow(
      'does not require',
    );
    expect([service.getActionStatus(), desktop.windows.length]).toEqual(['FAIL', 0]);
  });

  /** Passes the time without waiting. `act` is told at each second how many have passed. */
  function turnClock(act: (sec: number) => unknown): void {
    vi.useFakeTimers({ toFake: ['Date', 'performance'] });
    let sec = 0;
    vi.spyOn(Misc, 'sleep').mockImplementation(async (ms) => {
      vi.advanceTimersByTime(ms);
      sec += ms / 1000;
      await act(sec);
    });
  }

  it('left alone by the user for five minutes closes, and the run ends', async () => {
    const open: number[] = [];
    turnClock(() => open.push(desktop.openWindows.length));
    expect((await obtainTnc(profile, 'enroll')).error).toBe(
      'Terms and conditions dialog timed out after 300 seconds',
    );
    expect([open.length, new Set(open), desktop.openWindows]).toEqual([300, new Set([1]), []]);
  });

  it('that goes with its browser, at the end of the desktop session, is declined only once the program ends too', async () => {
    const order: string[] = [];
    turnClock((sec) => {
      if (sec === 1) desktop.windows[0]!.close();
      else if (!program.isEnding) order.push('the program ends');
      program.isEnding = sec > 1;
    });
    await obtainTnc(profile, 'enroll');
    order.push('declined');
    program.isEnding = false;
    expect(order).toEqual(['the program ends', 'declined']);
  });

  it('that the user has open is left to the user', async () => {
    await terms.openDialog('p');
    turnClock(async (sec) => {
      if (sec === 10) desktop.windows[0]!.close();
      if (sec === 20) await answer(true);
    });
    expect((await obtainTnc(profile, 'enroll')).success).toBe(true);
    expect(desktop.windows.map(({ loads }) => loads.length)).toEqual([1, 1]);
  });
});
