import { execFile } from 'node:child_process';
import { createHash } from 'node:crypto';
import { createReadStream } from 'node:fs';
import { pipeline } from 'node:stream/promises';
import { promisify } from 'node:util';

const START_TIMEOUT_MS = 30_000;

/** Each rejects with the reason why the file is of no use. */

export async function assertNodeRuns(path: string): Promise<void> {
  const { stdout } = await promisify(execFile)(path, ['--version'], { timeout: START_TIMEOUT_MS, windowsHide: true });
  if (!/^v\d+\./.test(stdout)) throw new Error('It does not answer as Node.js does');
}

export async function assertDigest(path: string, sha256: string | undefined): Promise<void> {
  const hash = createHash('sha256');
  await pipeline(createReadStream(path), hash);
  if (hash.digest('hex') !== sha256) throw new Error('It differs from the file that was shipped');
}
