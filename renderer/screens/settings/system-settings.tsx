/*
 * Lets the user add a login to the proxy of the operating system. LoginFields edits the record
 * that useProxyForm holds, and Save passes a last check for blanks before a new record is written.
 */
import { instead } from '../../foundation/instead';
import { useScreenTools } from '../../foundation/use-screen-tools';
import { Form, SubmitButton } from '../../kit';
import { ExportLink } from './export-link';
import { LoginFields } from './login-fields';
import { noLogin, noServer, type ProxyFormProps, useProxyForm } from './use-proxy-form';

/** The operating system says which proxy to use; the user can add a login for it. */
export function SystemSettings(props: ProxyFormProps) {
  const { t } = useScreenTools();
  const form = useProxyForm('system', props);
  const { proxy, errors, isEditable, isChanged } = form;
  const { type, userName, password } = proxy.authInfo;
  const hasLogin = type === 'basic';
  // A password of two blanks passes here and is refused in handleSave.
  const isValid = !errors.userName && !errors.password && (!hasLogin || (userName !== '' && password !== ''));

  const handleSave = async () => {
    const blank = (['userName', 'password'] as const).filter((field) => proxy.authInfo[field].trim() === '');
    if (hasLogin && blank.length > 0) {
      for (const field of blank) form.setError(field, t('input.required'));
      return;
    }
    // Saving drops any custom server from the stored record, not just from view; without a login,
    // a name and password left over from an unticked box are dropped too.
    const authInfo = hasLogin ? proxy.authInfo : noLogin;
    await form.save({ type: 'system', authInfo, customProxy: noServer, source: 'config' });
  };

  return (
    <>
      <Form className="proxy-form" onSubmit={instead(handleSave)}>
        <h2>{t('configsettings.proxy.system.system-proxy')}</h2>
        <LoginFields form={form} help={t('configsettings.proxy.system.system-auth-helper')} />
        <SubmitButton disabled={!isEditable || !isValid || !isChanged}>{t('button.save')}</SubmitButton>
      </Form>
      <ExportLink isDisabled={!isEditable} />
    </>
  );
}
