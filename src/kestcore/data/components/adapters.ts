import { execFile } from 'node:child_process';
import { existsSync } from 'node:fs';
import { mkdir, rename, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { promisify } from 'node:util';
import { errorMessage, isRecord } from '../../../common/values.ts';
import { type AgentFailure, agentFailure } from '../../base/acp/service.ts';
import { findCommand } from '../agents/find-command.ts';
import manifest from './claude-adapter/package.json' with { type: 'json' };
// To renew them: npm install --package-lock-only --legacy-peer-deps @agentclientprotocol/claude-agent-acp@VERSION
import lock from './claude-adapter/package-lock.json' with { type: 'json' };

const CLAUDE_ADAPTER = '@agentclientprotocol/claude-agent-acp';
// The person's own `claude` takes the place of the one that would come as an optional package.
const INSTALL = 'ci --omit=optional --legacy-peer-deps --ignore-scripts --no-audit --no-fund --loglevel=error';
// Whoever waits for an answer wants to hear soon that there is no network.
const PATIENCE = '--fetch-retries=1 --fetch-retry-mintimeout=1000 --fetch-timeout=60000';

const MISSING = `The adapter could not be fetched. To install it yourself: npm install -g ${CLAUDE_ADAPTER}`;

export const getCodexAdapter = () => fileURLToPath(import.meta.resolve('@agentclientprotocol/codex-acp/dist/index.js'));

/**
 * Claude's adapter stands on a package that only its makers may hand out, so the user's own npm brings both, and checks
 * them against the lock file.
 */
export function createClaudeAdapter(folder: string, announce: (phase: string, failure?: AgentFailure) => void) {
  const home = join(folder, manifest.dependencies[CLAUDE_ADAPTER]);
  const entry = join(home, 'node_modules', CLAUDE_ADAPTER, 'dist/index.js');
  let fetching: Promise<void> | undefined;

  async function fetch(): Promise<void> {
    announce('downloading');
    try {
      await install();
      announce('ready');
    } catch (error) {
      const words = isRecord(error) && typeof error.stderr === 'string' ? error.stderr : '';
      const [reason = ''] = words.split(/\nnpm error +at /);
      const detail = reason.trim() || errorMessage(error);
      const failure = agentFailure('KESTUI_ADAPTER_MISSING', MISSING, { detail });
      announce('failed', failure);
      throw failure;
    }
  }

  async function install(): Promise<void> {
    const npm = findCommand('npm');
    if (!npm) throw new Error('npm was not found');
    // An older version, or what was left when the application ended in the middle of this.
    await rm(folder, { recursive: true, force: true });
    const draft = join(folder, 'draft');
    await mkdir(draft, { recursive: true });
    await writeFile(join(draft, 'package.json'), JSON.stringify(manifest));
    await writeFile(join(draft, 'package-lock.json'), JSON.stringify(lock));
    const shell = process.platform === 'win32';
    const run = (args: string, settings: Record<string, string>) => {
      const options = { cwd: draft, shell, env: { ...process.env, ...settings } };
      return promisify(execFile)(shell ? `"${npm}"` : npm, args.split(' '), options);
    };
    // The lock file has chosen the versions: a person's wish for older ones would only stop the installation. Beside their
    // `min-release-age`, npm 11.10 to 11.14 do nothing at all when they are told of `before`.
    const withoutLimit = { npm_config_before: 'null' };
    const settings = await run('--version', withoutLimit).then(
      () => withoutLimit,
      () => ({ npm_config_min_release_age: '0' }),
    );
    await run(`${INSTALL} ${PATIENCE}`, settings);
    await rename(draft, home);
  }

  /** Gives its entry. Whoever comes while it is being fetched waits for the same. */
  return async function provide(): Promise<string> {
    if (!existsSync(entry)) {
      fetching ??= fetch().finally(() => {
        fetching = undefined;
      });
      await fetching;
    }
    return entry;
  };
}
