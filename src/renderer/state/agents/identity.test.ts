/*
 * Checks how avatar texts are classified, which of several logos wins, and how a conversation
 * without a plain assistant id still finds its assistant.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { APP_ICON_URL } from '../../base/platform/asset-url.ts';
import { findAssistantByIdVariant } from './assistant-identity.ts';
import { classifyAvatarValue } from './avatar.ts';
import { buildAgentLogos, resolveAgentAvatar, resolveAgentLogo } from './logos.ts';
import { resolveAssistantFromPreset } from './preset-assistant.ts';

test('a local file is never loaded as an avatar', () => {
  const local = ['C:\\icons\\a.png', '/Users/a/b.png', 'file:///a.png', '/etc/a.png', ' '];
  for (const text of local) assert.equal(classifyAvatarValue(text).kind, 'fallback', text);
  // The second address has no image ending, so its scheme alone makes it an image.
  const others = ['/api/assets/x.svg', 'https://example.org/a', APP_ICON_URL, 'robot'];
  assert.deepEqual(
    others.map((text) => classifyAvatarValue(text).kind),
    ['image', 'image', 'image', 'emoji'],
  );
});

test("an agent's own icon comes before its extension's logo, and that before its backend's", () => {
  // Both spellings of the backend share the key `codex`, so the second entry replaces the first.
  const logos = buildAgentLogos([
    { backend: 'Codex', icon: '/api/old.svg' },
    { backend: 'codex', avatar: '/api/assets/logos/brand/kestui.PNG?v=2' },
    { id: 'foo', icon: '/api/foo.svg' },
  ]);
  const extension = { backend: 'CODEX', custom_agent_id: 'ext:pack:Foo' };
  assert.equal(resolveAgentLogo(logos, extension), APP_ICON_URL);
  // Only with `isExtension` does the last part of the id, `Foo`, become the key `foo`.
  assert.equal(resolveAgentLogo(logos, { ...extension, isExtension: true }), '/api/foo.svg');
  // An own icon rules out the lookup even when it is an emoji, so no address is left;
  // `resolveAgentAvatar` does return the emoji.
  assert.equal(resolveAgentLogo(logos, { ...extension, icon: '🦉' }), undefined);
  assert.deepEqual(resolveAgentAvatar(logos, { ...extension, icon: '🦉' }), { kind: 'emoji', value: '🦉' });
});

/**
 * Writer and Editor share a skill set, so `docx` alone cannot decide between them.
 */
const ASSISTANTS = [
  { id: 'writer', name: 'Writer', enabled_skills: ['docx'] },
  { id: 'editor', name: 'Editor', enabled_skills: ['docx'] },
  { id: 'analyst', name: 'Analyst', enabled_skills: ['xlsx', 'pdf'] },
];

test('an assistant is found under a prefixed id', () => {
  for (const id of ['builtin-writer', 'ext-writer']) {
    // `nobody` matches nothing, and the prefixed id stands before `editor`, so it wins.
    assert.equal(findAssistantByIdVariant(ASSISTANTS, ['nobody', id, 'editor'])?.id, 'writer');
  }
});

for (const [extra, id] of [
  [{ preset_context: '# *Writer*\nWrite well.' }, 'writer'],
  [{ preset_rules: 'You are **editor**.' }, 'editor'],
  [{ enabled_skills: ['pdf', ' xlsx'] }, 'analyst'],
  [{ enabled_skills: ['docx'] }, undefined],
] satisfies [object, string | undefined][]) {
  test(`a conversation with ${JSON.stringify(extra)} belongs to ${id}`, () => {
    assert.equal(resolveAssistantFromPreset({ extra }, 'en-US', ASSISTANTS)?.assistantId, id);
  });
}
