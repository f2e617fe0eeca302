import assert from 'node:assert/strict';
import { test } from 'node:test';
import { formatBytes, formatCurrency } from './format.ts';

test('sizes take the largest unit that fits, in the language of the user', () => {
  const sizes = [0, -1, Number.NaN, 0.5, 1023, 1536, 1024 ** 3, 1024 ** 5].map((bytes) => formatBytes(bytes, 'de_DE'));
  assert.deepEqual(sizes, ['0 B', '0 B', '0 B', '0,5 B', '1.023 B', '1,5 KB', '1 GB', '1.024 TB']);
});

test('an amount in an unknown currency is a number with its code', () => {
  const amounts = ['usd', 'XYZ', 'credits'].map((code) => formatCurrency(1.5, code));
  assert.deepEqual(amounts, ['$1.50', '1.5000 XYZ', '1.5000 credits']);
});
