import type { ProcessExit } from '../types.ts';

const GPU_EXIT = /GPU process (?:exited unexpectedly: exit_code|(launch failed): error_code)=(-?\d+)/;
const SIGKILL = 9;

/** The protocol has no event for the end of the GPU process, but the browser tells of it on its error output. */
export function parseGpuExit(line: string): ProcessExit | undefined {
  const match = GPU_EXIT.exec(line);
  if (!match) return undefined;
  const exitCode = Number(match[2]);
  if (match[1]) return { reason: 'launch-failed', exitCode };
  return { reason: exitCode === SIGKILL ? 'killed' : 'crashed', exitCode };
}
