// Comes first in `npm start`, `npm test` and their like, on whatever Node.js the machine has: hence plain JavaScript, in
// a syntax that also those can read which are too old. It brings the packages, and with them the Node.js that runs
// everything else.
const OLDEST_NODE = 18;
if (Number.parseInt(process.versions.node, 10) < OLDEST_NODE) {
  console.error(`Orvel Rure needs Node.js ${OLDEST_NODE} or newer, but this is ${process.versions.node}.`);
  process.exit(1);
}

const { spawnSync } = require('node:child_process');
const { createHash } = require('node:crypto');
const { existsSync, mkdirSync, readFileSync, renameSync, rmSync, writeFileSync } = require('node:fs');
const { delimiter, dirname, join } = require('node:path');

const root = join(__dirname, '..');
const stamp = join(root, 'node_modules/.installed-lock');
const ownNode = join(root, 'node_modules/node/bin', process.platform === 'win32' ? 'node.exe' : 'node');

// npm puts its folders in front, and the one of its compiler last. Behind it follows the PATH that the person has.
const folders = (process.env.PATH || '').split(delimiter);
const ownFolders = folders.slice(folders.findLastIndex((folder) => folder.endsWith('node-gyp-bin')) + 1);
process.env.PATH = ownFolders.join(delimiter);

const lockFile = readFileSync(join(root, 'package-lock.json'));
// This file counts too, so that what an earlier one has left out is made up for.
const wanted = createHash('sha256').update(lockFile).update(readFileSync(__filename)).digest('hex');
const hasInstalled = !existsSync(stamp) || readFileSync(stamp, 'utf8') !== wanted;
if (hasInstalled) {
  install(JSON.parse(String(lockFile)).packages);
  writeFileSync(stamp, wanted);
}
module.exports = { hasInstalled, ownNode };

function install(packages) {
  // Where an installation was cut short, npm takes packages for whole that lack files. So it begins anew.
  const verb = existsSync(stamp) ? 'install --no-save' : 'ci';
  rmSync(stamp, { force: true });
  console.log('Installing the packages…');
  const version = `v${packages['node_modules/node'].version}`;
  const nodeRuns = () => String(spawnSync(ownNode, ['--version']).stdout).trim() === version;

  if (process.platform === 'win32' && existsSync(ownNode) && (verb === 'ci' || !nodeRuns())) moveOwnNode();

  // npm leaves out, without a word, what can't run on the Node.js that runs npm. It has to choose for ours.
  const options = `${process.env.NODE_OPTIONS || ''} --require ./scripts/setup/as-own-node.cjs`;
  const env = { ...process.env, NODE_OPTIONS: options, ORVEL_NODE_VERSION: version };
  runNpm(`${verb} --include=dev --include=optional --ignore-scripts`, env);
  // The only script that we need, and so the only one that runs, also for a person who has switched them off.
  if (!nodeRuns()) runNpm('rebuild node --ignore-scripts=false', process.env);
  if (!nodeRuns()) fail(`The Node.js that came with the packages does not run on this system: ${ownNode}`);

  // npm goes on without a program that it could not fetch.
  const missing = Object.keys(packages).filter((path) => isForHere(packages[path]) && !existsSync(join(root, path)));
  if (missing.length > 0) fail(`These packages could not be fetched: ${missing.join(', ')}. Please try again.`);
}

/** Windows lets nobody replace or delete a program that runs, as this one may. But it lets us move it. */
function moveOwnNode() {
  const folder = join(root, '.cache/former-node');
  try {
    rmSync(folder, { recursive: true, force: true });
  } catch {
    // One that was moved before still runs.
  }
  mkdirSync(folder, { recursive: true });
  const moved = join(folder, `${Date.now()}.exe`);
  renameSync(ownNode, moved);
  // npm's launcher leads there, so without it no later start would come as far as here. Ctrl+C and a closed terminal end
  // npm, and us only by way of `fail`, or nothing would be moved back.
  for (const signal of ['SIGINT', 'SIGHUP']) process.on(signal, () => {});
  process.once('exit', () => {
    if (existsSync(dirname(ownNode)) && !existsSync(ownNode)) renameSync(moved, ownNode);
  });
}

function runNpm(command, env) {
  const line = `npm ${command} --no-audit --no-fund --loglevel=error`;
  // As variables, since the script of `node` calls npm too. The lock file has chosen the versions, so a person's wish for
  // older ones would only stop the installation. With linked packages that script would call itself without end.
  const settings = { ...liftAgeLimit(), npm_config_install_strategy: 'hoisted', npm_config_fetch_retries: '1' };
  const { status } = spawnSync(line, { cwd: root, stdio: 'inherit', shell: true, env: { ...env, ...settings } });
  if (status !== 0)
    fail('The packages could not be installed. Check that the npm registry can be reached, and try again.');
}

/** Beside a person's `min-release-age`, npm 11.10 to 11.14 do nothing at all when they are told of `before`. */
function liftAgeLimit() {
  const settings = { npm_config_before: 'null' };
  const { status } = spawnSync('npm --version', { cwd: root, shell: true, env: { ...process.env, ...settings } });
  return status === 0 ? settings : { npm_config_min_release_age: '0' };
}

/** True of programs that are made for this system. */
function isForHere({ os = [], cpu = [], libc = [] }) {
  return os.includes(process.platform) && cpu.includes(process.arch) && !libc.includes('musl');
}

function fail(sentence) {
  console.error(sentence);
  process.exit(1);
}
