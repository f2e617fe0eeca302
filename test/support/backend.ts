import { spawn } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import { once } from 'node:events';
import { join } from 'node:path';
import { HOST_SECRET_VARIABLE, LISTENING_LINE_PREFIX } from '../../src/common/backend-protocol.ts';
import { createBackendClient } from './backend-client.ts';
import { createTemporaryFolder } from './temporary-folder.ts';

const ENTRY = join(import.meta.dirname, '../../bin/kestcore');

export interface TestBackendOptions {
  /** Given, it outlives the backend, so that another one can start on it. Else a temporary folder. */
  dataDir?: string;
  args?: string[];
  env?: NodeJS.ProcessEnv;
}

export type TestBackend = Awaited<ReturnType<typeof startTestBackend>>;

/** Starts the real backend as a process. Rejects with its output when it ends before it listens. */
export async function startTestBackend({ dataDir, args = [], env }: TestBackendOptions = {}) {
  const temporary = createTemporaryFolder();
  const folder = dataDir ?? temporary.path;
  const secret = randomUUID();
  const child = spawn(
    process.execPath,
    [ENTRY, '--port', '0', '--data-dir', folder, '--parent-pid', String(process.pid), '--local', ...args],
    { env: { ...process.env, ...env, [HOST_SECRET_VARIABLE]: secret }, stdio: ['ignore', 'pipe', 'pipe'] },
  );
  const exited = once(child, 'exit');

  /** "SIGKILL" is a crash. */
  async function stop(signal: NodeJS.Signals = 'SIGTERM'): Promise<void> {
    child.kill(signal);
    await exited;
    temporary.remove();
  }

  let output = '';
  const listening = Promise.withResolvers<number>();
  const portLine = new RegExp(`^${LISTENING_LINE_PREFIX}\\{"port":(\\d+)\\}$`, 'm');
  for (const stream of [child.stdout, child.stderr]) {
    stream.setEncoding('utf8').on('data', (text: string) => {
      output += text;
      const port = portLine.exec(output)?.[1];
      if (port) listening.resolve(Number(port));
    });
  }
  child.once('close', () => listening.reject(new Error(`The backend ended:\n${output}`)));
  const port = await listening.promise.catch((error: unknown) => {
    temporary.remove();
    throw error;
  });

  return {
    ...createBackendClient(port, secret),
    /** The same calls as the host, which may read secrets. */
    asHost: createBackendClient(port, secret, 'host'),
    port,
    secret,
    dataDir: folder,
    child,
    getOutput: () => output,
    stop,
    [Symbol.asyncDispose]: () => stop(),
  };
}
