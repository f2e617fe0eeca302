import assert from 'node:assert/strict';
import { test } from 'node:test';
import { findTextFaults } from './texts.ts';

const chat = {
  send: 'Send',
  files_one: 'A file',
  files_other: 'Files',
  mode: { auto: 'Auto' },
  'mode.manual': 'Manual',
};
const english = { chat };

for (const [source, isFault] of [
  ["t('chat.send')", false],
  ["i18n.t('chat.sent')", true],
  ["t('chat.files', { count })", false],
  ["t('chat.mode')", true],
  ["t('chat.mode.manual')", true],
  [`t(\`chat.mode.\${mode}\`)`, false],
  [`t(\`chat.modes.\${mode}\`)`, true],
  ["useTranslation(undefined, { keyPrefix: 'chat' }); t('mode.auto')", false],
  ["emit('chat.sent')", false],
] as const) {
  test(`${source} is ${isFault ? 'a fault' : 'fine'}`, () => {
    assert.equal(findTextFaults({ 'src/a.ts': source }, { 'en-US': english }).length, Number(isFault));
  });
}

test('a table may have other plural forms than English, but no gap', () => {
  const japanese = { chat: { files_other: 'ファイル', 'mode.auto': '自動' } };
  assert.match(findTextFaults({}, { 'en-US': english, 'ja-JP': japanese }).join('|'), /^ja-JP[^|]*"chat.send"[^|]*$/);
});
