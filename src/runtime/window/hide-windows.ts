/*
 * Hides a process's main window with `ShowWindow`, run from PowerShell, and keeps the printed
 * handle so that the returned function can show the same window later.
 */
import { powerShell, run } from '../system/programs.ts';
import type { HideNatively } from './hide-natively.ts';

const DECLARE_SHOW_WINDOW = `Add-Type -Namespace Native -Name Window -MemberDefinition '
  [DllImport("user32.dll")] public static extern bool ShowWindow(IntPtr window, int command);'`;

const HIDE = `${DECLARE_SHOW_WINDOW}
$browser = Get-Process -Id $request.processId
if ($browser.MainWindowTitle -eq $request.title) {
  $browser.MainWindowHandle.ToInt64()
  [void][Native.Window]::ShowWindow($browser.MainWindowHandle, 0)
}`;

const SHOW = `${DECLARE_SHOW_WINDOW}
[void][Native.Window]::ShowWindow([IntPtr][long]$request.handle, 5)`;

export const hideOnWindows: HideNatively = async (processId, title) => {
  const handle = Number(await run(powerShell(HIDE, { processId, title })));
  // A title that doesn't match prints nothing, which `Number` turns into 0; text that is no number
  // gives NaN and counts as failure too.
  if (!handle) return undefined;
  return async () => {
    await run(powerShell(SHOW, { handle }));
  };
};
