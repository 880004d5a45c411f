/*
 * Shows the form controls in two forms that can be submitted and two groups of single fields. Each
 * component keeps the values of its own fields, passes them down and takes changes back through
 * onChange, so typing in one part leaves the others alone. The forms count the submits that reach
 * their handler and print the number beside the button. Validators return an empty string for a
 * good value and the message to show for a bad one.
 */
import { useState } from 'react';
import { Button, Checkbox, Form, FormGroup, Input, Select, SubmitButton } from '../../index';
import { say } from '../say';

export const title = 'Fields';

/**
 * This is the message for a missing host, not a flag. It also serves as the constant error of a
 * field in Kinds.
 */
const required = say('Enter host URL', 'Geben Sie die Host-URL ein', 'ホスト URL を入力してください');
/**
 * Shared by the three-way choice and the disabled select. The last entry is disabled, to show an
 * option that is listed but can't be chosen.
 */
const algorithms = [
  { value: 'aes', label: 'AES-256' },
  {
    value: '3des',
    label: say('Triple DES, for old readers', 'Triple DES, für alte Lesegeräte', '3DES(旧式リーダー用)'),
  },
  { value: 'none', label: say('Without encryption', 'Ohne Verschlüsselung', '暗号化なし'), disabled: true },
];

/**
 * A form with one required field and one optional field that has a rule of its own. The optional
 * account accepts digits or nothing: the pattern uses * and not +, so '' and '123' pass, while
 * '12a' gives the message.
 */
function SignIn() {
  const [host, setHost] = useState('');
  const [account, setAccount] = useState('');
  const [sent, setSent] = useState(0);
  return (
    <Form
      id="sign-in"
      onSubmit={(event) => {
        // Without this the browser would send the form and load a new page, and the values and the
        // count would be lost.
        event.preventDefault();
        // Runs only for a submit that gets as far as the handler, so the number also tells whether
        // a submit was held back.
        setSent((count) => count + 1);
      }}
    >
      <FormGroup>
        <Input
          name="host"
          type="url"
          required
          label={say('Sign in host URL', 'Anmelde-Host-URL', 'サインインホスト URL')}
          help={say(
            'Enter host URL to sign in.',
            'Geben Sie zum Anmelden die Host-URL ein.',
            'サインインするホスト URL を入力します。',
          )}
          errors={{ valueMissing: required }}
          value={host}
          onChange={(event) => setHost(event.target.value)}
        />
        <Input
          name="account"
          label={say('Account ID', 'Konto-ID', 'アカウント ID')}
          help={say('Digits only.', 'Nur Ziffern.', '数字のみ。')}
          value={account}
          onChange={(event) => setAccount(event.target.value)}
          validate={() => (/^\d*$/.test(account) ? '' : say('Only digits', 'Nur Ziffern', '数字のみです'))}
        />
      </FormGroup>
      <SubmitButton>{say('Submit', 'Absenden', '送信')}</SubmitButton> <output>{sent}</output>
    </Form>
  );
}

/**
 * Shows selects and checkboxes, some tied to state and some with fixed props. Only the first
 * select and the first checkbox have their changes stored here.
 */
function Choices() {
  // Undefined stands for no choice, which is why the type allows it. The validator then asks for
  // one, while 'aes' or another value passes.
  const [algorithm, setAlgorithm] = useState<string | undefined>('aes');
  const [isChecked, setChecked] = useState(false);
  const label = say('Encryption algorithm', 'Verschlüsselungsalgorithmus', '暗号化アルゴリズム');
  return (
    <>
      <FormGroup>
        <Select
          id="algorithm"
          label={label}
          options={algorithms}
          allowClear
          value={algorithm}
          onChange={setAlgorithm}
          validate={() => (algorithm ? '' : say('Choose one', 'Bitte wählen', '選択してください'))}
        />
        <Select label={label} options={algorithms} value="3des" disabled />
        <Select label={label} options={[]} placeholder={say('Nothing there', 'Nichts da', '項目なし')} />
      </FormGroup>
      <div className="demo-row">
        <Checkbox
          id="remember"
          label={say('Remember this', 'Merken', '記憶する')}
          checked={isChecked}
          onChange={({ checked }) => setChecked(checked)}
        />
        <Checkbox label={say('Partly', 'Teilweise', '一部')} indeterminate />
        <Checkbox label={say('Disabled', 'Gesperrt', '無効')} checked disabled />
        <Checkbox label={say('Stays empty', 'Bleibt leer', '常に空')} id="stubborn" />
      </div>
    </>
  );
}

