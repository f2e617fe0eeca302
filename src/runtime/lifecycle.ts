import { spawn } from 'node:child_process';
import { join } from 'node:path';
import { Emitter, isAllowed } from './emitter.ts';
import type { Lifecycle, LifecycleEvents } from './types.ts';

/**
 * Once a process. Turns SIGINT, SIGTERM and SIGHUP into `quit`. `findProgram` names what a relaunch starts when that is
 * not the program that runs, which an update may have replaced.
 */
export function createLifecycle(findProgram: () => readonly string[] = getOwnProgram): Lifecycle {
  const events = new Emitter<LifecycleEvents>();
  const holds = new Set<() => Promise<void>>();
  // What this run adds, such as folders on PATH, would look to the next one like a wish of whoever started it.
  const startEnvironment = { ...process.env };
  let isQuitting = false;
  let isRelaunching = false;

  function quit(exitCode = 0): void {
    if (isQuitting || !isAllowed((event) => events.emit('before-quit', event))) return;
    isQuitting = true;
    void finishQuit(exitCode);
  }

  async function finishQuit(exitCode: number): Promise<void> {
    for (const result of await Promise.allSettled([...holds].map((work) => work()))) {
      if (result.status === 'rejected') console.error('[runtime] Work before the quit failed:', result.reason);
    }
    isQuitting = false;
    if (!isAllowed((event) => events.emit('will-quit', event))) return;
    events.emit('quit', exitCode);
    process.exit(exitCode);
  }

  // Windows reports a closed console as SIGHUP.
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) process.on(signal, () => quit());

  return {
    startEnvironment,
    on: (name, listener) => events.on(name, listener),
    quit,
    exit: (exitCode) => process.exit(exitCode),
    relaunch(options) {
      if (!isRelaunching) {
        const args = process.argv.slice(2).filter((argument) => !options?.without(argument));
        startSuccessor([...findProgram(), ...args], startEnvironment);
      }
      isRelaunching = true;
    },
    holdQuitFor(work) {
      holds.add(work);
      return () => holds.delete(work);
    },
  };
}

function getOwnProgram(): string[] {
  return [process.execPath, ...process.execArgv, ...process.argv.slice(1, 2)];
}

function startSuccessor(command: readonly string[], env: NodeJS.ProcessEnv): void {
  const waiter = join(import.meta.dirname, 'relaunch.ts');
  spawn(process.execPath, [waiter, ...command], {
    env,
    detached: true,
    stdio: ['pipe', 'ignore', 'ignore'],
    windowsHide: true,
  }).unref();
}
