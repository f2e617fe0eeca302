import assert from 'node:assert/strict';
import { test } from 'node:test';
import { pretendPage } from '../../../../test/support/page-globals.ts';
import { formatBytes, formatCurrency, formatDate, formatTime } from './format.ts';

test('sizes take the largest unit that fits, in the language of the user', () => {
  const sizes = [0, -1, Number.NaN, 0.5, 1023, 1536, 1024 ** 3, 1024 ** 5].map((bytes) => formatBytes(bytes, 'de_DE'));
  assert.deepEqual(sizes, ['0 B', '0 B', '0 B', '0,5 B', '1.023 B', '1,5 KB', '1 GB', '1.024 TB']);
});

test('an amount in an unknown currency is a number with its code', () => {
  const amounts = ['usd', 'XYZ', 'credits'].map((code) => formatCurrency(1.5, code));
  assert.deepEqual(amounts, ['$1.50', '1.5000 XYZ', '1.5000 credits']);
});

test('times are those of the zone that the person has come to', (t) => {
  t.after(() => delete process.env.TZ);
  t.mock.timers.enable({ apis: ['Date'], now: Date.parse('2027-01-02T07:00Z') });
  const times = ['Europe/Berlin', 'America/New_York'].map((zone) => {
    process.env.TZ = zone;
    t.mock.timers.tick(60_000);
    return formatTime(Date.parse('2027-01-02T08:00Z'), 'de-DE');
  });
  assert.deepEqual(times, ['09:00:00', '03:00:00']);
});

for (const { name, language, timeLocale, expected } of [
  { name: 'in America', language: 'en-US', expected: '1/2/2027' },
  { name: 'in Britain', language: 'en-GB', expected: '02/01/2027' },
  { name: 'on a German system', language: 'de', timeLocale: 'de_DE.UTF-8', expected: '02/01/2027' },
]) {
  test(`an English date is written as ${name}`, (t) => {
    pretendPage(t, { navigator: { language }, hostAPI: { timeLocale } });
    assert.equal(formatDate(new Date(2027, 0, 2), 'en-US'), expected);
    assert.equal(formatDate(new Date(2027, 0, 2), 'de-DE'), '2.1.2027');
  });
}
