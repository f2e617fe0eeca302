import { execFile } from 'node:child_process';
import { readFile, stat } from 'node:fs/promises';
import { win32 } from 'node:path';
import { promisify } from 'node:util';

type Environment = NodeJS.ProcessEnv;

const REGISTRY_TIMEOUT_MS = 5_000;
const USER_KEY = String.raw`HKCU\Environment`;
const MACHINE_KEY = String.raw`HKLM\SYSTEM\CurrentControlSet\Control\Session Manager\Environment`;
const PROFILE_FILES = [
  'Documents/PowerShell/Microsoft.PowerShell_profile.ps1',
  'Documents/PowerShell/profile.ps1',
  'Documents/WindowsPowerShell/Microsoft.PowerShell_profile.ps1',
  'Documents/WindowsPowerShell/profile.ps1',
  '.bashrc',
  '.bash_profile',
  '.profile',
  '.zshrc',
];
const PATH_REFERENCE = /%PATH%|\$\{(?:env:)?PATH\}|\$(?:env:)?PATH\b/gi;
const CMD_VARIABLE = /%([^%;]+)%/g;
const SHELL_VARIABLE = /\$(?:\{(?:env:)?([^}]+)\}|(?:env:)?(\w+))/gi;

export interface HydrationInput {
  currentPath: string;
  /** What `reg query` printed. */
  userRegistryOutput: string;
  machineRegistryOutput: string;
  profileContents: readonly string[];
  fallbackPathEntries: readonly string[];
  env: Environment;
}

/** What the Windows shell hands down lacks the tools that were installed since, and those that shell profiles add. */
export async function hydrateWindowsProcessPath(env = process.env): Promise<string> {
  const [userRegistryOutput, machineRegistryOutput, profileContents, fallbackPathEntries] = await Promise.all([
    queryRegistryPath(USER_KEY, env),
    queryRegistryPath(MACHINE_KEY, env),
    Promise.all(getWindowsProfileFilePaths(env).map(readProfile)),
    getExistingWindowsFallbackPathEntries(env),
  ]);
  const sources = { userRegistryOutput, machineRegistryOutput, profileContents, fallbackPathEntries };
  const path = buildWindowsHydratedPath({ ...sources, currentPath: read(env, 'PATH') ?? '', env });
  if (path) env[keyOf(env, 'PATH')] = path;
  return read(env, 'PATH') ?? '';
}

export function buildWindowsHydratedPath(input: HydrationInput): string {
  const { env } = input;
  return withoutDuplicates([
    ...parseRegistryPath(input.machineRegistryOutput, env),
    ...parseRegistryPath(input.userRegistryOutput, env),
    ...input.profileContents.flatMap((text) => parseWindowsProfilePathEntries(text, env)),
    ...input.fallbackPathEntries,
    ...input.currentPath.split(';'),
  ]).join(';');
}

