import assert from 'node:assert/strict';
import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { after, afterEach, test } from 'node:test';
import { readSpeechConfig, SPEECH_SETTING } from '../../src/common/records/speech.ts';
import { startApplication } from '../support/application.ts';
import { driveChatPage } from '../support/chat-page.ts';
import { holdRequests } from '../support/hold-requests.ts';
import { writeBrowserWithMicrophone } from '../support/microphone.ts';
import { registerScriptedAgent } from '../support/scripted-conversation.ts';
import { SPEECH_KEY, SPOKEN_WORDS, startSpeechStub } from '../support/speech-stub.ts';
import { createTemporaryFolder } from '../support/temporary-folder.ts';
import { waitFor } from '../support/wait-for.ts';

const SENTENCE = SPOKEN_WORDS.join(' ');

const folder = createTemporaryFolder();
const stub = await startSpeechStub();
const app = await startApplication({
  env: { ...stub.env, ORVEL_BROWSER: await writeBrowserWithMicrophone(folder.path) },
});
const { page } = app;
after(async () => {
  await app.stop();
  stub.stop();
  folder.remove();
});
await page.setViewportSize({ width: 1200, height: 900 });
await page.addInitScript(() => {
  const open = navigator.mediaDevices.getUserMedia.bind(navigator.mediaDevices);
  const tracks: MediaStreamTrack[] = [];
  Object.assign(globalThis, {
    isMicrophoneOpen: () => tracks.some(({ readyState }) => readyState === 'live'),
    unplugMicrophone: () => tracks.at(-1)?.dispatchEvent(new Event('ended')),
  });
  navigator.mediaDevices.getUserMedia = async (wanted) => {
    if (sessionStorage.refusal) throw new DOMException('No', sessionStorage.refusal);
    const stream = await open(wanted);
    tracks.push(...stream.getTracks());
    return stream;
  };
});
afterEach(() =>
  waitFor('the microphone to be released', async () => !(await page.evaluate('globalThis.isMicrophoneOpen?.()'))),
);

const composer = page.locator('main').getByRole('textbox');
const microphone = page.getByRole('button', { name: 'Voice input cmd+M' });
const stopButton = page.getByRole('button', { name: 'Stop recording' });
const waitForText = (text: string) => waitFor(`the text "${text}"`, async () => (await composer.inputValue()) === text);

async function openHomeWith(provider: string, fields: object = {}): Promise<void> {
  await app.backend.call('PUT', '/api/settings/client', {
    [SPEECH_SETTING]: { enabled: true, provider, [provider]: { api_key: SPEECH_KEY, ...fields } },
  });
  const breakAfterChunks = Number.POSITIVE_INFINITY;
  Object.assign(stub, { heard: [], hasStreams: true, takesUploads: true, retired: /^$/, breakAfterChunks });
  await app.visit('/guid');
  await page.reload();
  await microphone.waitFor();
  // A draft outlives the reload.
  await composer.fill('');
}

async function speakForASecond(): Promise<void> {
  await microphone.click();
  await page.getByText(/^0:0[1-9]$/).waitFor();
  await stopButton.click();
}

