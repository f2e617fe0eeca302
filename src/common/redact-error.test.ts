import assert from 'node:assert/strict';
import { test } from 'node:test';
import { redactErrorText, redactSecrets } from './redact-error.ts';

const SECRETS: [text: string, redacted: string][] = [
  ['Incorrect key: sk-proj-abc.123_XYZ!', 'Incorrect key: [REDACTED_KEY]!'],
  [`?key=AIza${'b'.repeat(16)}&x=1`, '?key=[REDACTED_KEY]&x=1'],
  [`id ASIA${'7'.repeat(16)} refused`, 'id [REDACTED_KEY] refused'],
  ['got eyJhbGci.eyJzdWIi.c2ln-_ back', 'got [REDACTED] back'],
  ['authorization: bearer a+b/c==, next', 'authorization: bearer [REDACTED], next'],
  ['at HTTPS://ada:pw@example.com/v1', 'at HTTPS://ada:[REDACTED]@example.com/v1'],
  ['refresh_token=abc, retry=1', 'refresh_token=[REDACTED], retry=1'],
  ['{"password": "two words", "user": "ada"}', '{"password": "[REDACTED]", "user": "ada"}'],
  [String.raw`secret: "a\"b c" end`, 'secret: "[REDACTED]" end'],
  [String.raw`"{\"api_key\":\"a b\",\"n\":1}"`, String.raw`"{\"api_key\":\"[REDACTED]\",\"n\":1}"`],
  ["passwd='cut off in the mid", "passwd='[REDACTED]"],
];

test('every kind of secret is taken out of an error text, and what stands around it stays', () => {
  for (const [text, redacted] of SECRETS) assert.equal(redactSecrets(text), redacted);
});

test('a text that is shown keeps its paths and addresses', () => {
  for (const text of ['No folder /home/ada/task-runner-v2', 'https://example.com:8080/v1', '{"token": "", "n": "1"}']) {
    assert.equal(redactSecrets(text), text);
  }
});

test('a text for a report also loses e-mail addresses and user names', () => {
  assert.equal(
    redactErrorText(String.raw`ada@example.com: /Users/ada/a.ts, C:\Users\ada\b.ts token=1`),
    String.raw`[email]: /Users/[user]/a.ts, C:\Users\[user]\b.ts token=[REDACTED]`,
  );
});