/**
 * Shows the kinds of input side by side: passwords with and without the visibility toggle,
 * read-only, disabled, autocomplete, phone, validated at once, and short.
 */
function Kinds() {
  // Both password fields show this one text, so typing in either changes both, and the effect of
  // the toggle can be compared on equal content.
  const [text, setText] = useState('Kim');
  // Starts undefined, not as an empty string. The phone field hands its new value straight to the
  // setter, unlike the other inputs, which pass an event.
  const [phone, setPhone] = useState<string>();
  const password = say('Password', 'Kennwort', 'パスワード');
  // The parameter type names just the part of the event that is read. The field with the fixed
  // empty value uses this handler too, so its changes go to the shared text while it stays empty
  // itself.
  const onChange = (event: { target: { value: string } }) => setText(event.target.value);
  return (
    <>
      <FormGroup>
        <Input name="plain-password" type="password" label={password} value={text} onChange={onChange} />
        <Input
          name="password"
          type="password"
          visibilityToggle
          label={password}
          value={text}
          onChange={onChange}
        />
        <Input label={say('Read-only', 'Schreibgeschützt', '読み取り専用')} value="keyward" readOnly />
        <Input label={say('Disabled', 'Gesperrt', '無効')} value="keyward" disabled />
      </FormGroup>
      <FormGroup>
        <Input
          name="town"
          type="autocomplete"
          label={say('Town', 'Ort', '市区町村')}
          options={[{ value: 'Kyoto' }, { value: 'Köln' }, { value: 'Kent' }]}
          placeholder="K…"
        />
        <Input
          name="phone"
          type="tel"
          required
          label={say('Phone number', 'Telefonnummer', '電話番号')}
          value={phone}
          onChange={setPhone}
        />
        <Input
          label={say('Shown at once', 'Sofort gezeigt', '即時表示')}
          validateChanges
          value=""
          onChange={onChange}
          validate={() => required}
        />
      </FormGroup>
      <Input size="s" label={say('Short', 'Kurz', '短い')} placeholder="10" />
    </>
  );
}

/** Its button is never disabled, so the browser finds what is wrong. */
function Refused() {
  // Starts empty although the field is required, so the form is invalid until something is typed.
  const [password, setPassword] = useState('');
  // A string even for the number field, because an input's value is text; it may be empty while
  // the user is typing.
  const [count, setCount] = useState('1');
  const [sent, setSent] = useState(0);
  return (
    <Form
      id="refused"
      onSubmit={(event) => {
        // Keeps the page, and with it the count, when a submit does go through.
        event.preventDefault();
        // Stays at 0 as long as the browser refuses the form, which makes a refusal visible.
        setSent((before) => before + 1);
      }}
    >
      <FormGroup>
        <Input
          name="secret"
          type="password"
          visibilityToggle
          required
          label={say('Password', 'Kennwort', 'パスワード')}
          value={password}
          onChange={(event) => setPassword(event.target.value)}
        />
        <Input
          name="count"
          type="number"
          label={say('Count', 'Anzahl', '件数')}
          value={count}
          onChange={(event) => setCount(event.target.value)}
        />
      </FormGroup>
      <Button>{say('Send', 'Senden', '送信')}</Button> <output>{sent}</output>
    </Form>
  );
}

/**
 * The order here is the order on the page. The parts share no state, so they can be moved or
 * removed one by one.
 */
export default function Fields() {
  return (
    <>
      <SignIn />
      <Refused />
      <Choices />
      <Kinds />
    </>
  );
}
