import { NO_NATIVE_DIALOG } from '../../../common/api/desktop.ts';
import { ipcBridge } from '../../../common/api/ipc-bridge.ts';
import { showOpenDialog } from '../../../runtime/index.ts';

export function provideOpenDialog(): void {
  ipcBridge.dialog.showOpen.provider(async ({ defaultPath, filters, properties = [] }) => {
    const result = await showOpenDialog({
      // No system's dialog picks files and folders at once everywhere; asked for both, it picks files.
      kind: properties.includes('openDirectory') && !properties.includes('openFile') ? 'folder' : 'file',
      allowsMultiple: properties.includes('multiSelections'),
      defaultPath,
      filters,
    });
    if (result.kind === 'unavailable') return NO_NATIVE_DIALOG;
    return result.kind === 'chosen' ? result.paths : [];
  });
}
