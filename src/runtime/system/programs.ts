import { execFile, spawn } from 'node:child_process';
import { promisify } from 'node:util';

/** The executable, then its arguments. No shell ever reads them. */
export type Command = readonly [string, ...string[]];

/** The program's output without its last line break. Rejects with the exit code as `code`. */
export async function run([file, ...args]: Command): Promise<string> {
  const { stdout } = await promisify(execFile)(file, args, { windowsHide: true });
  return stdout.replace(/\r?\n$/, '');
}

/** Starts a helper that must end when its input does, so that it goes with this process however that ends. */
export function startHelper([file, ...args]: Command) {
  const child = spawn(file, args, { stdio: ['pipe', 'pipe', 'ignore'], windowsHide: true });
  child.on('error', (error) => console.warn(`[runtime] Could not run ${file}:`, error.message));
  // A helper that has ended is noticed by its "close" event.
  child.stdin.on('error', () => {});
  return child;
}

/** The script finds the values in `$request`. They travel as data, so no text in them can become code. */
export function powerShell(script: string, values: object = {}): Command {
  const encodedValues = Buffer.from(JSON.stringify(values)).toString('base64');
  const whole = `$ErrorActionPreference = 'Stop'
$ProgressPreference = 'SilentlyContinue'
[Console]::OutputEncoding = New-Object Text.UTF8Encoding $false
$request = [Text.Encoding]::UTF8.GetString([Convert]::FromBase64String('${encodedValues}')) | ConvertFrom-Json
${script}`;
  const encoded = Buffer.from(whole, 'utf16le').toString('base64');
  return ['powershell.exe', '-NoProfile', '-NonInteractive', '-Sta', '-EncodedCommand', encoded];
}

/** JavaScript for Automation. The script is a function body with `request` and `app`; what it returns is printed. */
export function macScript(script: string, values: object = {}): Command {
  const whole = `function run([json]) {
  const request = JSON.parse(json);
  const app = Application.currentApplication();
  app.includeStandardAdditions = true;
  ${script}
}`;
  return ['osascript', '-l', 'JavaScript', '-e', whole, JSON.stringify(values)];
}
