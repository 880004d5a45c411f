/*
 * Collects a certificate, a timeout, arguments, a file type and a script body in a form and, on
 * submit, builds a script record from them that it sends to be run for the certificate. A missing
 * input and a rejected call end in the same catch and become a toast. The form keeps its contents
 * after a run, so the user can correct them and run again.
 */
import { useState } from 'react';
import type { ScriptInfo } from '../../../common/cert-profile';
import { instead } from '../../foundation/instead';
import { Misc } from '../../foundation/misc';
import type { CertDto } from '../../foundation/records/cert-dto';
import { currentPlatform } from '../../foundation/scripts/post-action-runs';
import { traced } from '../../foundation/traced';
import { useScreenTools, useStart } from '../../foundation/use-screen-tools';
import { useSingleRun } from '../../foundation/use-single-run';
import { DropdownSelect } from '../../foundation/widgets';
import { Button, Input } from '../../kit';
import './script-runner.css';

/**
 * Both the type and the choices in the form come from this list.
 */
const FILE_TYPES = ['ps1', 'bat', 'sh', 'bash'] as const;
type FileType = (typeof FILE_TYPES)[number];

/** PowerShell takes a file without it for one in the system's old code page. */
const BYTE_ORDER_MARK = '\uFEFF';

/**
 * Also the text by which the dropdown shows its selection: token T1, name Test and serial 07 give
 * "[T1] Test: 07".
 */
function getCertLabel(cert: CertDto | undefined): string {
  return cert ? `[${cert.tokenId}] ${cert.getCn()}: ${cert.serial}` : 'No certificate selected';
}

/** For those who write scripts: runs one for a certificate as if its profile had it. */
export default function ScriptRunner() {
  const { client, pushToast } = useScreenTools();
  const [certs, setCerts] = useState<CertDto[]>([]);
  const [selectedCert, setSelectedCert] = useState<CertDto>();
  // Kept as text, as the field delivers it, and turned into a number only when the script is sent.
  const [timeoutMs, setTimeoutMs] = useState('30000');
  const [args, setArgs] = useState('');
  const [fileType, setFileType] = useState<FileType>('ps1');
  const [scriptBody, setScriptBody] = useState('');

  // The second handler sees only a failed load; the list then stays empty, which keeps the
  // dropdown disabled.
  useStart(() =>
    client.getCertificates().then(setCerts, (error) => pushToast({ type: 'Error', message: error })),
  );

  const runScript = traced('ScriptRunner.onClickRunScript', async () => {
    try {
      // Both checks throw, so that nothing is sent and the catch below shows the reason. A body of
      // nothing but blanks counts as empty.
      if (!selectedCert) throw new Error('No certificate selected');
      if (scriptBody.trim() === '') throw new Error('Script body cannot be empty');
      // Only a ps1 body gets the byte order mark, and before it is encoded; the other types go out
      // as typed. The arguments are not split: two words in the field arrive as one argument, and
      // an empty field as one empty string.
      const script: ScriptInfo = {
        id: crypto.randomUUID(),
        type: 'custom',
        name: 'Sample Script',
        version: '1.0.0',
        platform: currentPlatform(),
        extension: fileType,
        body: Misc.utf8ToBase64((fileType === 'ps1' ? BYTE_ORDER_MARK : '') + scriptBody),
        args: [args],
        order: 1,
      };
      await client.postscript(selectedCert.tokenId, selectedCert.id, script, { timeout: Number(timeoutMs) });
      pushToast({ type: 'Success', message: 'Script executed successfully' });
    } catch (error) {
      pushToast({ type: 'Error', message: error });
    }
  });
  const onClickRunScript = useSingleRun(runScript);

  return (
    <form noValidate className="script-runner" onSubmit={instead(onClickRunScript)}>
      <h1>Script Runner</h1>
      <DropdownSelect
        label="Target certificate"
        items={certs.map((cert) => ({
          id: `${cert.tokenId} ${cert.id}`,
          label: getCertLabel(cert),
          value: cert,
        }))}
        selectedValue={certs.length > 0 ? getCertLabel(selectedCert) : ''}
        selectDisabled={certs.length === 0}
        onSelectOption={setSelectedCert}
      />
      <Input
        label="Timeout seconds"
        name="script-timeout"
        type="number"
        placeholder="Enter the timeout seconds for the script"
        value={timeoutMs}
        onChange={({ target }) => setTimeoutMs(target.value)}
      />
      <Input
        label="Arguments"
        name="script-args"
        placeholder="Optional, enter the arguments in raw string format"
        value={args}
        onChange={({ target }) => setArgs(target.value)}
      />
      <DropdownSelect
        label="File type"
        items={FILE_TYPES.map((type) => ({ id: type, label: type, value: type }))}
        selectedValue={fileType}
        onSelectOption={setFileType}
      />
      <label className="script-body">
        <span className="kit-field-label">Script body</span>
        <textarea
          className="kit-input"
          rows={20}
          value={scriptBody}
          onChange={({ target }) => setScriptBody(target.value)}
        />
      </label>
      <hr />
      <Button type="submit">Run Script</Button>
    </form>
  );
}
