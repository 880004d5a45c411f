/*
 * Feeds one record with values of many kinds through describeRecord and compares the titles and
 * texts.
 */
import { expect, it } from 'vitest';
import { describeRecord } from './describe-record';

it('describes every field of a record that says something to a reader', () => {
  const record = {
    id: '1',
    lock: {},
    server: {},
    apipath: '/',
    enable: true,
    error: '',
    port: 0,
    message: 'Ready',
    algorithms: ['RSA'],
    setting: { authenticate: false },
    startedAt: null,
  };
  // Spread into pairs, so that the order of the fields is compared too.
  expect([...describeRecord(record)]).toEqual([
    ['Enable', 'True'],
    ['Error', 'False'],
    ['Port', '0'],
    ['', 'Ready'],
    ['Algorithms', '["RSA"]'],
    ['Setting', '{\n  "authenticate": false\n}'],
    ['StartedAt', ''],
  ]);
});
