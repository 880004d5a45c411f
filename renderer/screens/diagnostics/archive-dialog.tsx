import type { Dayjs } from 'dayjs';
import dayjs from 'dayjs';
import { useId, useState } from 'react';
import { Misc } from '../../foundation/misc';
import { traced } from '../../foundation/traced';
import { Trans } from '../../foundation/trans';
import { useScreenTools } from '../../foundation/use-screen-tools';
import { HKWModal, PasswordInput } from '../../foundation/widgets';
import { Button, DatePicker, Input, Select } from '../../kit';

const SHORTEST_PASSWORD = 8;

const TIME_PARTS = [
  { name: 'hour', count: 24 },
  { name: 'minute', count: 60 },
  { name: 'second', count: 60 },
] as const;

const toTwoDigits = (value: number) => String(value).padStart(2, '0');

/** Has the main process pack the report for support. */
export function ArchiveDialog({ onClose }: { onClose(): void }) {
  const { client, t, pushToast } = useScreenTools();
  const [password, setPassword] = useState('');
  const [date, setDate] = useState<Dayjs | null>(null);
  const [time, setTime] = useState(['00', '00', '00']);
  const id = useId();
  const isTooShort = password.length < SHORTEST_PASSWORD;

  const chooseDate = (chosen: Dayjs | null) => {
    const isAhead = chosen?.isAfter(dayjs(), 'day') ?? false;
    if (isAhead) pushToast({ type: 'Warning', message: t('diagnostics.invalid-date') });
    setDate(isAhead ? null : chosen);
  };

  const onClickArchiveReport = traced('Diagnostics.onClickArchiveReport', async () => {
    // In English whatever the window speaks: support reads it.
    const issueDateTime = date ? `${date.toDate().toDateString()} ${time.join(':')}` : '';
    try {
      await client.createDiagnosticsArchive({ zippwd: password, issueDateTime });
      pushToast({ type: 'Success', message: t('diagnostics.dl-succ') });
    } catch (error) {
      const text = t('diagnostics.dl-fail', { error: Misc.getErrMsg(error) });
      pushToast({ type: 'Error', message: text });
    }
    return true;
  });

  return (
    <HKWModal
      closeAsCancel
      title={t('diagnostics.dl-zip-btn')}
      loadingTxt={t('diagnostics.dl-report-pls-wait')}
      disableSubmit={() => isTooShort}
      onSubmit={onClickArchiveReport}
      onClose={onClose}
      submitBtn={
        <Button type="submit" disabled={isTooShort}>
          {t('diagnostics.dl-zip-btn')}
        </Button>
      }
      body={
        <div className="archive-dialog">
          <p>{t('diagnostics.dl-report-desc')}</p>
          <div className="kit-field">
            <label htmlFor={`${id}-password`}>
              <Trans i18nKey="diagnostics.dl-pwd" />
            </label>
            <PasswordInput
              id={`${id}-password`}
              placeHolder={t('label.pwd')}
              aria-describedby={`${id}-rule`}
              handleChange={({ target }) => setPassword(target.value)}
            />
            <div className="kit-field-help" id={`${id}-rule`}>
              {t('diagnostics.pwd-msg-minlen')}
            </div>
          </div>
          <DatePicker
            label={<Trans i18nKey="diagnostics.dl-date" />}
            placeholder=""
            value={date}
            onChange={chooseDate}
          />
          <fieldset className="archive-time">
            <legend>
              <Trans i18nKey="diagnostics.dl-time" />
            </legend>
            {TIME_PARTS.map(({ name, count }, part) => (
              <Select
                key={name}
                aria-label={nameOf(name)}
                disabled={!date}
                options={Array.from({ length: count }, (_, value) => ({ value: toTwoDigits(value) }))}
                value={time[part]}
                onChange={(value: string) => setTime(time.with(part, value))}
              />
            ))}
          </fieldset>
          <Input
            label={t('diagnostics.dl-report-path-desc')}
            readOnly
            value={t('diagnostics.dl-report-path')}
          />
        </div>
      }
    />
  );
}

/** In the window's language. */
function nameOf(part: 'hour' | 'minute' | 'second'): string {
  return new Intl.DisplayNames(dayjs.locale(), { type: 'dateTimeField' }).of(part) ?? part;
}
