import { format } from 'node:util';
import { ipcBridge } from '../../../common/api/ipc-bridge.ts';
import type { AppWindow } from '../../../runtime/index.ts';
import { onLogLine } from '../../base/log/console.ts';

const LEADING_TAG = /^\[([^\]\n]+)\] /;

/** The page shows the host's log in its console. Nobody sees that without the developer tools, so it flows only then. */
export function streamLogToDevtools(window: AppWindow): void {
  const stop = onLogLine((level, values) => {
    if (!window.isDevtoolsOpen) return;
    const line = format(...values);
    const [tagged = '', tag = 'host'] = LEADING_TAG.exec(line) ?? [];
    ipcBridge.application.logStream.emit({ level, tag, message: line.slice(tagged.length) });
  });
  window.on('closed', stop);
}
