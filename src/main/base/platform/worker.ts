import { fork, type Serializable } from 'node:child_process';

const WORKER_VARIABLE = 'ORVEL_REZU_HOST_WORKER';

export interface ForkOptions {
  cwd?: string;
  env?: NodeJS.ProcessEnv;
}

export interface WorkerProcess {
  postMessage(message: Serializable): void;
  on(event: 'message' | 'error' | 'exit', handler: (value: unknown) => void): WorkerProcess;
  kill(): void;
}

/** Messages travel as structured clones, so dates, maps and bytes arrive as what they were. */
export function forkWorker(modulePath: string, args: readonly string[], options: ForkOptions = {}): WorkerProcess {
  const env = { ...(options.env ?? process.env), [WORKER_VARIABLE]: '1' };
  const child = fork(modulePath, args, { ...options, env, serialization: 'advanced' });
  const worker: WorkerProcess = {
    postMessage: (message) => void child.send(message),
    on(event, handler) {
      child.on(event, handler);
      return worker;
    },
    kill: () => void child.kill(),
  };
  return worker;
}

/** What a worker starts inherits the variable, but not the channel to the host. */
export function isHostWorker(): boolean {
  return process.env[WORKER_VARIABLE] === '1' && process.send !== undefined;
}
