import { execFileSync, spawn } from 'node:child_process';
import { cpSync, existsSync, readFileSync, writeFileSync } from 'node:fs';
import type { ServerResponse } from 'node:http';
import { homedir } from 'node:os';
import { join, relative } from 'node:path';
import { text } from 'node:stream/consumers';
import { startDisplay } from './display.ts';
import { writeBrowserWithMicrophone } from './microphone.ts';
import { listProcesses } from './processes.ts';
import { startServer } from './site.ts';
import { createTemporaryFolder, writeFiles } from './temporary-folder.ts';
import { waitFor } from './wait-for.ts';

const ROOT = join(import.meta.dirname, '../..');
const NOT_CLONED = ['.git', '.cache', 'dist', 'node_modules'];
/** For all packages and builds, also on a busy machine. */
export const FIRST_START_MS = 10 * 60_000;
export const PATIENCE_MS = 60_000;

export const COMPOSER = 'main textarea';

export type Person = Awaited<ReturnType<typeof startAsPerson>>;

/**
 * Starts a fresh clone as a person does: `npm start` with an old Node.js, in a home of their own, on a display with a
 * window manager. Nothing is attached to the browser, which would change what it does. Instead, the window's document
 * has a script more that asks here what it should find out. Clicks and keys come from outside.
 */
export async function startAsPerson() {
  await using stack = new AsyncDisposableStack();
  const folder = stack.use(createTemporaryFolder());
  const [home, clone] = [join(folder.path, 'home'), join(folder.path, 'orvel')];
  const display = stack.use(await startDisplay());
  const page = stack.use(await startQuestions());

  cpSync(ROOT, clone, { recursive: true, filter: (path) => !NOT_CLONED.includes(relative(ROOT, path)) });
  const document = join(clone, 'src/renderer/index.html');
  writeFileSync(document, readFileSync(document, 'utf8').replace('</head>', `<script>${page.script}</script></head>`));
  writeFiles(home, { '.profile': `PATH="${installOldNode()}:$PATH"\n`, '.npmrc': describeRegistry() });
  const network = Object.entries(process.env).filter(([name]) =>
    /^(https?_proxy|all_proxy|no_proxy|node_extra_ca_certs)$/i.test(name),
  );
  const env = {
    ...Object.fromEntries(network),
    PATH: '/usr/local/bin:/usr/bin:/bin',
    SHELL: '/bin/sh',
    HOME: home,
    DISPLAY: display.name,
    ORVEL_BROWSER: await writeBrowserWithMicrophone(folder.path),
  };

  /** As typed into a terminal. */
  const run = (command: string) =>
    execFileSync('/bin/sh', ['-lc', command], { cwd: clone, env, encoding: 'utf8', stdio: ['ignore', 'pipe', 'pipe'] });

  const terminal = spawn('/bin/sh', ['-lc', 'npm start'], { cwd: clone, env, detached: true });
  let output = '';
  for (const stream of [terminal.stdout, terminal.stderr]) {
    stream.setEncoding('utf8').on('data', (piece: string) => {
      output += piece;
    });
  }
  stack.defer(async () => {
    // As Control+C does.
    if (terminal.exitCode === null) process.kill(-Number(terminal.pid), 'SIGINT');
    const isOver = () => !listProcesses().some(({ command }) => command.includes(`${folder.path}/`));
    await waitFor('the application to end', isOver, PATIENCE_MS);
  });
  function isOpen(): boolean {
    if (terminal.exitCode !== null) throw new Error(`The application ended:\n${output}`);
    return page.isListening();
  }
  await waitFor('the window', isOpen, FIRST_START_MS);

  /** The middle of an element that has come to rest, in the window's own pixels. */
  function locate(selector: string): Promise<string> {
    let last: unknown;
    const script = `(() => {
      const find = (root) => root.querySelector(${JSON.stringify(selector)}) ??
        [...root.querySelectorAll('*')].map(({ shadowRoot }) => shadowRoot && find(shadowRoot)).find(Boolean);
      const box = find(document)?.getBoundingClientRect();
      const scale = (length) => Math.round(length * devicePixelRatio);
      return box?.width && scale(box.x + box.width / 2) + ' ' + scale(box.y + box.height / 2);
    })()`;
    const look = async () => {
      const place = await page.ask(script);
      const isAtRest = place === last;
      last = place;
      return isAtRest && place;
    };
    return waitFor(selector, look, PATIENCE_MS);
  }

  const type = (words: string) => run(`xdotool type --delay 20 '${words}'`);
  const press = (...keys: string[]) => run(`xdotool key ${keys.join(' ')}`);

  async function click(selector: string): Promise<void> {
    run(`xdotool getactivewindow mousemove --window %1 ${await locate(selector)} click 1`);
  }

  const running = stack.move();
  return {
    home,
    ask: page.ask,
    run,
    click,
    /** With 20 ms from key to key. */
    type,
    press,
    /** To the agent of the open chat, once it is not at work. */
    async send(message: string): Promise<void> {
      await click(COMPOSER);
      await waitFor('the agent to rest', () => page.ask(`!document.querySelector('main [aria-label="Stop"]')`));
      type(message);
      press('Return');
    },
    /** Calls the backend as the window does. */
    async call<Answer>(method: string, path: string, body?: unknown): Promise<Answer> {
      const init = { method, headers: { 'content-type': 'application/json' }, body: JSON.stringify(body) };
      return page.ask(
        `fetch('${path}', ${JSON.stringify(init)}).then((answer) => answer.json()).then(({ data }) => data)`,
      );
    },
    [Symbol.asyncDispose]: () => running.disposeAsync(),
  };
}

