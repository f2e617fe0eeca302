import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { setTimeout as sleep } from 'node:timers/promises';
import { fileURLToPath } from 'node:url';
import { trustPeer } from '../../../common/bridge/endpoints.ts';
import type { MediaKind } from '../../../common/records/media.ts';
import { readJsonFile } from '../../base/files/json-file.ts';
import type { Charge, Courier } from './jobs.ts';
import type { KeyedProfile } from './profiles.ts';
import type { Wish } from './template.ts';

export const LONGEST_ERRAND_MS = 10 * 60_000;
const LOOK_INTERVAL_MS = 100;

interface ErrandFields {
  kind: MediaKind;
  profile: KeyedProfile;
  answerPath: string;
}

export interface PlaceErrand extends ErrandFields {
  /** The account's service, whose refusals windows know by their codes. */
  isManaged: boolean;
  wish: Wish;
  files: string[];
  /** The language of its failures. */
  language: string;
}

/** To place an order, or to fetch what the host has ordered and leaves behind. */
export type Errand = PlaceErrand | (ErrandFields & { left: Outcome });

/** The service's task, or the result: its address or Base64 text, or the file that holds it. */
export type Outcome = { charge?: Charge | undefined } & (
  | { taskId: string }
  | { source: string }
  | { file: string }
  /** `isUnsent` when the service has surely not acted on the order, and takes it after `pauseMs` if that is told. */
  | { failure: string; isUnsent: boolean; pauseMs?: number | undefined }
);

/** A courier that waits for its errand. It goes without one when `send` is never called and the host ends. */
export async function callCourier() {
  const child = spawn(process.execPath, [fileURLToPath(new URL('courier.ts', import.meta.url))], {
    detached: true,
    windowsHide: true,
    stdio: ['pipe', 'ignore', 'ignore'],
  });
  await once(child, 'spawn');
  child.unref();
  child.stdin.on('error', (error) => console.warn('[MediaStudio] An order did not leave:', error));
  return {
    courier: { pid: child.pid ?? 0, until: Date.now() + LONGEST_ERRAND_MS } satisfies Courier,
    send: (errand: Errand) => new Promise<void>((done) => child.stdin.end(JSON.stringify(errand), done)),
    dismiss: () => child.stdin.end(),
  };
}

/** Nothing when the courier has gone without leaving an answer. */
export async function awaitOutcome(
  answerPath: string,
  { pid, until }: Courier,
  signal: AbortSignal,
): Promise<Outcome | undefined> {
  // Counted, because the clock goes on while the machine sleeps, and the courier carries its order on when it wakes.
  for (let leftMs = until - Date.now(); ; leftMs -= LOOK_INTERVAL_MS) {
    // Looked at first, since the answer is written before the end.
    const isGone = !isRunning(pid) || leftMs < 0;
    const outcome = await readJsonFile(answerPath);
    if (outcome || isGone) return trustPeer(outcome);
    await sleep(LOOK_INTERVAL_MS, undefined, { signal });
  }
}

export function isRunning(pid: number): boolean {
  try {
    return process.kill(pid, 0);
  } catch {
    return false;
  }
}
