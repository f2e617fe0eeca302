import { stat } from 'node:fs/promises';
import { FILE_THREADS, HOST_SECRET_VARIABLE, LISTENING_LINE_PREFIX, READY_LINE } from '../common/backend-protocol.ts';
import { BOOTSTRAP_SECRET_VARIABLE, GATEWAY_KEY_VARIABLE } from '../common/managed-account.ts';
import { honourProxyVariables } from '../common/proxy.ts';
import { startBackend } from './app.ts';
import { noteDamage } from './base/database/open.ts';
import { databaseReplaced } from './base/database/replaced.ts';
import { eraseVariable } from './base/process/environment.ts';
import { setUpLogging } from './base/process/logging.ts';
import { readOptions } from './base/process/options.ts';
import { watchParent } from './base/process/parent-watch.ts';
import { formatBoundaryLine, StartupError } from './base/process/startup-error.ts';
import { sendSocketsThroughProxy } from './base/socket-proxy.ts';
import { customSkillsFolder } from './data/skills/service.ts';

// Without a host nobody would force us to end, so a stop that hangs is cut short here.
const STOP_LIMIT_MS = 4_500;

try {
  const options = readOptions(process.argv.slice(2), process.env);
  // Agents inherit our environment; with the secret one could approve its own requests.
  for (const name of [HOST_SECRET_VARIABLE, BOOTSTRAP_SECRET_VARIABLE, GATEWAY_KEY_VARIABLE]) eraseVariable(name);
  // For the skill with which an agent writes new ones.
  process.env.KESTUI_SKILLS_DIR = customSkillsFolder(options.folders.data);
  setUpLogging(options.logLevel);
  if (honourProxyVariables(process)) sendSocketsThroughProxy();

  const backend = await startBackend(options).catch((error: unknown) => {
    noteDamage(options.folders.data, error);
    throw error;
  });

  async function quit(reason: string, { exitCode = 0, isClosed = false } = {}): Promise<void> {
    console.info(`[process] Stopping: ${reason}`);
    setTimeout(() => process.exit(1), STOP_LIMIT_MS);
    await backend.stop(isClosed);
    process.exit(exitCode);
  }
  for (const signal of ['SIGTERM', 'SIGINT', 'SIGHUP']) process.on(signal, () => void quit(signal, { isClosed: true }));
  // Windows knows no signals between processes, so there the host asks in words.
  if (process.platform === 'win32') process.stdin.once('data', () => void quit('the host asks', { isClosed: true }));
  if (options.parentPid) watchParent(options.parentPid, () => void quit('the host is gone'));
  // The host starts the next one, with what is there now.
  void databaseReplaced(options.folders.data).then(() =>
    quit('another database has taken the place of ours', { exitCode: 1 }),
  );
  // One forgotten promise must not end every running conversation.
  process.on('unhandledRejection', (error) => console.error('[process] Unhandled rejection:', error));
  process.on('uncaughtException', (error) => {
    console.error('[process] Uncaught error:', error);
    void quit('an uncaught error', { exitCode: 1 });
  });

  process.stdout.write(`${LISTENING_LINE_PREFIX}${JSON.stringify({ port: backend.port })}\n${READY_LINE}\n`);
  // The first question for a file starts all threads at once, and waits for them: the host goes on meanwhile.
  void stat(options.folders.data);
  // Agents need no more than usual.
  if (process.env.UV_THREADPOOL_SIZE === FILE_THREADS) delete process.env.UV_THREADPOOL_SIZE;
  if (!options.hostSecret) console.warn(`[process] ${HOST_SECRET_VARIABLE} is not set, so every API call is refused`);
} catch (error) {
  if (!(error instanceof StartupError)) console.error(error);
  process.stderr.write(`${formatBoundaryLine(error)}\n`, () => process.exit(1));
}