export function parseWindowsProfilePathEntries(text: string, env: Environment): string[] {
  // A line that was commented out adds nothing in the shell either.
  const lines = text.split(/\r?\n/).filter((line) => /\bPATH\b/i.test(line) && !/^\s*#/.test(line));
  const literals = lines.flatMap((line) => [...line.matchAll(/(["'])([^"'\r\n]+)\1/g)].map((match) => match[2] ?? ''));
  const parts = literals.flatMap((literal) =>
    splitProfilePathList(expandShell(literal.replace(PATH_REFERENCE, ''), env)),
  );
  return withoutDuplicates(parts.map((part) => toEntry(part, env)));
}

/** At semicolons, and at every colon that does not belong to a drive. */
export function splitProfilePathList(text: string): string[] {
  return text.split(/;|(?<!(?:^|[;:\s])[A-Za-z]):|:(?![\\/])/);
}

export function getWindowsProfileFilePaths(env: Environment): string[] {
  return PROFILE_FILES.flatMap((file) => below(getUserFolder(env), file) ?? []);
}

export async function getExistingWindowsFallbackPathEntries(
  env: Environment,
  isFolder = isDirectory,
): Promise<string[]> {
  const user = getUserFolder(env);
  const folders = [
    below(read(env, 'SCOOP') || below(user, 'scoop'), 'shims'),
    below(read(env, 'SCOOP_GLOBAL') || 'C:/ProgramData/scoop', 'shims'),
    below('C:/Scoop', 'shims'),
    below('D:/Scoop', 'shims'),
    below(read(env, 'APPDATA') || below(user, 'AppData/Roaming'), 'npm'),
    below(read(env, 'LOCALAPPDATA') || below(user, 'AppData/Local'), 'Microsoft/WindowsApps'),
    ...['.bun/bin', '.cargo/bin', '.local/bin'].map((folder) => below(user, folder)),
  ].filter((folder) => folder !== undefined);
  const exists = await Promise.all(folders.map((folder) => isFolder(folder)));
  return folders.filter((_, index) => exists[index]);
}

async function queryRegistryPath(key: string, env: Environment): Promise<string> {
  const system = win32.join(read(env, 'SystemRoot') || 'C:/Windows', 'System32');
  // In the console's own code page, a user name with accents would arrive garbled.
  const line = `chcp 65001 >nul & reg query "${key}" /v Path`;
  const options = { cwd: system, timeout: REGISTRY_TIMEOUT_MS, windowsHide: true, windowsVerbatimArguments: true };
  try {
    return (await promisify(execFile)(win32.join(system, 'cmd.exe'), ['/d', '/s', '/c', `"${line}"`], options)).stdout;
  } catch {
    // Many users have no PATH of their own, and some may not read the registry.
    return '';
  }
}

function parseRegistryPath(output: string, env: Environment): string[] {
  const value = /^\s*Path\s+REG_(?:EXPAND_)?SZ[ \t]+(.*)$/im.exec(output)?.[1] ?? '';
  return expandCmd(value, env).split(';');
}

async function readProfile(path: string): Promise<string> {
  // Nobody has all of them.
  const bytes = await readFile(path).catch(() => Buffer.alloc(0));
  // Windows PowerShell writes its files in UTF-16.
  return new TextDecoder(bytes[0] === 0xff && bytes[1] === 0xfe ? 'utf-16le' : 'utf-8').decode(bytes);
}

function expandCmd(text: string, env: Environment): string {
  return text.replace(CMD_VARIABLE, (reference, name: string) => read(env, name) ?? reference);
}

function expandShell(text: string, env: Environment): string {
  return expandCmd(text, env).replace(SHELL_VARIABLE, (reference, braced?: string, bare?: string) => {
    const name = braced ?? bare ?? '';
    return read(env, name) ?? (name.toUpperCase() === 'HOME' ? getUserFolder(env) : undefined) ?? reference;
  });
}

/** Empty for all but an absolute folder: a relative one would run programs out of whatever project an agent is in. */
function toEntry(part: string, env: Environment): string {
  const folder = part
    .trim()
    .replace(/^~(?=[\\/])/, (tilde) => getUserFolder(env) ?? tilde)
    .replace(/^\/([a-z])\//i, (_, drive: string) => `${drive.toUpperCase()}:/`);
  const isUsable = /^(?:[a-z]:[\\/]|\\\\)/i.test(folder) && !/[$%]/.test(folder);
  return isUsable ? win32.normalize(folder) : '';
}

function withoutDuplicates(entries: readonly string[]): string[] {
  const listed = entries.map((entry) => entry.trim()).filter(Boolean);
  const spellings = Map.groupBy(listed, (entry) => win32.normalize(entry).replace(/\\+$/, '').toLowerCase());
  return [...spellings.values()].flatMap((same) => same.slice(0, 1));
}

function getUserFolder(env: Environment): string | undefined {
  return read(env, 'USERPROFILE') || read(env, 'HOME') || undefined;
}

function below(folder: string | undefined, path: string): string | undefined {
  return folder && win32.join(folder, path);
}

/** Windows ignores the case of a variable's name; a copy of the environment does not. */
function keyOf(env: Environment, name: string): string {
  return Object.keys(env).find((key) => key.toUpperCase() === name.toUpperCase()) ?? name;
}

function read(env: Environment, name: string): string | undefined {
  return env[keyOf(env, name)];
}

function isDirectory(path: string): Promise<boolean> {
  return stat(path).then(
    (status) => status.isDirectory(),
    () => false,
  );
}