test('the card stores a key that nobody can read back, tries it, and keeps it from another address', async () => {
  const readStored = async () =>
    readSpeechConfig((await app.backend.call<Record<string, unknown>>('GET', '/api/settings/client'))[SPEECH_SETTING]);
  await app.visit('/settings/system');
  await page.getByRole('switch', { name: 'Speech to Text' }).click();
  await page.getByRole('button', { name: 'Save & Test' }).click();
  await page.getByText('Enter the API key before testing').waitFor();
  const key = page.getByLabel('API Key');
  const eye = page.getByRole('button', { name: 'Show' });
  await key.fill('typed as another page came');
  await app.visit('/guid');
  const stored = await waitFor('the key to be stored', async () => (await readStored()).openai.api_key);
  await app.visit('/settings/system');
  // The typed key has dots, too, until the answer brings those of the stored one.
  await waitFor('the stored key', async () => (await key.inputValue()) === stored);
  await key.fill('mistyped');
  await eye.click();
  await page.keyboard.press('Tab');
  await page.keyboard.press('Space');
  await page.keyboard.press('Space');
  // It would be stored by now, and nobody could see it.
  await page.waitForTimeout(500);
  assert.equal(await key.inputValue(), 'mistyped');
  await page.keyboard.press('Tab');
  const waitForStored = () => waitFor('the key to be stored', async () => (await key.inputValue()) === stored);
  await waitForStored();
  // A second click leaves the caret behind the dots.
  await key.press('End');
  await page.keyboard.insertText(SPEECH_KEY);
  await key.blur();
  await waitForStored();
  await key.press('End');
  await page.keyboard.press('Backspace');
  await page.getByRole('button', { name: 'Save & Test' }).click();
  await page.getByText(SENTENCE).waitFor();

  assert.match((await readStored()).openai.api_key, /^•+$/);
  const dataFolder = join(app.userDataDir, 'kestui');
  for (const name of readdirSync(dataFolder).filter((one) => one.includes('.db'))) {
    assert.ok(!readFileSync(join(dataFolder, name)).includes(SPEECH_KEY), name);
  }
  assert.ok(!app.getOutput().includes(SPEECH_KEY));

  await page.getByLabel('Service').click();
  await page.getByTitle('Custom (OpenAI-compatible)').click();
  await page.getByLabel('Base URL').fill('https://elsewhere.example/v1');
  await page.keyboard.press('Tab');
  await waitFor('the key to be dropped', async () => (await readStored()).openai.api_key === '');
});

for (const provider of ['openai', 'deepgram']) {
  test(`with ${provider} words appear while one speaks, and all of the audio arrives`, async () => {
    await openHomeWith(provider);
    await composer.fill('Note: ');
    await page.keyboard.press('Control+m');
    await waitForText(`Note:\n${SENTENCE}`);
    await page.getByText(/^0:0[1-9]$/).waitFor();
    await page.keyboard.press('Control+m');
    await microphone.waitFor();
    assert.equal(await composer.inputValue(), `Note:\n${SENTENCE}`);

    const [stream, ...others] = stub.heard;
    assert.deepEqual([stream?.kind, others], ['stream', []]);
    assert.ok(stream && stream.audio.length >= SPOKEN_WORDS.length * 9600 && stream.audio.some((byte) => byte !== 0));
  });
}

test('what is sent while one still speaks does not come back', async () => {
  await openHomeWith('openai');
  const chat = driveChatPage(app);
  await chat.open((await registerScriptedAgent(app.backend)).assistant.id);
  await microphone.click();
  await waitForText(SENTENCE);
  await chat.input.press('Enter');
  await chat.messages.getByText(`You said: ${SENTENCE}`).waitFor();
  await stopButton.click();
  await microphone.waitFor();
  assert.equal(await chat.input.inputValue(), '');
});

test('a microphone that is unplugged ends the dictation, and what was said stays', async () => {
  await openHomeWith('openai');
  await microphone.click();
  await waitForText(SENTENCE);
  await page.evaluate('globalThis.unplugMicrophone()');
  await microphone.waitFor();
  assert.equal(await composer.inputValue(), SENTENCE);
});

test('when the stream breaks, all that was said goes up as a file', async () => {
  await openHomeWith('openai', { language: 'zh-TW' });
  stub.breakAfterChunks = 3;
  await microphone.click();
  await waitForText(`uploaded ${SENTENCE}`);
  const [stream, upload] = stub.heard;
  assert.equal(upload?.request, 'speech-input.wav gpt-transcribe zh');
  assert.deepEqual(upload.audio.subarray(44, 44 + 3 * 9600), stream?.audio.subarray(0, 3 * 9600));
});

