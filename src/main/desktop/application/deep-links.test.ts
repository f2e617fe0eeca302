import assert from 'node:assert/strict';
import { test } from 'node:test';
import { parseDeepLinkUrl } from './deep-links.ts';

const data = btoa(JSON.stringify({ name: 'y', api_key: '>>>>>>' }));
for (const [link, expected] of [
  ['orvel-rure://navigate?route=/a&route=/settings', { action: 'navigate', params: { route: '/settings' } }],
  [
    `orvel-rure://provider/add?name=x&data=${data}`,
    { action: 'provider/add', params: { name: 'y', api_key: '>>>>>>' } },
  ],
  ['orvel-rure://navigate?data=%%%', { action: 'navigate', params: {} }],
  ['orvel-rure:///settings', { action: '/settings', params: {} }],
  ['https://navigate?route=/settings', undefined],
  ['rubbish', undefined],
] as const) {
  test(`the link ${link} gives ${expected?.action ?? 'nothing'}`, () => {
    assert.deepEqual(parseDeepLinkUrl(link), expected);
  });
}
