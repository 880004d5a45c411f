import { afterEach, expect, it, vi } from 'vitest';
import { ContextUtils } from '../../core/context-utils';
import { type CmdResponse, ShellExec } from '../../core/shell-exec';
import { LocalInfoService } from './local-info-service';

vi.stubEnv('NODE_ENV', 'development');
afterEach(() => vi.restoreAllMocks());

const SID = 'S-1-5-21-101-202-303-500';
const NOT_JOINED = expect.stringContaining('not connected to Active Directory domain');
const NO_SID = expect.stringContaining('Failed to obtain Security Identifier');
const JOINED = 'DomainJoined : YES\r\n           DomainName : CORP\r\n';
const BOUND = 'Active Directory Forest = example\nActive Directory Domain          = corp.example\n';
const whoami = (account: string, sid: string) =>
  `\r\nUSER INFORMATION\r\n\r\nUser Name    SID\r\n============ ====\r\n${account} ${sid}\r\n`;

/** Outputs in the order of the commands; one that is missing fails. */
it.each([
  { platform: 'win', type: 'DomainName', outputs: [JOINED], info: 'CORP' },
  { platform: 'win', type: 'DomainName', outputs: ['DomainJoined : NO\r\n'], error: NOT_JOINED },
  { platform: 'win', type: 'SID', outputs: ['DomainName : \r\nWorkplace : X\r\n'], error: NOT_JOINED },
  {
    platform: 'win',
    type: 'DomainName',
    outputs: [],
    error: 'Failed to obtain AD Domain Name with error=no',
  },
  { platform: 'win', type: 'SID', outputs: [JOINED, whoami('corp\\alice b', SID)], info: SID },
  { platform: 'win', type: 'SID', outputs: [JOINED, whoami('corp\\???', SID)], info: SID },
  { platform: 'win', type: 'SID', outputs: [JOINED, whoami('pc-7\\alice b', SID)], error: NO_SID },
  { platform: 'win', type: 'SID', outputs: [JOINED, whoami('corp\\alice b', 'S-1-5')], error: NO_SID },
  { platform: 'win', type: 'SID', outputs: [JOINED], error: NO_SID },
  { platform: 'mac', type: 'DomainName', outputs: [BOUND], info: 'corp.example' },
  { platform: 'mac', type: 'DomainName', outputs: [''], error: NOT_JOINED },
  { platform: 'mac', type: 'SID', outputs: ['Other = x'], error: 'No domain found from dsconfigad -show' },
  { platform: 'mac', type: 'SID', outputs: [BOUND, `${SID}\n`], info: SID },
  { platform: 'mac', type: 'SID', outputs: [BOUND], error: 'Failed to obtain SID with error=no' },
  {
    platform: 'lin',
    type: 'SID',
    outputs: [],
    error: 'Halvern Keyward is supported on Mac and Windows only',
  },
  { platform: 'mac', type: 'Domain', outputs: [], error: 'Unsupported localInfoType=Domain' },
])(
  'on $platform answers "$type" from $outputs',
  async ({ platform, type, outputs, info = '', error = '' }) => {
    vi.stubEnv('HKW_PLATFORM', platform);
    const left = [...outputs];
    const runCmd = vi
      .spyOn(ShellExec.getInstance(), 'runCmd')
      .mockImplementation(async (): Promise<CmdResponse> => {
        const stdout = left.shift();
        return stdout === undefined
          ? { success: false, error: 'no', stdout: '' }
          : { success: true, error: '', stdout };
      });
    const result = await LocalInfoService.getInstance().getInfo(type);
    expect(result).toEqual({ success: error === '', error, info });
    if (platform === 'mac' && outputs.length === 2) {
      const account = `${ContextUtils.getUsername()}@corp.example`;
      expect(runCmd).toHaveBeenLastCalledWith(['dsmemberutil', 'getsid', '-U', account], expect.anything());
    }
  },
);
