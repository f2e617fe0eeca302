import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { type Command, macScript, powerShell } from '../system/programs.ts';

const MAC_MESSAGE = 'app.activate(); app.displayAlert(request.title, { message: request.text, as: "critical" });';
const WINDOWS_MESSAGE = `Add-Type -AssemblyName System.Windows.Forms
[void][Windows.Forms.MessageBox]::Show($request.text, $request.title, 'OK', 'Error')`;

/**
 * For an application that ends without having shown a window: the message outlives it. False when this desktop has no
 * program to show one.
 */
export async function showLastMessage(title: string, text: string): Promise<boolean> {
  for (const [file, ...args] of listCommands(title, text)) {
    try {
      const child = spawn(file, args, { detached: true, stdio: 'ignore', windowsHide: true });
      await once(child, 'spawn');
      child.unref();
      return true;
    } catch {
      // The program is not installed: the next one may be.
    }
  }
  return false;
}

function listCommands(title: string, text: string): Command[] {
  if (process.platform === 'darwin') return [macScript(MAC_MESSAGE, { title, text })];
  if (process.platform === 'win32') return [powerShell(WINDOWS_MESSAGE, { title, text })];
  return [
    ['zenity', '--error', '--no-markup', '--width=420', `--title=${title}`, `--text=${text}`],
    ['kdialog', '--title', title, '--error', text],
    ['xmessage', '-center', '-title', title, text],
  ];
}
