/*
 * Makes the system open links of one scheme with the launcher's command: through a desktop entry
 * on Linux, registry values of the user on Windows, and a small AppleScript application on macOS.
 * Linux and macOS go through `writeAfter`, which skips the work when a file with the same content
 * is there; Windows writes its values at each call. The command is quoted for whichever system
 * reads it back, with the link placed after it.
 */
import { existsSync } from 'node:fs';
import { mkdir, readFile, rm, writeFile } from 'node:fs/promises';
import { homedir } from 'node:os';
import { dirname, join } from 'node:path';
import type { Launcher } from '../types.ts';
import { getStandardFolder } from './folders.ts';
import { run } from './programs.ts';
import { toDesktopEntryLine, toShellLine, toWindowsLine } from './quoting.ts';

const LAUNCH_SERVICES =
  '/System/Library/Frameworks/CoreServices.framework/Frameworks/LaunchServices.framework/Support/lsregister';

/** A link then starts the command with the link as its last argument (on macOS too), so it arrives as a second instance. */
export function registerUrlScheme(scheme: string, launcher: Launcher): Promise<void> {
  if (process.platform === 'darwin') return registerOnMac(scheme, launcher);
  if (process.platform === 'win32') return registerOnWindows(scheme, launcher);
  return registerOnLinux(scheme, launcher);
}

async function registerOnLinux(scheme: string, { appId, appName, iconPath, command }: Launcher): Promise<void> {
  const name = `${appId}.desktop`;
  // `||` makes an empty XDG_DATA_HOME count as unset.
  const file = join(process.env.XDG_DATA_HOME || join(homedir(), '.local/share'), 'applications', name);
  const entry = `[Desktop Entry]
Type=Application
Name=${appName}
Exec=${toDesktopEntryLine(command)} %u
Icon=${iconPath}
NoDisplay=true
MimeType=x-scheme-handler/${scheme};
`;
  await writeAfter(file, entry, async () => {
    await mkdir(getStandardFolder('appData'), { recursive: true });
    await run(['xdg-mime', 'default', name, `x-scheme-handler/${scheme}`]);
  });
}

async function registerOnWindows(scheme: string, { appName, command }: Launcher): Promise<void> {
  const key = `HKCU\\Software\\Classes\\${scheme}`;
  await run(['reg', 'add', key, '/ve', '/d', `URL:${appName}`, '/f']);
  // That a value of this name exists is what marks the key as a URL scheme for Windows.
  await run(['reg', 'add', key, '/v', 'URL Protocol', '/d', '', '/f']);
  await run(['reg', 'add', `${key}\\shell\\open\\command`, '/ve', '/d', `${toWindowsLine(command)} "%1"`, '/f']);
}

/** macOS hands links only to application bundles, so a tiny one passes them on. */
async function registerOnMac(scheme: string, { appId, appName, command }: Launcher): Promise<void> {
  const folder = join(getStandardFolder('appData'), `${appId}.links`);
  const bundle = join(folder, `${appName}.app`);
  // The first line is a mere AppleScript comment, but it puts the scheme into the content that
  // `writeAfter` compares, so another scheme gets a new bundle. The command is quoted twice, for
  // the shell and then as an AppleScript string. The closing "&" lets the handler return without
  // waiting for the application.
  const script = `-- ${scheme}
on open location theLink
  do shell script ${JSON.stringify(`${toShellLine(command)} `)} & quoted form of theLink & " >/dev/null 2>&1 &"
end open location`;

  await writeAfter(join(folder, 'handler.applescript'), script, async () => {
    await rm(bundle, { recursive: true, force: true });
    await run(['osacompile', '-o', bundle, '-e', script]);
    const properties = {
      CFBundleIdentifier: `${appId}.links`,
      CFBundleURLTypes: [{ CFBundleURLName: appName, CFBundleURLSchemes: [scheme] }],
      LSUIElement: true,
    };
    for (const [key, value] of Object.entries(properties)) {
      await run(['plutil', '-replace', key, '-json', JSON.stringify(value), join(bundle, 'Contents/Info.plist')]);
    }
    // "-" signs ad hoc, without a certificate. This has to follow the changes to Info.plist, which
    // would break an earlier signature.
    await run(['codesign', '--force', '--sign', '-', bundle]);
    await run([LAUNCH_SERVICES, '-f', bundle]);
  });
}

/** Registering runs at every start. A file that already has this content shows that the work was done, and done whole. */
async function writeAfter(file: string, content: string, work: () => Promise<void>): Promise<void> {
  if (existsSync(file) && (await readFile(file, 'utf8')) === content) return;
  await mkdir(dirname(file), { recursive: true });
  // When this throws, the file is not written, so the next start tries again.
  await work();
  await writeFile(file, content);
}
