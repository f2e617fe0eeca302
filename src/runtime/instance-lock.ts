import { hash } from 'node:crypto';
import { once } from 'node:events';
import { mkdirSync, rmSync, type Stats, statSync } from 'node:fs';
import { connect, createServer, type Server, type Socket } from 'node:net';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import type { InstanceLock, SecondInstance } from './types.ts';
import { hasErrorCode, parseRecord } from './values.ts';

/** macOS allows 104 bytes, Linux 108. */
const MAX_SOCKET_PATH_BYTES = 100;
const ATTEMPTS = 3;
/** Longer than any quit takes. */
const ANSWER_LIMIT_MS = 30_000;
const TAKEN = 'taken';
/** The same from a holder that has no window to bring forward. */
const UNSEEN = 'unseen';

/**
 * Undefined when another instance holds the folder; it has then been handed our arguments and `data`. One that is
 * quitting is waited for. Rejects with "NO_WINDOW" when we would have a window and that instance has none.
 */
export async function acquireInstanceLock(
  folder: string,
  data: Record<string, unknown> = {},
  hasWindow = true,
): Promise<InstanceLock | undefined> {
  mkdirSync(folder, { recursive: true });
  let address = getLockAddress(resolve(folder));
  for (let attempt = 1; ; attempt++) {
    const server = createServer().unref();
    try {
      await once(server.listen(address), 'listening');
      return holdLock(server, hasWindow ? TAKEN : UNSEEN);
    } catch (error) {
      const outside = getAddressOutside(resolve(folder));
      // Network and USB drives can hold no socket, and say so in many ways.
      if (address !== outside && hasErrorCode(error, 'EPERM', 'EIO', 'ENOTSUP', 'EOPNOTSUPP', 'ENOSYS')) {
        address = outside;
        attempt = 0;
        continue;
      }
      if (!hasErrorCode(error, 'EADDRINUSE') || attempt === ATTEMPTS) throw error;
    }
    if (isForeign(address)) throw new Error(`Another user of this machine holds ${address}`);
    const socketFile = identifyFile(address);
    const answer = await knock(address, { args: process.argv.slice(2), workingFolder: process.cwd(), data });
    if (answer === UNSEEN && hasWindow) {
      throw Object.assign(new Error('The instance that runs already has no window'), { code: 'NO_WINDOW' });
    }
    if (answer) return undefined;
    // Nobody listens: the holder has ended, and left its socket file. Another starting instance may have replaced it.
    if (socketFile && socketFile === identifyFile(address)) rmSync(address, { force: true });
  }
}

/** Undefined when there is no file, as on Windows, where a named pipe goes with its process. */
function findFile(address: string): Stats | undefined {
  return process.platform === 'win32' ? undefined : statSync(address, { throwIfNoEntry: false });
}

function identifyFile(address: string): string | undefined {
  const stats = findFile(address);
  return stats && `${stats.ino}:${stats.ctimeMs}`;
}

/** What we hand over may hold a key, and a long folder's socket may lie in the temporary folder that all users share. */
function isForeign(address: string): boolean {
  const stats = findFile(address);
  return stats !== undefined && stats.uid !== process.getuid?.();
}

function getLockAddress(folder: string): string {
  const inFolder = join(folder, 'instance.sock');
  const isUsable = process.platform !== 'win32' && Buffer.byteLength(inFolder) <= MAX_SOCKET_PATH_BYTES;
  return isUsable ? inFolder : getAddressOutside(folder);
}

function getAddressOutside(folder: string): string {
  const name = `instance-${hash('sha256', folder).slice(0, 24)}`;
  if (process.platform === 'win32') return `\\\\.\\pipe\\${name}`;
  return join(process.env.XDG_RUNTIME_DIR || tmpdir(), `${name}.sock`);
}

/** What the holder says that has taken our message, if there is one. */
async function knock(address: string, instance: SecondInstance): Promise<string | undefined> {
  const socket = connect(address);
  const answer = socket.setEncoding('utf8').toArray();
  // Not ended: a named pipe of Windows cannot be closed in one direction only.
  socket.write(`${JSON.stringify(instance)}\n`);
  try {
    const pieces = await Promise.race([answer, delay(ANSWER_LIMIT_MS, undefined, { ref: false })]);
    return pieces === undefined ? TAKEN : pieces.join('');
  } catch (error) {
    if (hasErrorCode(error, 'ECONNREFUSED', 'ECONNRESET', 'ENOENT', 'EPIPE')) return undefined;
    throw error;
  } finally {
    socket.destroy();
  }
}

function holdLock(server: Server, answer: string): InstanceLock {
  const listeners = new Set<(instance: SecondInstance) => void>();
  const waiting: SecondInstance[] = [];
  let isEnding = false;

  function deliver(): void {
    if (listeners.size === 0) return;
    for (const instance of waiting.splice(0)) for (const listener of listeners) listener(instance);
  }

  server.on('connection', (socket: Socket) => {
    let text = '';
    // A caller that breaks off has nothing to tell.
    socket.on('error', () => {});
    socket.setEncoding('utf8').on('data', (piece) => {
      text += piece;
      if (isEnding || !text.endsWith('\n')) return;
      socket.end(answer);
      const instance = parseInstance(text);
      if (instance) waiting.push(instance);
      deliver();
    });
  });

  return {
    onSecondInstance(listener) {
      listeners.add(listener);
      deliver();
      return () => listeners.delete(listener);
    },
    leaveToNext() {
      isEnding = true;
    },
    release: () => new Promise((done) => server.close(() => done())),
  };
}

function parseInstance(text: string): SecondInstance | undefined {
  const { args, workingFolder, data } = parseRecord(text);
  if (!Array.isArray(args) || typeof workingFolder !== 'string' || typeof data !== 'object') return undefined;
  return { args: args.map(String), workingFolder, data: { ...data } };
}
