import assert from 'node:assert/strict';
import { after, test } from 'node:test';
import { startTestBackend } from '../../../../test/support/backend.ts';
import { waitFor } from '../../../../test/support/wait-for.ts';
import { listenToBackend } from './events.ts';

async function start() {
  const backend = await startTestBackend();
  globalThis.__backendPort = backend.port;
  globalThis.__orvelCoreHeaders = () => backend.headers;
  const changeLanguage = (language: string) => backend.call('PATCH', '/api/settings', { language });
  return { ...backend, changeLanguage };
}

test('the host hears what it asks for and nothing else, also from a backend that took the place of a dead one', async () => {
  const first = await start();
  const ear = listenToBackend({ isReady: () => true, onChange: () => () => {} });
  after(ear.stop);
  const heard: string[] = [];
  ear.onJoined(() => heard.push('joined'));
  const stopListening = ear.on('system-settings:language-changed', ({ language }) => heard.push(language));
  await waitFor('the line', ear.isJoined);
  await first.changeLanguage('de-DE');
  await waitFor('the first event', () => heard.length === 2);

  await first.stop('SIGKILL');
  await using second = await start();
  await waitFor('the new line', () => heard.length === 3);
  await second.changeLanguage('fa-IR');
  await waitFor('the second event', () => heard.length === 4);
  stopListening();
  ear.on('system-settings:client-changed', ({ keys }) => heard.push(...keys));
  await second.changeLanguage('ko-KR');
  await waitFor('the key', () => heard.length === 5);
  assert.deepEqual(heard, ['joined', 'de-DE', 'joined', 'fa-IR', 'language']);
});
