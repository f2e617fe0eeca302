/*
 * Starts a Node module in a child process and hides that process behind three calls: post a
 * message, listen, kill.
 */
import { fork, type Serializable } from 'node:child_process';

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
  const child = fork(modulePath, args, { ...options, serialization: 'advanced' });
  const worker: WorkerProcess = {
    postMessage: (message) => void child.send(message),
    // Hands back the wrapper, not the child, so chained calls stay within this narrow interface.
    on(event, handler) {
      child.on(event, handler);
      return worker;
    },
    kill: () => void child.kill(),
  };
  return worker;
}
