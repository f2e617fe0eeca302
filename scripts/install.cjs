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
const {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  renameSync,
  rmSync,
  statfsSync,
  writeFileSync,
} = require('node:fs');
const { homedir, tmpdir } = require('node:os');
const { delimiter, dirname, join } = require('node:path');

const root = join(__dirname, '..');
const stamp = join(root, 'node_modules/.installed-lock');
const ownNode = join(root, 'node_modules/node/bin', process.platform === 'win32' ? 'node.exe' : 'node');
/** Disk space for all packages and npm's copies of them, and for those that an update brings. */
const [ALL_GB, UPDATE_GB] = [2, 0.5];
/** The settings of npm that lead to the registry. A person's others could change what is installed, or stop it. */
const LEADS_TO_REGISTRY =
  /^(?:@.*:registry|\/\/.*|_auth(?:Token)?|_password|ca(?:\[\])?|cache|cafile|cert|https?-proxy|key|no-?proxy|offline|proxy|registry|strict-ssl|username)$/;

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
  console.log('Installing the packages…');
  const version = `v${packages['node_modules/node'].version}`;
  const nodeRuns = () => String(spawnSync(ownNode, ['--version']).stdout).trim() === version;
  // Ctrl+C and a closed terminal end npm, and us only by way of `fail`: the prompt must not return before npm has ended.
  for (const signal of ['SIGINT', 'SIGHUP']) process.on(signal, () => {});

  const isUpdate = existsSync(stamp);
  if (process.platform === 'win32' && existsSync(ownNode) && (!isUpdate || !nodeRuns())) moveOwnNode();
  // Where an installation was cut short, npm takes packages for whole that lack files. So it begins anew.
  try {
    if (!isUpdate) rmSync(join(root, 'node_modules'), { recursive: true, force: true });
  } catch {
    // A mounted folder stays, but is empty now. What belongs to somebody else npm can't remove either, and says so.
  }
  // npm takes it for a success when a disk is full, and leaves files cut short. Some network drives tell no size at all.
  const neededGb = isUpdate ? UPDATE_GB : ALL_GB;
  const { blocks, bavail, bsize } = statfsSync ? statfsSync(root) : {};
  if (blocks > 0 && bavail * bsize < neededGb * 1e9)
    fail(`The disk is too full for the packages: free ${neededGb} GB, and try again.`);

  // npm leaves out, without a word, what can't run on the Node.js that runs npm. It has to choose for ours.
  const asOwnNode = JSON.stringify(join(__dirname, 'setup/as-own-node.cjs'));
  const env = {
    ...createNpmEnvironment(),
    NODE_OPTIONS: `${process.env.NODE_OPTIONS || ''} --require ${asOwnNode}`,
    ORVEL_NODE_VERSION: version,
  };
  // Asked for many packages at once, a proxy that refuses the password is asked without end, which can lock the account.
  // So one question comes first. Without an answer, what npm has kept of former installations may do.
  const question = runNpm('view node version', env, ['inherit', 'ignore', 'pipe']);
  if (question.status !== 0) Object.assign(env, { npm_config_offline: 'true', npm_config_loglevel: 'silent' });
  const mustRun = (command) => {
    if (runNpm(command, env).status === 0) return;
    process.stderr.write(question.stderr);
    fail('The packages could not be installed. Check that the npm registry can be reached, and try again.');
  };
  rmSync(stamp, { force: true });
  mustRun(`${isUpdate ? 'install --no-save' : 'ci'} --include=dev --include=optional --ignore-scripts`);
  // The only script that we need, and so the only one that runs.
  if (!nodeRuns()) mustRun('rebuild node');
  if (!nodeRuns()) fail(`The Node.js that came with the packages does not run on this system: ${ownNode}`);

  // npm goes on without a program that it could not fetch.
  const missing = Object.keys(packages).filter((path) => isForHere(packages[path]) && !existsSync(join(root, path)));
  if (missing.length > 0) fail(`These packages could not be fetched: ${missing.join(', ')}. Please try again.`);
  // The stamp must not outlive a power cut that the packages don't. Windows has no such program.
  spawnSync('sync', ['-f', root]);
  // This process stays for as long as the application runs, and the token of the registry need not.
  rmSync(dirname(env.npm_config_userconfig), { recursive: true });
}

/** Windows lets nobody replace or delete a program that runs, as this one may. But it lets us move it. */
function moveOwnNode() {
  const folder = join(root, '.cache/former-node');
  try {
    rmSync(folder, { recursive: true, force: true });
  } catch {
    // A Node.js that was moved before still runs.
  }
  mkdirSync(folder, { recursive: true });
  const moved = join(folder, `${Date.now()}.exe`);
  renameSync(ownNode, moved);
  // npm's launcher leads there, so without it no later start would come as far as here.
  process.once('exit', () => {
    if (existsSync(dirname(ownNode)) && !existsSync(ownNode)) renameSync(moved, ownNode);
  });
}

function runNpm(command, env, stdio = 'inherit') {
  const result = spawnSync(`npm ${command} --no-audit --no-fund`, { cwd: root, stdio, shell: true, env });
  // Above the numbers of signals are those of npm's own failures.
  if (result.status === null || (result.status > 128 && result.status < 160))
    fail('The installation was broken off. The next start begins it anew.');
  return result;
}

/**
 * Keeps out the settings of the person, which npm reads from two files and has also turned into variables. These settings
 * are variables too, since the script of `node` calls npm once more.
 */
function createNpmEnvironment() {
  const folder = mkdtempSync(join(tmpdir(), 'orvel-npm-'));
  process.once('exit', () => rmSync(folder, { recursive: true, force: true }));
  const files = [process.env.npm_config_globalconfig, process.env.npm_config_userconfig || join(homedir(), '.npmrc')];
  const lines = files.flatMap((file) => (file && existsSync(file) ? readFileSync(file, 'utf8').split('\n') : []));
  const [userconfig, globalconfig] = [join(folder, 'user'), join(folder, 'global')];
  const wanted = lines.filter((line) => LEADS_TO_REGISTRY.test(line.split('=')[0].trim()));
  writeFileSync(userconfig, wanted.join('\n'), { mode: 0o600 });
  const variables = Object.entries(process.env).filter(([name]) => {
    const [, setting] = /^npm_config_(.*)/i.exec(name) || [];
    return setting === undefined || LEADS_TO_REGISTRY.test(setting.toLowerCase().replace(/(?!^)_/g, '-'));
  });
  return {
    // Some companies put their certificate only into the system's store.
    NODE_USE_SYSTEM_CA: '1',
    ...Object.fromEntries(variables),
    npm_config_userconfig: userconfig,
    npm_config_globalconfig: globalconfig,
    npm_config_fetch_retries: '1',
    npm_config_loglevel: 'error',
    npm_config_update_notifier: 'false',
  };
}

/** True of programs that are made for this system. */
function isForHere({ os = [], cpu = [], libc = [] }) {
  return os.includes(process.platform) && cpu.includes(process.arch) && !libc.includes('musl');
}

function fail(sentence) {
  console.error(sentence);
  process.exit(1);
}
