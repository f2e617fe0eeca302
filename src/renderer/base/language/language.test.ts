import assert from 'node:assert/strict';
import { test } from 'node:test';
import { pretendPage } from '../../../../test/support/page-globals.ts';
import { mergeWithFallback } from '../../../common/language.ts';
import english from '../../../locales/en-US.json' with { type: 'json' };
import persian from '../../../locales/fa-IR.json' with { type: 'json' };
import russian from '../../../locales/ru-RU.json' with { type: 'json' };
import { detectStartupLanguage } from './choice.ts';
import { i18n } from './i18n.ts';

for (const { name, stored, globals, expected } of [
  { name: 'the remembered one', stored: 'zh_HK', globals: { __initialLanguage: 'de-DE' }, expected: 'zh-TW' },
  {
    name: "the host's after a failed start",
    stored: 'fr-FR',
    globals: { __initialLanguage: 'de-DE', __backendStartupFailed: true },
    expected: 'de-DE',
  },
  { name: "the desktop's when nothing else is known", stored: ' ', globals: { hostAPI: {} }, expected: 'pt-BR' },
  { name: 'English in a fresh browser', stored: null, globals: {}, expected: 'en-US' },
]) {
  test(`the start-up language is ${name}`, (context) => {
    pretendPage(context, { localStorage: { getItem: () => stored }, navigator: { language: 'pt-PT' }, ...globals });
    assert.equal(detectStartupLanguage(), expected);
  });
}

test('keys with dots inside one level are found, also beside a text of the same name', () => {
  assert.equal(i18n.t('common.tray.showWindow'), 'Show Orvel Rure');
  assert.equal(i18n.t('settings.webui'), english.settings.webui);
  assert.equal(i18n.t('settings.webui.description'), english.settings['webui.description']);
  assert.equal(
    i18n.t('settings.channels.extension.requiredField'),
    english.settings['channels.extension.requiredField'],
  );
  assert.equal(i18n.t('settings.assistant.tokenValid', 'Valid'), 'Valid');
});

test('values are inserted as they are', () => {
  const versions = '<b>$& {{versions}} $t(common.save)</b>';
  assert.equal(
    i18n.t('common.backendStartup.incompatibleRuntime.requiredVersions', { versions }),
    `Required runtime symbols: ${versions}`,
  );
});

test("a count picks the language's plural form, and a missing text is shown in English", () => {
  i18n.addResourceBundle('ru-RU', 'translation', mergeWithFallback(english, russian));
  const t = i18n.getFixedT('ru-RU');
  for (const [count, form] of [
    [21, 'one'],
    [3, 'few'],
    [11, 'many'],
  ] as const) {
    const expected = russian.common[`viewMoreLines_${form}`].replace('{{count}}', String(count));
    assert.equal(t('common.viewMoreLines', { count }), expected);
  }
  assert.equal(t('update.errors.downloadIntegrity'), english.update.errors.downloadIntegrity);
});

test('Latin names, paths and sentences stand right on a Persian page, and a command stays one', async (context) => {
  context.after(() => i18n.changeLanguage('en-US'));
  i18n.addResourceBundle('fa-IR', 'translation', persian);
  await i18n.changeLanguage('fa-IR');
  assert.match(i18n.t('conversation.welcome.modelGone', { model: 'gpt' }), /^\u200Fgpt /);
  assert.equal(i18n.t('cron.status.defaultPrompt'), persian.cron.status.defaultPrompt);
  assert.match(
    i18n.t('common.formerHistory.description', { file: '/home/ada/old.db' }),
    / \u200E\/home\/ada\/old\.db\u200E? /,
  );
  assert.equal(i18n.t('settings.archived.chatCount', { count: 2 }), '\u200E2 chats\u200E');
});
