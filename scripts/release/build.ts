import { execFile } from 'node:child_process';
import * as fs from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { promisify } from 'node:util';
import { stringify } from 'yaml';
import { BUNDLED_BACKEND_DIR } from '../../src/main/backend/process/binary.ts';
import { installation } from '../../src/main/base/platform/installation.ts';
import { PRODUCT_FILE } from '../../src/main/base/platform/packaged-environment.ts';
import { URL_SCHEME } from '../../src/main/desktop/application/deep-links.ts';
import { digestFile } from '../../src/main/services/updates/download.ts';
import { normalizeUpdateFeedUrl } from '../../src/main/services/updates/feed.ts';
import { resolveCdnChannelFile } from '../../src/main/services/updates/manifest.ts';
import { toShellLine } from '../../src/runtime/system/quoting.ts';
import { ROOT } from '../setup/run.ts';
import { listContents } from './contents.ts';
import { describeEdition, type Edition } from './edition.ts';
import { describeMaintainerScripts } from './maintainer-scripts.ts';

const { appId, name: appName } = installation;
const DEBIAN_ARCH = process.arch === 'x64' ? 'amd64' : process.arch;
/** Not the name of the hidden entry that the application writes for its links, which would take this one's place. */
const DESKTOP_ENTRY = 'com.orvel.rezu.desktop';
/** A start from the menu has no variables, so the values that these have at the build become their defaults. */
const BUILT_IN_SETTINGS = [
  'ORVEL_REZU_UPDATE_FEED_URL',
  'ORVEL_REZU_SENTRY_DSN',
  'ORVEL_SKILLHUB_URL',
  'ORVEL_CLAWHUB_URL',
  'ORVEL_SKILL_STORAGE_DOMAIN',
];

const manifest: Record<string, unknown> = JSON.parse(fs.readFileSync(join(ROOT, 'package.json'), 'utf8'));

export interface ReleaseRequest {
  version: string;
  /** Where the package and its manifest are written. */
  folder: string;
  /** Markdown. */
  notes?: string;
  env?: NodeJS.ProcessEnv;
  /** Where the account edition's Codex bundle was made. */
  codexRoot?: string;
}

/**
 * Each version has a folder of its own, and one link names the current one. dpkg moves that link last, so an
 * installation that is cut short leaves a whole version, the old one or the new. The window must have been built.
 */
export async function buildRelease({ version, folder, notes, env = {}, codexRoot = ROOT }: ReleaseRequest) {
  if (env.ORVEL_REZU_UPDATE_FEED_URL && !normalizeUpdateFeedUrl(env.ORVEL_REZU_UPDATE_FEED_URL, env)) {
    throw new Error('ORVEL_REZU_UPDATE_FEED_URL must be an HTTPS address without credentials, query or fragment');
  }
  const edition = describeEdition(env, codexRoot);
  const url = `${appName.replaceAll(' ', '-')}-${version}-linux-${DEBIAN_ARCH}.deb`;
  const packagePath = join(folder, url);
  fs.mkdirSync(folder, { recursive: true });
  {
    using stage = fs.mkdtempDisposableSync(join(tmpdir(), 'orvel-release-'));
    layOut(stage.path, version, edition, env);
    await promisify(execFile)('dpkg-deb', ['--root-owner-group', '-Zzstd', '-z3', '--build', stage.path, packagePath]);
  }

  const files = [{ url, size: fs.statSync(packagePath).size, sha512: await digestFile(packagePath) }];
  const release = { version, files, releaseDate: new Date().toISOString(), releaseNotes: notes };
  const manifestPath = join(folder, resolveCdnChannelFile());
  // Readers of the older YAML would take an unquoted date for no text.
  fs.writeFileSync(manifestPath, stringify(release, { version: '1.1', lineWidth: 0 }));
  return { packagePath, manifestPath };
}

