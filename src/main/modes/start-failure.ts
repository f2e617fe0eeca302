import { statfsSync } from 'node:fs';
import { getSystemLanguages, hasDisplay, showLastMessage, showNotification } from '../../runtime/index.ts';
import { isHiddenE2E, mode } from '../base/launch/flags.ts';
import { describeMessage } from '../base/log/uncaught-error.ts';
import { installation } from '../base/platform/installation.ts';

/** On less than this neither a browser nor a database can start. */
const FULL_DISK_BYTES = 1_000_000;
const DISK_FULL = 'backendStartup.diskFull.description';

/** A text below "common", and what it names. */
interface Reason {
  key: string;
  values?: Record<string, string>;
}

/** Says in one sentence why the application ends before it has begun, and what to do about it. */
export async function tellStartFailure(error: unknown, dataFolder: string | undefined): Promise<void> {
  const reason = findReason(error, dataFolder);
  // A cause that we don't know needs all that there is to say about it.
  if (reason.key === 'startFailure.other') console.error('[Orvel Rure] App initialization failed:', error);
  else console.error(await word(reason, 'en-US'));
  await tellOnScreen(reason);
}

/** Who has started us from a menu has no terminal to read. */
export async function tellOnScreen(reason: Reason): Promise<void> {
  if (mode !== 'desktop' || process.stderr.isTTY || isHiddenE2E || !hasDisplay()) return;
  const { name: appName, iconPath } = installation;
  const text = await word(reason, (await getSystemLanguages())[0] ?? 'en-US');
  if (!(await showLastMessage(appName, text)))
    await showNotification({ appName, iconPath, title: appName, body: text });
}

async function word({ key, values }: Reason, language: string): Promise<string> {
  const { switchLanguage } = await import('../base/language/translator.ts');
  return (await switchLanguage(language))(`common.${key}`, { ...values });
}

export function findReason(error: unknown, dataFolder: string | undefined): Reason {
  const { code, path, address, cause, syscall }: Record<string, unknown> = Object(error);
  const notWritable = { key: 'startFailure.notWritable', values: { path: String(path ?? address ?? dataFolder) } };
  switch (code) {
    case 'ENOSPC':
    case 'EDQUOT':
      return { key: DISK_FULL };
    case 'EROFS':
    case 'EACCES':
    case 'EPERM':
      return notWritable;
    case 'EADDRINUSE':
    case 'EADDRNOTAVAIL':
      return { key: 'startFailure.noPort' };
    case 'NO_WINDOW':
      return { key: 'startFailure.serverRuns' };
  }
  // How Node.js reports a folder that cannot be made on a read-only disk.
  if (code === 'ENOENT' && syscall === 'mkdir') return notWritable;
  if (cause) {
    const deeper = findReason(cause, dataFolder);
    if (deeper.key !== 'startFailure.other') return deeper;
  }
  if (dataFolder && isFull(dataFolder)) return { key: DISK_FULL };
  if (code === 'BROWSER_FAILED') return { key: 'startFailure.noBrowser' };
  return { key: 'startFailure.other', values: { reason: describeMessage(error) } };
}

function isFull(folder: string): boolean {
  try {
    // Some network drives tell no size at all.
    const { blocks, bavail, bsize } = statfsSync(folder);
    return blocks > 0 && bavail * bsize < FULL_DISK_BYTES;
  } catch {
    // What is wrong with the folder itself has a reason of its own.
    return false;
  }
}