for (const { provider, model, shown } of [
  { provider: 'deepgram', model: 'nova-3', shown: SENTENCE },
  // Without live words.
  { provider: 'openai', model: 'whisper-1', shown: '' },
]) {
  test(`what was said to ${model} while the service was away is kept through a reload, until it is in the text`, async () => {
    await openHomeWith(provider, { model });
    stub.takesUploads = false;
    await microphone.click();
    if (shown) await waitForText(shown);
    else await page.getByText(/^0:0[1-9]$/).waitFor();
    stub.breakAfterChunks = 0;
    if (!shown) await stopButton.click();
    const note = page.getByText('It is kept until that works.');
    await note.waitFor();
    assert.equal(await composer.inputValue(), shown);

    await page.reload();
    await note.waitFor();
    stub.takesUploads = true;
    await waitForText(`uploaded ${SENTENCE}`);
    await note.waitFor({ state: 'detached' });
    await page.reload();
    await microphone.waitFor();
    assert.equal(await note.isVisible(), false);
    assert.ok((stub.heard.at(-1)?.audio.length ?? 0) > 5_000);
  });
}

test('a model that is switched off gives its place to the next, and the words arrive', async () => {
  await openHomeWith('openai', { model: 'gpt-4o-mini-transcribe' });
  stub.retired = /4o|whisper/;
  await speakForASecond();
  await waitForText(`uploaded ${SENTENCE}`);
  const stored = await app.backend.call<Record<string, unknown>>('GET', '/api/settings/client');
  assert.equal(readSpeechConfig(stored[SPEECH_SETTING]).openai.model, 'gpt-transcribe');
});

test('a service without streams is asked for one only once', async () => {
  await openHomeWith('openai', { base_url: stub.url });
  stub.hasStreams = false;
  await speakForASecond();
  await waitForText(`uploaded ${SENTENCE}`);
  await speakForASecond();
  await waitForText(`uploaded ${SENTENCE}\nuploaded ${SENTENCE}`);
  await page.keyboard.type('.');
  await waitForText(`uploaded ${SENTENCE}\nuploaded ${SENTENCE}.`);
  assert.deepEqual(
    stub.heard.map(({ request }) => request.split(' ')[0]),
    ['speech-input.wav', 'speech-input.webm'],
  );
});

test('a wrong key, no microphone and no permission each say so', async () => {
  await openHomeWith('deepgram', { api_key: 'a-wrong-key-0123456789' });
  await speakForASecond();
  await page.getByText('Audio transcription failed: HTTP 401 Wrong key: Token [REDACTED]').waitFor();
  await page.getByText('Dictation, not transcribed yet').waitFor();
  await page.getByRole('button', { name: 'Delete', exact: true }).click();
  await page.getByRole('dialog').getByRole('button', { name: 'Delete' }).click();
  await page.getByText(/^Dictation, not transcribed yet$/).waitFor({ state: 'detached' });
  for (const [refusal, text] of [
    ['NotFoundError', 'No microphone was detected'],
    ['NotAllowedError', 'Microphone permission was denied'],
  ] as const) {
    await page.evaluate((name) => sessionStorage.setItem('refusal', name), refusal);
    await microphone.click();
    await page.getByText(text).waitFor();
  }
  await page.evaluate(() => sessionStorage.clear());
});

test('leaving the page in mid-sentence releases the microphone, and what was said is there on return', async () => {
  await openHomeWith('deepgram');
  await microphone.click();
  await waitForText(SENTENCE);
  await app.visit('/settings/system');
  await page.getByRole('switch', { name: 'Speech to Text' }).waitFor();
  await app.visit('/guid');
  await waitForText(`uploaded ${SENTENCE}`);
});

test('what was dictated for a new chat does not follow to the next one', async () => {
  await openHomeWith('openai');
  stub.hasStreams = false;
  const release = await holdRequests(page, '**/api/stt');
  await speakForASecond();
  await page.getByRole('button', { name: 'New Chat', exact: true }).click();
  await page.getByRole('button', { name: 'Bring it back' }).waitFor();
  release();
  await page.waitForTimeout(500);
  assert.equal(await composer.inputValue(), '');
  await page.getByRole('button', { name: 'Bring it back' }).click();
  await waitForText(`uploaded ${SENTENCE}`);
});
