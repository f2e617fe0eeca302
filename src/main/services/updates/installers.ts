import { execFile, spawn } from 'node:child_process';
import { once } from 'node:events';
import { accessSync, constants, existsSync, globSync, mkdirSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { delimiter, dirname, join } from 'node:path';
import { promisify } from 'node:util';
import { getLauncher, installation } from '../../base/platform/installation.ts';

/** How this installation is replaced by a downloaded one. */
export interface Installer {
  /** The type of file that it takes. */
  extension: string;
  /** macOS: unpacks the download, which must have ended before the hand-over. */
  prepare?(file: string): Promise<void>;
  /** Starts what installs the file once this process has gone, and then starts the application again. */
  handOver(file: string): Promise<void>;
}

const PACKAGE_MANAGERS: Record<string, string[]> = {
  deb: ['dpkg', '-i'],
  rpm: ['rpm', '-U'],
  pacman: ['pacman', '-U', '--noconfirm'],
};

/** The script's input ends with our process. A refused password or a failed installer brings the old version back. */
const INSTALL_AFTER_EXIT = 'log=$1 start=$2; shift 2; cat >/dev/null; "$@" >"$log" 2>&1; exec "$start"';
/** Takes the new bundle and the old one. The old one goes only when the new one stands in its place. */
const SWAP_BUNDLE = `rm -rf "$2.new" "$2.old" && ditto "$1" "$2.new" && mv "$2" "$2.old" &&
  if mv "$2.new" "$2"; then rm -rf "$2.old"; else mv "$2.old" "$2"; fi`;
const SWAP_FILE = 'install -m 755 "$1" "$2.new" && mv -f "$2.new" "$2"';

/** What the installer prints goes to `logPath`. The new version starts with the variables in `env`. */
export function createInstaller(logPath: string, env: NodeJS.ProcessEnv, platform = process.platform): Installer {
  async function installAfterExit(command: string[], start: string): Promise<void> {
    if (!installation.isPackaged) throw new Error('The install step requires a packaged build');
    mkdirSync(dirname(logPath), { recursive: true });
    await startDetached('/bin/sh', ['-c', INSTALL_AFTER_EXIT, 'sh', logPath, start, ...command], { cwd: '/', env });
  }

  if (platform === 'win32') return { extension: '.exe', handOver: (file) => runWindowsInstaller(file, env) };
  if (platform === 'darwin') {
    return {
      extension: '.zip',
      prepare: unpackBundle,
      async handOver(file) {
        const bundle = locateOwnBundle();
        const swap = ['/bin/sh', '-c', SWAP_BUNDLE, 'sh', locateUnpackedBundle(file), bundle];
        await installAfterExit(swap, join(bundle, 'Contents/MacOS', installation.name));
      },
    };
  }

  const kind = installation.isPackaged
    ? readFileSync(join(installation.resourcesPath, 'packaged'), 'utf8').trim()
    : 'deb';
  const manager = PACKAGE_MANAGERS[kind];
  if (manager) {
    return {
      extension: `.${kind}`,
      handOver: async (file) => installAfterExit([...getElevation(), ...manager, file], getLauncher().command[0] ?? ''),
    };
  }
  return {
    extension: '.AppImage',
    async handOver(file) {
      const image = process.env.APPIMAGE;
      if (!image) throw new Error('This installation is neither a package nor an AppImage');
      await installAfterExit(['/bin/sh', '-c', SWAP_FILE, 'sh', file, image], image);
    },
  };
}

/** No password is asked of somebody who may write where the versions lie. */
function getElevation(): string[] {
  try {
    accessSync(dirname(installation.appPath), constants.W_OK);
    return [];
  } catch (error) {
    const places = (process.env.PATH ?? '').split(delimiter).map((folder) => join(folder, 'pkexec'));
    const pkexec = places.find((file) => existsSync(file));
    if (pkexec) return [pkexec];
    throw new Error('Installing needs pkexec, which is not on the search path', { cause: error });
  }
}

async function runWindowsInstaller(file: string, env: NodeJS.ProcessEnv): Promise<void> {
  // Windows cannot replace a folder that is a process's working folder.
  const cwd = join(tmpdir(), 'orvel-rure-updater-cwd');
  try {
    mkdirSync(cwd, { recursive: true });
    process.chdir(cwd);
    console.info('[auto-update] Moved process cwd before Windows installer handoff', { cwd });
  } catch (error) {
    console.warn('[auto-update] Failed to move process cwd before Windows installer handoff', { error });
  }
  await startDetached(file, ['/S', '--updated', '--run-after'], { cwd: process.cwd(), env });
}

async function unpackBundle(file: string): Promise<void> {
  locateOwnBundle();
  rmSync(`${file}.unpacked`, { recursive: true, force: true });
  await promisify(execFile)('ditto', ['-x', '-k', file, `${file}.unpacked`]);
  await promisify(execFile)('codesign', ['--verify', '--deep', '--strict', locateUnpackedBundle(file)]);
}

function locateOwnBundle(): string {
  const [bundle] = /^.+\.app(?=\/Contents\/)/.exec(installation.appPath) ?? [];
  if (!bundle) throw new Error('Could not locate update bundle of the running application');
  return bundle;
}

function locateUnpackedBundle(file: string): string {
  const [name] = globSync('*.app', { cwd: `${file}.unpacked` });
  if (!name) throw new Error('Could not locate update bundle in the download');
  return join(`${file}.unpacked`, name);
}

async function startDetached(
  command: string,
  args: string[],
  place: { cwd: string; env: NodeJS.ProcessEnv },
): Promise<void> {
  const child = spawn(command, args, { ...place, detached: true, stdio: ['pipe', 'ignore', 'ignore'] });
  await once(child, 'spawn');
  child.unref();
}
