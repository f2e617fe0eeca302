import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { connect } from 'node:net';
import { join } from 'node:path';
import type { DesktopOptions } from '../types.ts';
import { withTimeout } from '../waiting.ts';
import { getProfileArguments } from './arguments.ts';
import type { Browser } from './launch.ts';

const OPEN_TIMEOUT_MS = 30_000;

/**
 * Opens a window on the site's blank page and answers its target id; one call at a time. The protocol can only make
 * windows with tabs and an address bar, so a plain one is asked for the way a command line does.
 */
export async function openBlankWindow(running: Browser, options: DesktopOptions): Promise<string> {
  const { browser } = running;
  const url = new URL(options.site.blankPath, options.site.origin).href;
  if (options.isHeadless) return (await browser.send('Target.createTarget', { url, newWindow: true })).targetId;

  const opened = Promise.withResolvers<string>();
  const subscriptions = [
    browser.on('Target.targetCreated', ({ targetInfo }) => {
      if (targetInfo.type === 'page' && targetInfo.url === url) opened.resolve(targetInfo.targetId);
    }),
    browser.on('detached', () => opened.reject(new Error('The browser ended while it opened a window'))),
  ];
  try {
    // Without --test-type in this very request, a strip in the window warns of the browser's flags.
    const args = [`--app=${url}`, '--test-type'];
    const request = handOver(running, args).catch(() => runAgain(running, args));
    const [targetId] = await withTimeout(Promise.all([opened.promise, request]), OPEN_TIMEOUT_MS, 'Opening a window');
    return targetId;
  } finally {
    for (const unsubscribe of subscriptions) unsubscribe();
  }
}

/** Says what a second run of the executable would say, 0.2 s sooner. Rejects where the browser has no such socket. */
async function handOver({ profileFolder, path }: Browser, args: string[]): Promise<void> {
  const socket = connect(join(profileFolder, 'SingletonSocket'));
  socket.end(['START', process.cwd(), path, ...args].join('\0'));
  const answer = (await socket.toArray()).join('');
  if (answer !== 'ACK') throw new Error(`The browser answered "${answer}"`);
}

async function runAgain(running: Browser, args: string[]): Promise<void> {
  await once(spawn(running.path, [...getProfileArguments(running), ...args], { stdio: 'ignore' }), 'spawn');
}
