/*
 * Checks how language tags map to supported locales, how a locale's table is laid over the
 * fallback, and when switching calls the loader.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { createInstance } from 'i18next';
import { ensureAndSwitch, mergeWithFallback, normalizeLanguageCode } from './language.ts';

// The base is matched with its hyphen, so "f" finds neither "fr-FR" nor "fa-IR" and gets the
// default.
for (const [expected, tags] of Object.entries({
  'zh-TW': ['zh_TW', 'zh-Hant-CN', 'zh-HK', 'zh-MO'],
  'zh-CN': ['zh', 'zh-SG', 'zh-Hans', 'zh-mobile'],
  'pt-BR': ['pt-PT'],
  'ja-JP': ['ja', 'JA_jp'],
  'en-US': ['en-GB', 'it-IT', 'f', ''],
})) {
  test(`${JSON.stringify(tags)} are served by ${expected}`, () => {
    for (const tag of tags) assert.equal(normalizeLanguageCode(tag), expected, tag);
  });
}

test('a locale keeps the fallback texts it lacks and replaces lists whole', () => {
  const fallback = { a: { b: 'x', c: 'y' }, list: ['1', '2'] };
  assert.deepEqual(mergeWithFallback(fallback, { a: { b: 'z' }, list: ['3'] }), { a: { b: 'z', c: 'y' }, list: ['3'] });
  // Merging copies each level it changes, so one fallback can serve several locales.
  assert.equal(fallback.a.b, 'x');
});

test('a locale is loaded once, however often it is switched to', async () => {
  const runtime = createInstance();
  await runtime.init({ resources: {} });
  const loaded: string[] = [];
  for (const tag of ['de', 'fr', 'de_AT']) {
    await ensureAndSwitch(runtime, tag, (language) => {
      loaded.push(language);
      return { name: language };
    });
  }
  // "de_AT" becomes "de-DE", which the runtime already holds: no third load, yet the language
  // still changes back.
  assert.deepEqual(loaded, ['de-DE', 'fr-FR']);
  assert.equal(runtime.t('name'), 'de-DE');
});
