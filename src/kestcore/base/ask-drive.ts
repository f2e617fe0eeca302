import { stat } from 'node:fs/promises';
import { withinTime } from './waiting.ts';

/** Longer than the disks of a file server take to wake. */
export const ANSWER_LIMIT_MS = 20_000;

const silentPaths = new Set<string>();

/**
 * Asks the file system for something about `path`. A network drive that has gone may never answer, and each question
 * to it keeps a thread of ours and one of a browser's six connections. So this fails with ETIMEDOUT after a while, and
 * from then on at once, until the first question has its answer.
 */
export async function askDrive<Answer>(
  path: string,
  ask: () => Promise<Answer>,
  limitMs = ANSWER_LIMIT_MS,
): Promise<Answer> {
  const fail = () => Object.assign(new Error(`The drive of ${path} does not answer`), { code: 'ETIMEDOUT' });
  if (silentPaths.has(path)) throw fail();
  const answer = ask();
  return withinTime(answer, limitMs, () => {
    silentPaths.add(path);
    const forget = () => void silentPaths.delete(path);
    answer.then(forget, forget);
    return fail();
  });
}

/**
 * Call it before a process starts in the folder. While a drive does not answer, such a start stands still, and with it
 * all else that we do. Whatever other trouble there is with the folder, the start will tell.
 */
export async function awaitFolder(path: string): Promise<void> {
  await askDrive(path, () => stat(path).catch(() => undefined));
}
