import { ipcBridge } from '../../../common/api/ipc-bridge.ts';
import { parseUrl } from '../../../common/values.ts';
import { isDesktopApp } from './platform.ts';

// Links come from agents' replies, and the system's opener would also start programs and open local files.
const OPENABLE_PROTOCOLS = ['http:', 'https:', 'mailto:'];

export function isOpenableUrl(address: string): boolean {
  return OPENABLE_PROTOCOLS.includes(parseUrl(address)?.protocol ?? '');
}

/** Opens a web or mail address outside this window, and refuses any other. */
export async function openExternalUrl(address: string): Promise<void> {
  if (!address) return;
  if (!isOpenableUrl(address)) throw new Error('Only web and mail addresses can be opened');
  if (isDesktopApp()) await ipcBridge.shell.openExternal.invoke(address);
  else window.open(address, '_blank', 'noopener,noreferrer');
}
