import dayjs from 'dayjs';
import { afterEach, expect, it } from 'vitest';
import { dateRangeFormatter, dateRangeWithTimeFormatter } from './dates';
import type { DateRange } from './types';

afterEach(() => void dayjs.locale('en'));

it.each<{ range: DateRange | null; label: string }>([
  { range: null, label: 'none' },
  { range: [null, '2024-03-31'], label: 'before: 2024-Mar-31' },
  { range: ['2024-03-01', null], label: 'after: 2024-Mar-01' },
  { range: ['2024-03-01', '2024-03-31'], label: '2024-Mar-01 - 2024-Mar-31' },
])('writes the range $range as "$label"', ({ range, label }) => {
  expect(dateRangeFormatter(range)).toBe(label);
});

it('writes dates in the language of the moment, not in the one in which they were made', () => {
  const range: DateRange = [dayjs('2024-05-01T07:08:09'), dayjs('2024-05-31T23:59:59')];
  dayjs.locale('de');
  expect(dateRangeWithTimeFormatter(range)).toBe('2024-Mai-01 07:08:09 - 2024-Mai-31 23:59:59');
});
