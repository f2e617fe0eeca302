import type { DialogOptions, DialogResult, OpenDialogOptions } from '../types.ts';
import { type DialogRequest, toRequest } from './request.ts';

export function showOpenDialog(options: OpenDialogOptions): Promise<DialogResult> {
  return show(toRequest(options.kind, options, options.allowsMultiple));
}

export function showSaveDialog(options: DialogOptions): Promise<DialogResult> {
  return show(toRequest('save', options));
}

async function show(request: DialogRequest): Promise<DialogResult> {
  if (process.platform === 'darwin') return (await import('./mac.ts')).showMacDialog(request);
  if (process.platform === 'win32') return (await import('./windows.ts')).showWindowsDialog(request);
  const result = await (await import('./portal.ts')).showPortalDialog(request);
  return result.kind === 'unavailable' ? (await import('./linux-programs.ts')).showProgramDialog(request) : result;
}