function layOut(root: string, version: string, edition: Edition, env: NodeJS.ProcessEnv): void {
  const home = join('opt', appId, version);
  const backend = join(home, 'resources', BUNDLED_BACKEND_DIR, `${process.platform}-${process.arch}`);
  const backendEntry = fs.readFileSync(join(ROOT, 'bin/kestcore'), 'utf8').replace('../dist/', '../../../dist/');
  const backendFacts = { version, generatedAt: new Date().toISOString(), sourceType: 'source', files: ['kestcore'] };
  const { name, productName, description, type } = manifest;
  let installedBytes = 0;

  function makeRoom(path: string): string {
    fs.mkdirSync(dirname(join(root, path)), { recursive: true });
    return join(root, path);
  }
  function copy(source: string, path: string): void {
    const { mode, size } = fs.statSync(source);
    fs.copyFileSync(source, makeRoom(path), fs.constants.COPYFILE_FICLONE);
    fs.chmodSync(join(root, path), mode & 0o100 ? 0o755 : 0o644);
    installedBytes += size;
  }
  const write = (path: string, text: string, mode = 0o644) => fs.writeFileSync(makeRoom(path), text, { mode });

  // Everybody must be able to read the installation, whoever built it.
  const ownMask = process.umask(0o022);
  fs.chmodSync(root, 0o755);
  for (const [path, source] of [...listContents(edition.canvasPath), ...edition.files]) copy(source, join(home, path));
  if (edition.product) write(join(home, 'resources', PRODUCT_FILE), JSON.stringify(edition.product));
  write(join(home, 'package.json'), JSON.stringify({ name, productName, version, description, type }));
  write(join(home, 'resources/packaged'), 'deb\n');
  write(join(backend, 'kestcore'), backendEntry, 0o755);
  write(join(backend, 'manifest.json'), JSON.stringify(backendFacts));
  fs.mkdirSync(join(root, backend, 'managed-resources'), { recursive: true });
  write(join(home, appId), describeLauncher(env), 0o755);
  fs.symlinkSync(join('../..', home, appId), makeRoom(join('usr/bin', appId)));
  write(join('usr/share/applications', DESKTOP_ENTRY), describeDesktopEntry());
  copy(installation.iconPath, `usr/share/icons/hicolor/256x256/apps/${appId}.png`);
  write('DEBIAN/control', describePackage(version, installedBytes));
  for (const [name, script] of Object.entries(describeMaintainerScripts(join('opt', appId), version))) {
    write(join('DEBIAN', name), script, 0o755);
  }
  process.umask(ownMask);
}

function describeLauncher(env: NodeJS.ProcessEnv): string {
  const defaults = BUILT_IN_SETTINGS.flatMap((name) => {
    const value = env[name];
    return value ? `[ -n "\${${name}+set}" ] || export ${name}=${toShellLine([value])}\n` : [];
  });
  return `#!/bin/sh
home=$(dirname "$(readlink -f "$0")")
${defaults.join('')}exec "$home/bin/node" "$home/src/main/main.ts" "$@"
`;
}

function describeDesktopEntry(): string {
  return `[Desktop Entry]
Type=Application
Name=${appName}
Comment=${manifest.description}
Exec=${appId} %u
Icon=${appId}
Terminal=false
Categories=Development;
StartupWMClass=${appId}
MimeType=x-scheme-handler/${URL_SCHEME};
`;
}

/** To Debian a prerelease is older than its release only when a tilde sets it off. */
function describePackage(version: string, installedBytes: number): string {
  return `Package: ${appId}
Version: ${version.replaceAll('-', '~')}
Architecture: ${DEBIAN_ARCH}
Maintainer: ${appName}
Section: utils
Priority: optional
Installed-Size: ${Math.ceil(installedBytes / 1024)}
Depends: libc6 (>= 2.28), libstdc++6, google-chrome-stable | chromium | microsoft-edge-stable | chromium-browser
Recommends: pkexec | policykit-1, zenity | kdialog, xdg-utils, git, bubblewrap, fonts-noto-color-emoji
Description: ${manifest.description}
`;
}
