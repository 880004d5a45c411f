/*
 * Shows the date pickers with and without a value, disabled, with a time, and as a range. The
 * single date is kept as a Dayjs object and the range as a pair of strings; the component holds
 * both.
 */
import dayjs, { type Dayjs } from 'dayjs';
import { useState } from 'react';
import { DatePicker, type DateRange, DateRangePicker } from '../../index';
import { say } from '../say';

export const title = 'Dates';

export default function Dates() {
  // The first and the disabled picker share this value, so a choice in the first also shows up in
  // the disabled one. The picker with a fixed null has a validate that returns its message
  // whatever happens.
  const [date, setDate] = useState<Dayjs | null>(dayjs('2024-03-15'));
  const [range, setRange] = useState<DateRange | null>(['2024-03-01', '2024-03-31']);
  const from = say('From', 'Ab', '開始日');
  return (
    <div className="demo-row">
      <DatePicker id="date" label={from} value={date} onChange={setDate} />
      <DatePicker
        label={from}
        value={null}
        placeholder="—"
        validate={() => say('Choose a date', 'Datum wählen', '日付を選択')}
      />
      <DatePicker label={from} value={date} disabled />
      <DatePicker id="time" label={from} showTime />
      <DateRangePicker
        id="range"
        label={say('Validity', 'Gültigkeit', '有効期間')}
        value={range}
        onChange={setRange}
      />
    </div>
  );
}
