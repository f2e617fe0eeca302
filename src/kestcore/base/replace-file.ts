import { randomUUID } from 'node:crypto';
import {
  accessSync,
  chmodSync,
  chownSync,
  constants,
  readlinkSync,
  realpathSync,
  renameSync,
  rmSync,
  type Stats,
  statSync,
  writeFileSync,
} from 'node:fs';
import { dirname, join, resolve } from 'node:path';
import { hasErrorCode } from '../../common/values.ts';

/**
 * Gives a file new content, or leaves it as it was: the content is written beside it and then takes its place. The file
 * keeps its mode and owner, and a link to it stays a link. Nothing waits, so a caller's check before it still holds.
 */
export function replaceFile(path: string, content: string | Uint8Array): void {
  const target = finalTargetOf(path);
  const before = statSync(target, { throwIfNoEntry: false });
  if (before && !before.isFile()) throw new Error(`${path} is not a regular file`);
  // Renaming asks only the folder, and would go past a file that is read-only.
  if (before) accessSync(target, constants.W_OK);

  const draft = join(dirname(target), `.${randomUUID()}.part`);
  try {
    writeFileSync(draft, content, { flag: 'wx', flush: true, mode: before ? 0o600 : 0o666 });
    if (before) copyRights(before, draft);
    moveOver(draft, target);
  } catch (error) {
    rmSync(draft, { force: true });
    throw error;
  }
}

/** Windows refuses while another program has the target open, as virus scanners have each new file for a moment. */
function moveOver(draft: string, target: string): void {
  for (let attempt = 1; ; attempt += 1) {
    try {
      renameSync(draft, target);
      return;
    } catch (error) {
      const isHeld = process.platform === 'win32' && hasErrorCode(error, 'EPERM', 'EACCES', 'EBUSY');
      if (!isHeld || attempt === 10) throw error;
      Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, 50);
    }
  }
}

/** Also of a link that leads to no file yet. */
function finalTargetOf(path: string): string {
  try {
    return realpathSync(path);
  } catch (error) {
    if (!hasErrorCode(error, 'ENOENT')) throw error;
  }
  try {
    return finalTargetOf(resolve(realpathSync(dirname(path)), readlinkSync(path)));
  } catch (error) {
    if (hasErrorCode(error, 'ENOENT', 'EINVAL')) return path;
    throw error;
  }
}

function copyRights({ uid, gid, mode }: Stats, path: string): void {
  // The mode goes last, because changing owner or group clears some bits of it. Whoever may not give the file away may
  // still leave it to its group, or colleagues could no longer write it.
  for (const copy of [() => chownSync(path, -1, gid), () => chownSync(path, uid, -1), () => chmodSync(path, mode)]) {
    try {
      copy();
    } catch (error) {
      // Only root may give a file away, and some file systems know neither owners nor modes.
      if (!hasErrorCode(error, 'EPERM', 'ENOTSUP', 'ENOSYS', 'EINVAL')) throw error;
    }
  }
}
