/*
 * Goes through a first start from outside the application: `startAsPerson` brings it up, and the
 * tests then click, press keys and run commands, and look for the outcome in files, in the page
 * and in what the test web site was told. Messages that begin with `say` or `spawn` direct the
 * scripted agent. The tests share one window and one conversation and run in order, so text that
 * one has pasted or typed as a check is cleared for the next.
 */
import assert from 'node:assert/strict';
import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { after, before, describe, test } from 'node:test';
import { SPEECH_SETTING } from '../../src/common/records/speech.ts';
import { NEEDS_DISPLAY } from '../support/display.ts';
import { COMPOSER, FIRST_START_MS, PATIENCE_MS, type Person, startAsPerson } from '../support/person.ts';
import { registerScriptedAgent } from '../support/scripted-conversation.ts';
import { SPEECH_KEY, SPOKEN_WORDS, startSpeechStub } from '../support/speech-stub.ts';
import { writeFiles } from '../support/temporary-folder.ts';
import { needsLinuxTools } from '../support/tools.ts';
import { waitFor } from '../support/wait-for.ts';
import { startWebSite } from '../support/web-site.ts';

/** Those that the application adds for agents, and the folder in which each was asked. */
const OWN_VARIABLES = /^(KESTUI_|NODE_USE_SYSTEM_CA=|NODE_COMPILE_CACHE=|PWD=)/;
/**
 * The button fills the page, so a click at any point hits it. The worker reports without a click;
 * the button reports success, or the error if the clipboard refuses.
 */
const PAGE = `<title>Tool</title><style>button { position: fixed; inset: 0; width: 100% }</style>
  <button onclick="navigator.clipboard.writeText('from the page').then(() => note('copied'), note)">Copy</button>
  <script>new Worker(URL.createObjectURL(new Blob(['postMessage(1)']))).onmessage = () => note('worker')</script>`;
const LONG = { timeout: 2 * FIRST_START_MS };

const skip = NEEDS_DISPLAY.skip || needsLinuxTools('xdotool').skip;

// Never import Playwright here. A client that is attached to the browser starts workers that would stand still, and
// has every page believe that it is visible and has the focus.
describe('a fresh clone, started with npm and an old Node.js', { skip, ...LONG }, () => {
  let person: Person;
  let site: Awaited<ReturnType<typeof startWebSite>>;
  let speech: Awaited<ReturnType<typeof startSpeechStub>>;
  const inHome = (name: string) => join(person.home, name);
  const waitForFile = (name: string) => waitFor(name, () => existsSync(inHome(name)), PATIENCE_MS);
  // Compares the whole value, so text left over from an earlier step would make it wait in vain.
  // The selector is put between single quotes and must hold none itself.
  const waitForText = (text: string) =>
    waitFor(
      `"${text}"`,
      async () => (await person.ask(`document.querySelector('${COMPOSER}').value`)) === text,
      PATIENCE_MS,
    );
  const emptyText = () => person.press('ctrl+a', 'BackSpace');

  // The speech stub comes up before the settings are written, as they carry its address. The
  // reload at the end sits in a promise that never settles, so the document that is going away
  // gives no answer.
  before(async () => {
    site = await startWebSite({ '/tool': PAGE });
    speech = await startSpeechStub();
    person = await startAsPerson();
    const openai = { api_key: SPEECH_KEY, base_url: speech.url };
    await person.call('PUT', '/api/settings/client', {
      [SPEECH_SETTING]: { enabled: true, provider: 'openai', openai },
    });
    const { assistant } = await registerScriptedAgent(person);
    const fields = { name: 'Chat', assistant: { id: assistant.id } };
    const { id } = await person.call<{ id: string }>('POST', '/api/conversations', fields);
    // The window learns of changed settings when it loads.
    await person.ask(`new Promise(() => { location.hash = '/conversation/${id}'; location.reload(); })`);
  }, LONG);
  // The application goes before the two servers that it uses. It was the last to start, so
  // `person` may be unset if the setup failed.
  after(async () => {
    await person?.[Symbol.asyncDispose]();
    site.stop();
    speech.stop();
  });

  test('an agent has the Node.js and the variables of the terminal', async () => {
    // The script writes to `$1.part` and renames it when done, so `waitForFile` does not find half
    // a list.
    writeFiles(person.home, { look: '{ node --version; env | sort; } > $1.part; mv $1.part $1' });
    person.run('sh ~/look ~/terminal');
    await person.send(`spawn sh ${inHome('look')} ${inHome('agent')}`);
    await waitForFile('agent');
    // The variables are sorted, so the two lists can be compared line by line once the
    // application's own are out: `PWD=/tmp` would go, while the Node.js version in the first line
    // stays.
    const [agent, terminal] = ['agent', 'terminal'].map((name) =>
      readFileSync(inHome(name), 'utf8')
        .split('\n')
        .filter((line) => !OWN_VARIABLES.test(line)),
    );
    assert.deepEqual(agent, terminal);
  });

  test('a page in the in-app browser has its worker, and its copy button fills the clipboard', async () => {
    await person.send(`say [the tool](${site.origin}/tool)`);
    await person.click(`a[href="${site.origin}/tool"]`);
    await waitFor('the worker', () => site.notes.includes('worker'), PATIENCE_MS);
    await person.click('canvas');
    await site.takeNote('copied');
    await person.click(COMPOSER);
    person.press('ctrl+v');
    await waitForText('from the page');
    emptyText();
  });

  test('a minimised window sends what is in the Draft box, and takes keys when it has come to the front', async () => {
    writeFiles(person.home, { work: 'until [ -e ~/done ]; do sleep 0.1; done' });
    await person.send(`spawn sh ${inHome('work')}`);
    person.type(`spawn touch ${inHome('sent')}`);
    await person.click('[aria-label^="Save to Draft box"]');
    await person.click('[aria-label="Toggle send mode"]:not([aria-disabled])');
    person.run('xdotool getactivewindow windowminimize');
    await waitFor('the window to be gone', () => person.ask('document.hidden'));
    // The agent's work has been waiting for this file. It is made once the window is hidden, so
    // the draft has to be sent while nobody sees the page.
    writeFiles(person.home, { done: '' });
    await waitForFile('sent');

    person.run('npm start');
    await waitFor('the window to be back', () => person.ask('document.hasFocus()'));
    // No click on the composer comes first: the keys must reach it as soon as the window is back.
    person.type('Hello');
    await waitForText('Hello');
    emptyText();
  });

  test('what is said into the microphone is written', async () => {
    await person.click('[aria-label^="Voice input"]');
    await waitForText(SPOKEN_WORDS.join(' '));
  });
});
