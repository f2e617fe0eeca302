import { hash } from 'node:crypto';
import { mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { expectedLayout, expectedManifest } from '../../src/main/backend/process/codex-bundle.ts';

const { platform, arch } = process;
const ENTRYPOINT = platform === 'win32' ? 'bin/codex-acp.exe' : 'bin/codex-acp';
const PATCH_FILE = 'codex-resources/source.patch';
const PROTOCOL_FILE = 'codex-resources/protocol.json';

/**
 * Writes the bundle below "resources" of `appPath`, and beside that the descriptor which accepts it and nothing else.
 * The executable is taken as its makers built it, so there is no patch and nothing to say of its compiler.
 */
export function writeCodexBundle(appPath: string, { executable, version }: { executable: string; version: string }) {
  const folder = join(appPath, 'resources/bundled-codex', `${platform}-${arch}`);
  const files: Record<string, string> = {};
  rmSync(folder, { recursive: true, force: true });

  function add(path: string, content: string | Buffer, mode = 0o644) {
    mkdirSync(dirname(join(folder, path)), { recursive: true });
    writeFileSync(join(folder, path), content, { mode });
    files[path] = hash('sha256', content);
    return { resourcePath: path, sha256: files[path] };
  }

  add(ENTRYPOINT, readFileSync(executable), 0o755);
  const source = {
    platform,
    arch,
    version,
    tag: `v${version}`,
    target: `${platform}-${arch}`,
    variant: 'codex-acp',
    buildConfiguration: 'npm',
    runtimePolicyVersion: 1,
    sourcePatch: add(PATCH_FILE, ''),
    protocolExports: add(PROTOCOL_FILE, toText({ protocol: 'acp', version: 1 })),
    entrypoint: ENTRYPOINT,
    requiredFiles: [ENTRYPOINT, 'codex-package.json'],
  };
  add('codex-package.json', toText(expectedLayout(source)));
  writeFileSync(join(folder, 'manifest.json'), toText({ ...expectedManifest(source), files }));
  writeFileSync(join(appPath, 'codex-source.json'), toText(source));
  return folder;
}

function toText(value: unknown): string {
  return `${JSON.stringify(value, null, 2)}\n`;
}
