/*
 * Draws the login part of both proxy forms: a checkbox and, while it is ticked, the user name and
 * password. It keeps no state, but reads the record from the form it is given and reports each
 * change back to it.
 */
import { useScreenTools } from '../../foundation/use-screen-tools';
import { PasswordField } from '../../foundation/widgets';
import { Checkbox, Input } from '../../kit';
import type { ProxyForm } from './use-proxy-form';

/** Whether the proxy asks who uses it, and the answer. */
export function LoginFields({ form, help }: { form: ProxyForm; help: string }) {
  const { t } = useScreenTools();
  const { proxy, errors, isEditable, changeLogin, setError } = form;
  const { type, userName, password } = proxy.authInfo;
  // Unticking changes the type alone, so the name and password stay in the form and are back when
  // it is ticked again.
  const isRequired = type === 'basic';

  const change = (field: 'userName' | 'password', text: string) => {
    changeLogin({ [field]: text });
    // Only empty text is an error here. Two blanks pass, and are caught by the forms:
    // CustomSettings keeps Save disabled, SystemSettings refuses on saving.
    setError(field, text === '' ? t('input.required') : '');
  };
  return (
    <>
      <div>
        <Checkbox
          label={t('configsettings.auth')}
          checked={isRequired}
          disabled={!isEditable}
          onChange={({ checked }) => changeLogin({ type: checked ? 'basic' : 'none' })}
        />
        <div className="kit-field-help">{help}</div>
      </div>
      {isRequired && (
        <>
          <Input
            name="proxy-user-name"
            label={t('configsettings.username')}
            placeholder={t('configsettings.username')}
            value={userName}
            disabled={!isEditable}
            validateChanges
            validate={() => errors.userName ?? ''}
            onChange={({ target }) => change('userName', target.value)}
          />
          <PasswordField
            id="proxy-password"
            label={t('configsettings.password')}
            placeHolder={t('label.pwd')}
            defaultValue={password}
            isDisabled={!isEditable}
            error={errors.password}
            onPressEnter={(event) => event.preventDefault()}
            handleChange={({ target }) => change('password', target.value)}
          />
        </>
      )}
    </>
  );
}
