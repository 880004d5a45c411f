/*
 * Edits a proxy typed in by hand: a server with its port, or the URL of a PAC file, and a login if
 * one is asked for. Each keystroke goes through the form of useProxyForm, which keeps the text and
 * the error of each field; this component judges them and decides whether Save can be pressed.
 * Saving hands over the whole record, with the fields of the kind not shown.
 */
import { isValidPort, isValidServer, isValidURL } from '../../../common/validators';
import { instead } from '../../foundation/instead';
import { useScreenTools } from '../../foundation/use-screen-tools';
import { RadioField } from '../../foundation/widgets';
import { Form, Input, SubmitButton } from '../../kit';
import { ExportLink } from './export-link';
import { LoginFields } from './login-fields';
import { type ProxyFormProps, useProxyForm } from './use-proxy-form';

const proxyTypeOptions = [
  { value: 'http', label: 'HTTP' },
  { value: 'https', label: 'HTTPS' },
  { value: 'pac', label: 'PAC' },
] as const;

/**
 * The keys are at once the names in the stored record, the keys of the errors and the names of the
 * inputs.
 */
const SERVER_FIELDS = {
  server: {
    label: 'configsettings.proxy.custom.p-server',
    placeholder: 'configsettings.proxy.custom.add',
    isValid: isValidServer,
    error: 'error.proxy.invalid-server',
  },
  port: {
    label: 'configsettings.proxy.custom.port',
    placeholder: 'configsettings.proxy.custom.port',
    isValid: isValidPort,
    error: 'error.proxy.invalid-port',
  },
  pacFileURL: {
    label: 'configsettings.proxy.custom.pac-url',
    placeholder: 'configsettings.proxy.custom.url',
    isValid: isValidURL,
    error: 'error.proxy.invalid-pac-url',
  },
};

/** The user names the proxy, or a file that names one for each address. */
export function CustomSettings(props: ProxyFormProps) {
  const { t } = useScreenTools();
  const form = useProxyForm('custom', props);
  const { proxy, errors, isEditable, isChanged } = form;
  const { authInfo, customProxy } = proxy;

  // The text and errors of the other kind stay in the form, so they are back when the user
  // switches again.
  const fields = customProxy.type === 'pac' ? (['pacFileURL'] as const) : (['server', 'port'] as const);
  const { userName, password } = authInfo;
  // With HTTP and a basic login these are server, port, userName and password; with PAC and no
  // login just pacFileURL.
  const required = {
    ...Object.fromEntries(fields.map((field) => [field, customProxy[field]])),
    ...(authInfo.type === 'basic' && { userName, password }),
  };
  // Errors of fields that aren't shown don't count: a port of 65536 doesn't keep a PAC proxy from
  // being saved. The test for blanks is needed because a field nobody has typed in has no error
  // yet.
  const isValid = Object.entries(required).every(
    ([field, text]) => !errors[field as keyof typeof errors] && text.trim() !== '',
  );

  const change = (field: keyof typeof SERVER_FIELDS, text: string) => {
    const { isValid, error } = SERVER_FIELDS[field];
    form.changeServer({ [field]: text });
    // Empty text gets its own message and doesn't reach the validator. An empty error means valid.
    if (text === '') form.setError(field, t('input.required'));
    else form.setError(field, isValid(text) ? '' : t(error));
  };

  return (
    <>
      <Form className="proxy-form" onSubmit={instead(() => form.save(proxy))}>
        <h2>{t('configsettings.proxy.custom.custom-proxy')}</h2>
        <div>
          <h3>{t('configsettings.proxy.custom.server-add')}</h3>
          <p>{t('configsettings.proxy.custom.server-helper')}</p>
        </div>
        <RadioField
          label={t('configsettings.proxy.custom.type')}
          options={[...proxyTypeOptions]}
          value={customProxy.type}
          disabled={!isEditable}
          onChange={(type) => form.changeServer({ type })}
        />
        {fields.map((field) => {
          const { label, placeholder } = SERVER_FIELDS[field];
          return (
            <Input
              key={field}
              name={field}
              label={t(label)}
              placeholder={t(placeholder)}
              value={customProxy[field]}
              disabled={!isEditable}
              validateChanges
              validate={() => errors[field] ?? ''}
              onChange={({ target }) => change(field, target.value)}
            />
          );
        })}
        <LoginFields form={form} help={t('configsettings.proxy.custom.custom-auth-helper')} />
        <SubmitButton disabled={!isEditable || !isValid || !isChanged}>{t('button.save')}</SubmitButton>
      </Form>
      <ExportLink />
    </>
  );
}