/** Puts questions to a page that runs `script`. */
async function startQuestions() {
  let listening: ServerResponse | undefined;
  let answer = Promise.withResolvers<string>();
  const server = await startServer(async (request, response) => {
    response.setHeader('access-control-allow-origin', '*');
    // The page that was asked is gone.
    if (request.url === '/start') answer.resolve('null');
    if (request.method === 'GET') {
      listening = response;
      return;
    }
    answer.resolve(await text(request));
    response.end();
  });
  const url = `http://127.0.0.1:${server.port}/`;

  return {
    script: `(async () => {
      for (let path = 'start'; ; path = 'next') {
        const question = await (await fetch('${url}' + path)).text();
        const value = await new Promise((resolve) => resolve(eval(question))).catch(String);
        await fetch('${url}', { method: 'POST', body: JSON.stringify(value ?? null) });
      }
    })()`,
    isListening: () => listening !== undefined,
    /** The value of a script; `null` when the page has been loaded anew. One at a time. */
    // biome-ignore lint/suspicious/noExplicitAny: whoever asks knows what comes back.
    async ask(question: string): Promise<any> {
      const page = await waitFor('the page to listen', () => listening, PATIENCE_MS);
      listening = undefined;
      answer = Promise.withResolvers();
      page.end(question);
      return JSON.parse(await answer.promise);
    },
    [Symbol.dispose]: server.stop,
  };
}

/** Node.js 18 with the npm of Debian and Ubuntu. Answers the folder of both programs. */
function installOldNode(): string {
  const folder = join(ROOT, '.cache/old-node');
  const programs = join(folder, 'node_modules/.bin');
  if (!existsSync(join(programs, 'npm'))) {
    const packages = [`node-linux-${process.arch}@18`, 'npm@9.2.0'];
    execFileSync('npm', ['install', '--prefix', folder, '--no-audit', '--no-fund', ...packages], { stdio: 'inherit' });
  }
  return programs;
}

/** How this machine reaches the registry, and where it keeps the packages that it has fetched before. */
function describeRegistry(): string {
  const own = join(homedir(), '.npmrc');
  const settings = execFileSync('npm', ['config', 'get', 'registry', 'cache'], { encoding: 'utf8' });
  return `${existsSync(own) ? readFileSync(own, 'utf8') : ''}\n${settings}\nprefer-offline=true\n`;
}
