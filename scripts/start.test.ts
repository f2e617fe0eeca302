import assert from 'node:assert/strict';
import { execFileSync, spawn, spawnSync } from 'node:child_process';
import { once } from 'node:events';
import {
  appendFileSync,
  cpSync,
  existsSync,
  mkdirSync,
  readFileSync,
  renameSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { delimiter, join } from 'node:path';
import { text } from 'node:stream/consumers';
import { test } from 'node:test';
import { startServer } from '../test/support/site.ts';
import { createTemporaryFolder, writeFiles } from '../test/support/temporary-folder.ts';
import { ROOT } from './setup/run.ts';

/** Newer than any Node.js. Asked to run the host, it shows the environment that it was given. */
const OWN_NODE = `#!/bin/sh
case "$1" in
  --version) echo v500.0.0 ;;
  /*) env -0 ;;
  *) exec '${process.execPath}' "$@" ;;
esac`;
const PACKAGES = {
  node: {
    version: '500.0.0',
    bin: 'bin/node',
    scripts: { preinstall: 'mkdir -p bin; install program bin/node' },
    peerDependencies: { peer: '1.0.0' },
  },
  tool: { version: '1.0.0', os: [process.platform], cpu: [process.arch], engines: { node: '>=500' } },
  peer: { version: '1.0.0' },
};
const WISHES = [
  'ignore-scripts=true',
  'strict-allow-scripts=true',
  'legacy-peer-deps=true',
  'package-lock=false',
  'min-release-age=9999',
  'install-strategy=linked',
];

/** The real scripts and the real npm, with packages that need no registry. The second runs only on the first. */
function createCheckout() {
  const folder = createTemporaryFolder();
  const [home, checkout] = [join(folder.path, 'home'), join(folder.path, 'checkout')];
  mkdirSync(home);
  const npmrc = join(home, '.npmrc');
  writeFileSync(npmrc, 'offline=true\nupdate-notifier=false\n');
  for (const [name, manifest] of Object.entries(PACKAGES)) {
    const source = join(folder.path, name, 'package');
    mkdirSync(source, { recursive: true });
    writeFileSync(join(source, 'program'), OWN_NODE);
    writeFileSync(join(source, 'package.json'), JSON.stringify({ name, ...manifest }));
    execFileSync('tar', ['-czf', `${name}.tgz`, '-C', name, 'package'], { cwd: folder.path });
  }
  for (const file of [
    '.npmrc',
    ...['start', 'run', 'install', 'setup/as-own-node'].map((name) => `scripts/${name}.cjs`),
  ]) {
    cpSync(join(ROOT, file), join(checkout, file));
  }
  const { scripts } = JSON.parse(readFileSync(join(ROOT, 'package.json'), 'utf8'));
  const dependencies = { node: 'file:../node.tgz' };
  const manifest = {
    name: 'checkout',
    scripts,
    dependencies,
    optionalDependencies: { tool: 'file:../tool.tgz' },
    overrides: { peer: `file:${join(folder.path, 'peer.tgz')}` },
    allowScripts: { 'file:../node.tgz': true },
  };
  writeFileSync(join(checkout, 'package.json'), JSON.stringify(manifest));

  const path = (process.env.PATH ?? '').split(delimiter).filter((entry) => !entry.endsWith('node-gyp-bin'));
  const env = { HOME: home, PATH: path.join(delimiter), NPM_TOKEN: 'own' };
  const npm = (...args: string[]) => spawnSync('npm', args, { cwd: checkout, env, encoding: 'utf8' });
  assert.equal(npm('install', '--package-lock-only').status, 0);
  appendFileSync(npmrc, WISHES.join('\n'));
  rmSync(join(home, '.npm'), { recursive: true });
  return { ...folder, checkout, env, npm };
}

test('a start brings what our Node.js can run, whichever runs npm and whatever it is told, and hands on the environment that the person has', {
  skip: process.platform === 'win32',
}, () => {
  using folder = createCheckout();
  const { path, checkout, env, npm } = folder;
  const lockPath = join(checkout, 'package-lock.json');
  // Each npm knows other fields, and drops the rest when it saves.
  const lockFile = readFileSync(lockPath, 'utf8').replace('"engines"', '"unknown": [], "engines"');
  writeFileSync(lockPath, lockFile);

  renameSync(join(path, 'tool.tgz'), join(path, 'away.tgz'));
  const incomplete = npm('test');
  assert.match(incomplete.stderr, /could not be fetched: node_modules\/tool/);
  assert.equal(incomplete.status, 1);
  renameSync(join(path, 'away.tgz'), join(path, 'tool.tgz'));

  for (const state of [lockFile, `${lockFile}\n`]) {
    writeFileSync(lockPath, state);
    const { stdout } = npm('start');
    for (const name of ['tool', 'peer']) assert.ok(existsSync(join(checkout, 'node_modules', name)));
    assert.equal(readFileSync(lockPath, 'utf8'), state);
    const variables = [...stdout.matchAll(/(?:^|\0)([A-Za-z]\w*)=([^\0]*)/gm)].map(([, name, value]) => [name, value]);
    const { PWD, SHLVL, OLDPWD, ...given } = Object.fromEntries(variables);
    assert.deepEqual(given, env);
  }
});

test("a person's way to the registry holds, also in the form that only old versions of npm take", {
  skip: process.platform === 'win32',
}, () => {
  using folder = createTemporaryFolder();
  const way =
    'registry = https://npm.test/\n_authToken=own\n//npm.test/:_authToken=own\n@own:registry=https://own.test/\n';
  writeFiles(folder.path, {
    'package-lock.json': JSON.stringify({ packages: { 'node_modules/node': { version: '500.0.0' } } }),
    '.npmrc': `${way}omit=dev\n`,
  });
  writeFileSync(join(folder.path, 'npm'), '#!/bin/sh\ncat "$npm_config_userconfig"\nexit 1', { mode: 0o755 });
  cpSync(join(ROOT, 'scripts/install.cjs'), join(folder.path, 'scripts/install.cjs'));
  const env = { HOME: folder.path, PATH: [folder.path, process.env.PATH].join(delimiter) };
  const { stdout } = spawnSync(process.execPath, ['scripts/install.cjs'], { cwd: folder.path, encoding: 'utf8', env });
  assert.equal(stdout.trim(), `Installing the packages…\n${way}`.trim());
});

test('an installation that is broken off on Windows leaves the Node.js there that npm starts everything with', () => {
  using folder = createTemporaryFolder();
  const ownNode = 'node_modules/node/bin/node.exe';
  const lockFile = JSON.stringify({ packages: { 'node_modules/node': { version: '500.0.0' } } });
  writeFiles(folder.path, {
    'package-lock.json': lockFile,
    'node_modules/.installed-lock': 'of a former version',
    [ownNode]: '',
    'as-windows.cjs':
      "Object.defineProperty(process, 'platform', { value: 'win32' }); process.env.comspec = './shell';",
  });
  // There is no shell of Windows here, and so no npm. Ctrl+C ends both it and us.
  writeFileSync(join(folder.path, 'shell'), '#!/bin/sh\nkill -INT $PPID\nexit 1', { mode: 0o755 });
  cpSync(join(ROOT, 'scripts/install.cjs'), join(folder.path, 'scripts/install.cjs'));
  const { status, stderr } = spawnSync(process.execPath, ['--require', './as-windows.cjs', 'scripts/install.cjs'], {
    cwd: folder.path,
    encoding: 'utf8',
    env: { ...process.env, TEMP: folder.path },
  });
  assert.match(stderr, /could not be installed/);
  assert.deepEqual([status, existsSync(join(folder.path, ownNode))], [1, true]);
});

test('only an installation that the disk has no room for is refused', { skip: process.platform === 'win32' }, () => {
  for (const { name, files, gigabytes, blocks = 1, isRefused } of [
    { name: 'the first one', files: [], gigabytes: [1, 1], isRefused: true },
    { name: 'the first one, on a drive that tells no size', files: [], gigabytes: [0, 0], blocks: 0 },
    { name: 'one that begins anew, in place of what was cut short', files: ['cut-short'], gigabytes: [1, 2.1] },
    { name: 'an update', files: ['.installed-lock'], gigabytes: [1, 1] },
    { name: 'an update of a full disk', files: ['.installed-lock'], gigabytes: [0.4, 0.4], isRefused: true },
  ]) {
    using folder = createTemporaryFolder();
    const [withPackages, withoutThem] = gigabytes.map((size) => size * 1e9);
    writeFiles(folder.path, {
      'package-lock.json': JSON.stringify({ packages: { 'node_modules/node': { version: '500.0.0' } } }),
      'disk.cjs': `const fs = require('node:fs'); fs.statfsSync = () =>
        ({ blocks: ${blocks}, bsize: 1, bavail: fs.existsSync('node_modules') ? ${withPackages} : ${withoutThem} });`,
      ...Object.fromEntries(files.map((file) => [`node_modules/${file}`, ''])),
    });
    writeFileSync(join(folder.path, 'npm'), '#!/bin/sh\nexit 1', { mode: 0o755 });
    cpSync(join(ROOT, 'scripts/install.cjs'), join(folder.path, 'scripts/install.cjs'));
    const { stderr } = spawnSync(process.execPath, ['--require', './disk.cjs', 'scripts/install.cjs'], {
      cwd: folder.path,
      encoding: 'utf8',
      env: { HOME: folder.path, PATH: [folder.path, process.env.PATH].join(delimiter) },
    });
    assert.match(stderr, isRefused ? /too full/ : /could not be installed/, name);
  }
});

test('a folder of packages that cannot be removed, as where it is mounted, is installed into', {
  skip: process.platform === 'win32',
}, () => {
  using folder = createCheckout();
  const busy = join(folder.path, 'busy.cjs');
  writeFileSync(
    busy,
    `const fs = require('node:fs'); const { rmSync } = fs;
     fs.rmSync = (path, options) => { if (path.endsWith('node_modules')) throw new Error('EBUSY'); rmSync(path, options); };`,
  );
  Object.assign(folder.env, { NODE_OPTIONS: `--require ${busy}` });
  assert.equal(folder.npm('start').status, 0);
});

test('a proxy that refuses the password is asked once, and named', async () => {
  using folder = createTemporaryFolder();
  using proxy = await startServer();
  let questions = 0;
  proxy.server.on('connect', (_, socket) => {
    questions += 1;
    socket.end('HTTP/1.1 407 Proxy Authentication Required\r\nConnection: close\r\n\r\n');
  });
  // npm asks for fifteen at once. What has to wait is asked for again and again.
  const names = ['node', ...Array.from({ length: 20 }, (_, index) => `package-${index}`)];
  const dependencies = Object.fromEntries(names.map((name) => [name, '1.0.0']));
  const packages = Object.fromEntries(names.map((name) => [`node_modules/${name}`, { version: '1.0.0' }]));
  writeFiles(folder.path, {
    'package.json': JSON.stringify({ dependencies }),
    'package-lock.json': JSON.stringify({ lockfileVersion: 3, packages: { '': { dependencies }, ...packages } }),
    '.npmrc': `registry=https://npm.test/\nhttps-proxy=http://me:wrong@127.0.0.1:${proxy.port}\n`,
  });
  for (const file of ['install.cjs', 'setup/as-own-node.cjs'])
    cpSync(join(ROOT, 'scripts', file), join(folder.path, 'scripts', file));
  const env = { HOME: folder.path, PATH: process.env.PATH };
  const installing = spawn(process.execPath, ['scripts/install.cjs'], { cwd: folder.path, env });
  const [words] = await Promise.all([text(installing.stderr), once(installing, 'exit')]);
  assert.match(words, /407 Proxy Authentication Required.*could not be installed/s);
  assert.equal(questions, 1);
});
