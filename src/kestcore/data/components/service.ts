import { stat } from 'node:fs/promises';
import { join } from 'node:path';
import { DOWNLOAD_FAILED, type RuntimeStatus } from '../../../common/records/application.ts';
import type { McpServerRef, McpTransport } from '../../../common/records/mcp.ts';
import { errorMessage } from '../../../common/values.ts';
import type { AgentLaunch } from '../../base/acp/service.ts';
import type { Broadcast } from '../../base/realtime/events.ts';
import { findBehindLauncher, findCommand } from '../agents/find-command.ts';
import { createClaudeAdapter, getCodexAdapter } from './adapters.ts';
import { assertDigest, assertNodeRuns } from './checks.ts';

const RECHECK_MS = 3_000;
const CLAUDE_ADAPTER_ID = 'claude-agent-acp';

type Scope = RuntimeStatus['scope'];
type Failure = Pick<RuntimeStatus, 'failure_kind' | 'message'>;

interface Component {
  identity: Pick<RuntimeStatus, 'resource' | 'resource_id'>;
  path: string | undefined;
  validate(path: string): Promise<void>;
  /** What it is called when `validate` rejects. */
  failureKind: string;
}

export type ComponentService = ReturnType<typeof createComponentService>;

/** The programs that the application ships for agents. Each is checked before it is used, and windows are told. */
export function createComponentService(
  broadcast: Broadcast,
  cacheFolder: string,
  env = process.env,
  nodePath = process.execPath,
) {
  const provideClaudeAdapter = createClaudeAdapter(join(cacheFolder, CLAUDE_ADAPTER_ID), (phase, failure) =>
    broadcast('runtime.statusChanged', {
      resource: 'acp_tool',
      resource_id: CLAUDE_ADAPTER_ID,
      phase,
      scope: { kind: 'application', id: CLAUDE_ADAPTER_ID },
      ...(failure && { failure_kind: DOWNLOAD_FAILED, message: failure.message }),
    }),
  );
  const node = watchOver(broadcast, {
    identity: { resource: 'node' },
    path: nodePath,
    validate: assertNodeRuns,
    failureKind: 'validation_failed',
  });
  // The host names it only when the whole bundle was sound at the start.
  const codex = watchOver(broadcast, {
    identity: { resource: 'acp_tool', resource_id: 'codex-acp' },
    path: env.ORVEL_CODEX_BINARY,
    validate: (path) => assertDigest(path, env.ORVEL_CODEX_BINARY_SHA256),
    failureKind: 'bundled_resource_invalid',
  });

  return {
    /** A server that is run by "node" gets ours on a machine that has none. */
    async provideNode({ id, transport }: Pick<McpServerRef, 'id' | 'transport'>): Promise<McpTransport> {
      if (transport.type !== 'stdio') return transport;
      const { command } = transport;
      const lacksNode = /^node(\.exe)?$/.test(command) && !findCommand(command, transport.env.PATH ?? env.PATH);
      if (!lacksNode && command !== nodePath) return transport;
      return (await node.check({ kind: 'mcp', id })) ? { ...transport, command: nodePath } : transport;
    },
    /** Puts our adapter before a program that does not speak the protocol itself. */
    async provideAdapter(launch: AgentLaunch): Promise<AgentLaunch> {
      const { adapter, command, traits } = launch;
      if (!adapter) return launch;
      const isClaude = adapter.id === CLAUDE_ADAPTER_ID;
      const entry = isClaude ? await provideClaudeAdapter() : getCodexAdapter();
      const program = isClaude ? findBehindLauncher(command) : command;
      // Not among the launch's own variables, which are secrets and masked in what the agent says.
      const variables = { ...traits?.variables, [adapter.programVariable]: program };
      return { ...launch, command: nodePath, args: [entry], traits: { ...traits, variables } };
    },
    /** False when this edition ships a Codex, and that one is missing or damaged. */
    checkManagedCodex: async (scope: Scope) => env.ORVEL_CODEX_ENABLED !== '1' || (await codex.check(scope)),
    stop(): void {
      node.stop();
      codex.stop();
    },
  };
}

function watchOver(broadcast: Broadcast, { identity, path, validate, failureKind }: Component) {
  /** The verdict on the file as it was when it was last validated. */
  let verdict: { stamp: string; failure: Promise<Failure | undefined> } | undefined;
  let isReady = false;
  let isStopped = false;
  let timer: NodeJS.Timeout | undefined;

  function announce(phase: string, scope: Scope, failure?: Failure): void {
    broadcast('runtime.statusChanged', { ...identity, phase, scope, ...failure });
  }

  async function findFailure(scope: Scope): Promise<Failure | undefined> {
    // What cannot be looked at cannot be run either.
    const file = path && (await stat(path).catch(() => undefined));
    if (!file) return { failure_kind: 'bundled_resource_missing', message: 'Its files are missing or incomplete' };
    const stamp = `${file.ino} ${file.size} ${file.ctimeMs}`;
    if (verdict?.stamp !== stamp) {
      announce('validating', scope);
      isReady = false;
      const toFailure = (error: unknown) => ({ failure_kind: failureKind, message: errorMessage(error) });
      verdict = { stamp, failure: validate(path).then(() => undefined, toFailure) };
    }
    return verdict.failure;
  }

  async function check(scope: Scope, isRecheck = false): Promise<boolean> {
    // A start may have failed for a passing reason, so whoever needs it gets a new try.
    if (!isRecheck && timer) verdict = undefined;
    const failure = await findFailure(scope);
    clearTimeout(timer);
    timer = undefined;
    if (isStopped) return !failure;
    if (failure) {
      if (!isRecheck) {
        console.error(`[components] ${identity.resource_id ?? identity.resource}: ${failure.message}`);
        announce('failed', scope, failure);
      }
      // Windows are blocked until the file is back, as from a virus scanner's quarantine: nobody else would ask again.
      timer = setTimeout(() => void check(scope, true), RECHECK_MS);
    } else if (!isReady) {
      announce('ready', scope);
    }
    isReady = !failure;
    return isReady;
  }

  function stop(): void {
    isStopped = true;
    clearTimeout(timer);
  }

  return { check, stop };
}
