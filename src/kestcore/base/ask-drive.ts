import { readFileSync } from 'node:fs';
import { stat } from 'node:fs/promises';
import { withinTime } from './waiting.ts';

/** Longer than the disks of a file server take to wake. */
export const ANSWER_LIMIT_MS = 20_000;

const NETWORK_DRIVE = / - (nfs|cifs|smb|fuse|9p|ceph|afs)/;

/** With the network drives that there were when it was asked. */
const silentPaths = new Map<string, string>();

/**
 * Asks the file system for something about `path`. A network drive that has gone may never answer, and each question
 * to it keeps a thread of ours and one of a browser's six connections. So this fails with ETIMEDOUT after a while, and
 * from then on at once, until the first question has its answer. It may never have one when the drive was mounted anew
 * meanwhile, so that counts too.
 */
export async function askDrive<Answer>(
  path: string,
  ask: () => Promise<Answer>,
  limitMs = ANSWER_LIMIT_MS,
): Promise<Answer> {
  const fail = () => Object.assign(new Error(`The drive of ${path} does not answer`), { code: 'ETIMEDOUT' });
  const drives = listNetworkDrives();
  if (silentPaths.get(path) === drives) throw fail();
  const answer = ask();
  return withinTime(answer, limitMs, () => {
    silentPaths.set(path, drives);
    const forget = () => void silentPaths.delete(path);
    answer.then(forget, forget);
    return fail();
  });
}

/** Only Linux lets a drive be mounted in place of one that is still silent. */
function listNetworkDrives(): string {
  if (process.platform !== 'linux') return '';
  try {
    const lines = readFileSync('/proc/self/mountinfo', 'utf8').split('\n');
    return lines.filter((line) => NETWORK_DRIVE.test(line)).join('\n');
  } catch {
    // Without the list, a silent drive is asked again when it has answered.
    return '';
  }
}

/**
 * Call it before a process starts in the folder. While a drive does not answer, such a start stands still, and with it
 * all else that we do. Whatever other trouble there is with the folder, the start will tell.
 */
export async function awaitFolder(path: string): Promise<void> {
  await askDrive(path, () => stat(path).catch(() => undefined));
}
