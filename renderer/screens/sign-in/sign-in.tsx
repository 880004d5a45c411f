import { useContext, useRef, useState } from 'react';
import { SystemType } from '../../../common/enums';
import { SIGN_IN_HOST } from '../../../common/sign-in-host';
import { AppContext } from '../../foundation/app-context';
import { instead } from '../../foundation/instead';
import type { Toast } from '../../foundation/toast-context';
import { useScreenTools } from '../../foundation/use-screen-tools';
import { Form, FormGroup, Input, SubmitButton } from '../../kit';

/** Starts a sign-in, which goes on in the browser. Its end brings the window to the dashboard. */
export default function SignIn() {
  const { client, t, pushToast } = useScreenTools();
  const { config } = useContext(AppContext);
  const [typedHost, setTypedHost] = useState(SIGN_IN_HOST);
  const [typedAccount, setTypedAccount] = useState('');
  // What the administrator has set, the user can only read.
  const preset = config?.signIn?.[0];
  const host = preset?.hostUrl || typedHost;
  const account = preset?.accountId || typedAccount;

  const checkHost = () => {
    if (host.trim() === '') return t('sign-in.host-url-required');
    // Without a scheme, "host:8080" is an address too, of the scheme "host".
    return /^https?:/i.test(host.trim()) && URL.canParse(host) ? '' : t('sign-in.invalid-url');
  };
  const checkAccount = () => (account.trim() === '' ? t('sign-in.acct-id-required') : '');

  /** What was sent and isn't answered yet. The same again starts nothing, a correction takes its place. */
  const sent = useRef<{ host: string; account: string }>(undefined);
  const submit = async () => {
    if (sent.current?.host === host && sent.current.account === account) return;
    const start = { host, account };
    sent.current = start;
    const tell = (toast: Toast) => sent.current === start && pushToast(toast);
    try {
      const { url } = await client.signin('sso', host.trim(), SystemType.HVNEXUS, account.trim());
      // With an address, the main process itself shows that the browser didn't open.
      if (!url) tell({ type: 'Success', message: t('sign-in.default-signin'), isPassing: true });
    } catch (error) {
      tell({ type: 'Error', message: error });
    }
    if (sent.current === start) sent.current = undefined;
  };

  return (
    <>
      <h1>{t('sign-in.title')}</h1>
      {preset?.description && <p>{preset.description}</p>}
      <Form onSubmit={instead(submit)}>
        <FormGroup>
          <Input
            name="host"
            required
            label={`${t('sign-in.host-url-label')} *`}
            help={t(preset?.hostUrl ? 'sign-in.predefined' : 'sign-in.host-url-help')}
            readOnly={Boolean(preset?.hostUrl)}
            value={host}
            onChange={({ target }) => setTypedHost(target.value)}
            validate={checkHost}
          />
        </FormGroup>
        <FormGroup>
          <Input
            name="account"
            required
            label={`${t('sign-in.acct-id-label')} *`}
            help={t(preset?.accountId ? 'sign-in.predefined' : 'sign-in.acct-id-help')}
            readOnly={Boolean(preset?.accountId)}
            value={account}
            onChange={({ target }) => setTypedAccount(target.value)}
            validate={checkAccount}
          />
        </FormGroup>
        <SubmitButton>{t('button.submit')}</SubmitButton>
      </Form>
    </>
  );
}
