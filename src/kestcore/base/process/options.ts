import { basename, join, resolve } from 'node:path';
import { parseArgs } from 'node:util';
import { HOST_SECRET_VARIABLE } from '../../../common/backend-protocol.ts';
import {
  ACCOUNTS_FOLDER,
  BOOTSTRAP_SECRET_VARIABLE,
  GATEWAY_KEY_VARIABLE,
  GATEWAY_URL_VARIABLE,
  type GatewayAccess,
} from '../../../common/managed-account.ts';
import { StartupError } from './startup-error.ts';

const DEFAULT_PORT = '13400';

export interface Folders {
  /** The database and everything else that only the backend touches. */
  data: string;
  /** Temporary workspaces and other files that the user may look at. */
  work: string;
  /** The work folder as the user chose it. An account's `work` lies below it. */
  workRoot: string;
  cache: string;
  log: string;
}

export interface BackendOptions {
  port: number;
  folders: Folders;
  parentPid: number | undefined;
  logLevel: string;
  appVersion: string;
  hostSecret: string | undefined;
  shouldRecoverDatabase: boolean;
  /** For developers: what agents are told goes into the log. */
  shouldDumpPrompts: boolean;
  /** In the account edition, where the data folder is one account's own. */
  account?: { bootstrapSecret: string | undefined; gateway: GatewayAccess | undefined };
  /** The application's own Codex, when the host has verified it. */
  codex?: { binary: string; dataRoot: string };
}

export function readOptions(args: string[], env: NodeJS.ProcessEnv): BackendOptions {
  try {
    const { values } = parseArgs({
      args,
      options: {
        port: { type: 'string', default: DEFAULT_PORT },
        'data-dir': { type: 'string' },
        'parent-pid': { type: 'string' },
        'log-level': { type: 'string', default: 'info' },
        'app-version': { type: 'string', default: '0.0.0' },
        'log-dir': { type: 'string' },
        'work-dir': { type: 'string' },
        'recover-corrupted-database': { type: 'boolean', default: false },
        'dump-prompts': { type: 'boolean', default: false },
        'identity-mode': { type: 'string' },
        // The host passes these too; they select nothing in this backend.
        'managed-resources-mode': { type: 'string' },
        local: { type: 'boolean' },
      },
    });
    if (!values['data-dir']) throw new Error('--data-dir is required');
    const data = resolve(values['data-dir']);
    const workRoot = resolve(values['work-dir'] || env.KESTUI_REZU_DIR || data);
    const account = values['identity-mode'] === undefined ? undefined : readAccount(values['identity-mode'], env);
    const { ORVEL_CODEX_BINARY: binary, ORVEL_CODEX_DATA_ROOT: dataRoot } = env;
    return {
      port: readWholeNumber('--port', values.port, 0, 65_535),
      folders: {
        data,
        work: account ? join(workRoot, ACCOUNTS_FOLDER, basename(data)) : workRoot,
        workRoot,
        cache: resolve(env.KESTUI_CACHE_DIR || join(data, 'cache')),
        log: resolve(values['log-dir'] || env.KESTUI_LOG_DIR || join(data, 'logs')),
      },
      parentPid:
        values['parent-pid'] === undefined ? undefined : readWholeNumber('--parent-pid', values['parent-pid'], 1),
      logLevel: values['log-level'],
      appVersion: values['app-version'],
      hostSecret: env[HOST_SECRET_VARIABLE] || undefined,
      shouldRecoverDatabase: values['recover-corrupted-database'],
      shouldDumpPrompts: values['dump-prompts'],
      account,
      codex: binary && dataRoot ? { binary, dataRoot } : undefined,
    };
  } catch (error) {
    throw new StartupError('CLI_INVALID_ARGUMENTS', 'cli.parse', error);
  }
}

function readAccount(mode: string, env: NodeJS.ProcessEnv): BackendOptions['account'] {
  if (mode !== 'orvel') throw new Error(`--identity-mode cannot be "${mode}"`);
  const { [GATEWAY_URL_VARIABLE]: baseURL, [GATEWAY_KEY_VARIABLE]: apiKey } = env;
  return {
    bootstrapSecret: env[BOOTSTRAP_SECRET_VARIABLE] || undefined,
    gateway: baseURL && apiKey ? { baseURL, apiKey } : undefined,
  };
}

function readWholeNumber(flag: string, text: string, least: number, most = Number.MAX_SAFE_INTEGER): number {
  const value = Number(text);
  if (!/^\d+$/.test(text) || value < least || value > most) throw new Error(`${flag} cannot be "${text}"`);
  return value;
}
