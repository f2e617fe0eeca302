import { powerShell, run } from '../system/programs.ts';
import type { DialogResult } from '../types.ts';
import { type DialogRequest, toPatterns, toResult } from './request.ts';

// Without an owner that stays on top, the dialog opens behind the application's window.
const DIALOG = `Add-Type -AssemblyName System.Windows.Forms
$owner = New-Object Windows.Forms.Form -Property @{ TopMost = $true }
if ($request.kind -eq 'folder') {
  $dialog = New-Object Windows.Forms.FolderBrowserDialog
  $dialog.Description = $request.title
  $dialog.SelectedPath = $request.folder
  if ($dialog.ShowDialog($owner) -eq 'OK') { [Console]::WriteLine($dialog.SelectedPath) }
  exit
}
if ($request.kind -eq 'save') {
  $dialog = New-Object Windows.Forms.SaveFileDialog
} else {
  $dialog = New-Object Windows.Forms.OpenFileDialog
  $dialog.Multiselect = $request.allowsMultiple
}
$dialog.Title = $request.title
$dialog.InitialDirectory = $request.folder
$dialog.FileName = $request.fileName
$dialog.Filter = $request.filter
if ($dialog.ShowDialog($owner) -eq 'OK') { $dialog.FileNames | ForEach-Object { [Console]::WriteLine($_) } }`;

export async function showWindowsDialog(request: DialogRequest): Promise<DialogResult> {
  const filter = request.filters.map((each) => `${each.name.replaceAll('|', ' ')}|${toPatterns(each).join(';')}`);
  return toResult(await run(powerShell(DIALOG, { ...request, filter: filter.join('|') })));
}
