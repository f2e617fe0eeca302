import { randomUUID } from 'node:crypto';
import { parse } from 'node:path';
import type { AgentOverrides, CustomAgentDraft, ManagedAgent } from '../../../common/records/agent.ts';
import type { TipErrorInfo } from '../../../common/records/tip.ts';
import type { AgentAdapter, AgentLaunch, AgentReport, AgentTraits } from '../../base/acp/service.ts';
import type { Database } from '../../base/database/database.ts';
import { ApiError } from '../../base/errors.ts';
import { maskVariables, openVariables, type Secrets, sealVariables } from '../../base/secrets/service.ts';
import { describeCustom, describeKestrix, describeKnown, failureCodeOf } from './describe.ts';
import { findCommand } from './find-command.ts';
import { KNOWN_AGENTS } from './known-agents.ts';
import { type AgentState, createAgentStore } from './store.ts';

export const KESTRIX_AGENT_ID = 'kestrix';
export const CODEX_AGENT_ID = 'codex';
/**
 * They work in the folder that a session names, wherever they start. Not so `@zed-industries/codex-acp`: Codex may then
 * write only where it was started, and as freely as the person trusts that folder.
 */
const PLACELESS_ADAPTERS = [
  '@agentclientprotocol/claude-agent-acp',
  '@agentclientprotocol/codex-acp',
  '@zed-industries/claude-agent-acp',
  '@zed-industries/claude-code-acp',
];

/** The application's own Codex, which takes the place of an installed one. */
interface ManagedCodex {
  binary?: string;
  /** The account edition has no other built-in agent, and never runs an installed Codex on the account. */
  isSole?: boolean;
}

export type LaunchResult =
  | { kind: 'ready'; launch: AgentLaunch; signInHint?: string }
  | { kind: 'missing'; command: string }
  | { kind: 'disabled' }
  | { kind: 'unknown' };

export interface AgentService {
  /** Kestrix, the known agents (also those with `status` "missing") and the user's own. Cheap; holds no secret. */
  list(): ManagedAgent[];
  /** A known agent's id is its backend name ("codex", "claude", "kestrix"); an own agent has backend "custom". */
  find(id: string): ManagedAgent | undefined;
  /** Looks for the command anew, so ask at every start. */
  launchOf(id: string): LaunchResult;
  /** Also for an own agent that starts the program of a known one. */
  traitsOf(id: string): AgentTraits;
  /** Call when a session has started and when its options or commands change. */
  remember(id: string, report: AgentReport): void;
  lastReportOf(id: string): AgentReport;
  /** Call when a session has started. Marks the agent "online". */
  recordSuccess(id: string): void;
  /** Call when the process or its session could not be started. */
  recordFailure(id: string, failure: Pick<TipErrorInfo, 'code' | 'message'>): void;
  /**
   * Hears of agents that come, go, are renamed or switched, and of those that work again or no more. Returns the
   * function that ends the listening.
   */
  onChange(listener: () => void): () => void;
}

export type AgentManagement = ReturnType<typeof createAgentService>;

export function createAgentService(
  database: Database,
  secrets: Secrets,
  kestrix: Omit<AgentLaunch, 'env'>,
  codex: ManagedCodex = {},
) {
  const store = createAgentStore(database);
  const builtinIds = codex.isSole ? [CODEX_AGENT_ID] : [KESTRIX_AGENT_ID, ...KNOWN_AGENTS.map(({ id }) => id)];
  const states = new Map([...builtinIds.map(newState), ...store.list()].map((state) => [state.id, state]));
  /** Where each agent's program was last seen. */
  const paths = new Map([...states.values()].map((state) => [state.id, locate(state)]));
  const listeners = new Set<() => void>();

  function announceChange(): void {
    for (const listener of listeners) listener();
  }

  function locate(state: AgentState): string | undefined {
    if (state.id === KESTRIX_AGENT_ID) return kestrix.command;
    if (state.id === CODEX_AGENT_ID && (codex.binary || codex.isSole)) return codex.binary;
    const searchPath = searchPathOf(state);
    return commandsOf(state)
      .map((command) => findCommand(command, searchPath) ?? findCommand(command))
      .find(Boolean);
  }

  function searchPathOf(state: AgentState): string | undefined {
    const ownPath = state.envOverride?.PATH ?? state.custom?.env.PATH;
    try {
      return ownPath && secrets.open(ownPath.sealed);
    } catch {
      // A lost key file must not keep the backend from starting. Starting the agent tells the user of it.
      return undefined;
    }
  }

  function detect(wanted: readonly AgentState[]): void {
    const moved = wanted.filter((state) => {
      const former = paths.get(state.id);
      return paths.set(state.id, locate(state)).get(state.id) !== former;
    });
    if (moved.length > 0) announceChange();
  }

  function describe(state: AgentState): ManagedAgent | undefined {
    if (state.id === KESTRIX_AGENT_ID) return describeKestrix(state);
    if (state.custom) return describeCustom(state.custom, state, paths.get(state.id));
    const known = knownAgentOf(state);
    return known && describeKnown(known, state, paths.get(state.id));
  }

  function find(id: string): ManagedAgent | undefined {
    const state = states.get(id);
    return state && describe(state);
  }

  function save(state: AgentState): void {
    store.save(state);
    states.set(state.id, state);
  }

  /** For what the user changed. */
  function apply(state: AgentState): ManagedAgent | undefined {
    save(state);
    paths.set(state.id, locate(state));
    announceChange();
    return describe(state);
  }

  function recordOutcome(id: string, outcome: AgentState['outcome']): void {
    const state = states.get(id);
    // An agent that is switched off or missing was not started, and would count as broken once it is back.
    if (!state?.isEnabled || !paths.get(id)) return;
    save({ ...state, outcome });
    announceChange();
  }

  function requireState(id: string): AgentState {
    const state = states.get(id);
    if (!state) throw new ApiError('NOT_FOUND', 'There is no such agent');
    return state;
  }

  function requireCustom(id: string) {
    const { custom, ...state } = requireState(id);
    if (!custom) throw new ApiError('BAD_REQUEST', 'Only custom agents can be edited or deleted');
    return { ...state, custom };
  }

  function overridesOf(id: string): AgentOverrides {
    const { commandOverride, envOverride } = requireState(id);
    return { command_override: commandOverride ?? null, env_override: maskVariables(envOverride) };
  }

  const service: AgentService = {
    list: () => [...states.values()].flatMap((state) => describe(state) ?? []),
    find,

    launchOf(id) {
      const state = states.get(id);
      if (!state || !describe(state)) return { kind: 'unknown' };
      if (!state.isEnabled) return { kind: 'disabled' };
      detect([state]);
      const command = paths.get(id);
      if (!command) return { kind: 'missing', command: commandsOf(state).at(-1) ?? id };
      const known = knownAgentOf(state);
      const { args = [] } = state.custom ?? known ?? kestrix;
      const env = openVariables(secrets, { ...state.custom?.env, ...state.envOverride });
      // The application's own Codex speaks the protocol itself, under the same name.
      const adapter = command === codex.binary ? undefined : findAdapter(command);
      return {
        kind: 'ready',
        launch: { command, args, env, traits: service.traitsOf(id), adapter },
        signInHint: known?.signInHint,
      };
    },

    traitsOf(id) {
      const { command = '', args = [] } = states.get(id)?.custom ?? {};
      // As in "npx @maker/program@version". Any other word may be a model or a folder.
      const packages = args.flatMap((word) => /^(?:--package=)?(@[\w.-]+\/[\w-]+)(@|$)/.exec(word)?.[1] ?? []);
      const programs = new Set([command, ...packages].map((path) => parse(path).name));
      const isStarted = (name: string) => programs.has(name);
      const traits: AgentTraits = {
        ...KNOWN_AGENTS.find((known) => known.id === id || known.commands.some(isStarted)),
        isFetched: packages.some((name) => PLACELESS_ADAPTERS.includes(name)),
      };
      // The application's own Codex is not the user's to update, nor to start in a terminal. It goes by trust itself.
      return id === CODEX_AGENT_ID && codex.binary
        ? { ...traits, verifiedVersion: undefined, asksInTerminal: undefined }
        : traits;
    },

    remember(id, report) {
      const state = states.get(id);
      const told = Object.fromEntries(Object.entries(report).filter(([, value]) => value !== undefined));
      if (state) save({ ...state, report: { ...state.report, ...told } });
    },

    lastReportOf: (id) => states.get(id)?.report ?? {},

    recordSuccess(id) {
      if (states.get(id)?.outcome?.status !== 'online') recordOutcome(id, { status: 'online' });
    },

    recordFailure(id, failure) {
      recordOutcome(id, { status: 'offline', code: failureCodeOf(failure), message: failure.message });
    },

    onChange(listener) {
      listeners.add(listener);
      return () => listeners.delete(listener);
    },
  };

  return {
    ...service,

    /** Looks for every agent's program again. */
    refresh(): ManagedAgent[] {
      detect([...states.values()]);
      return service.list();
    },

    setEnabled: (id: string, isEnabled: boolean) => apply({ ...requireState(id), isEnabled }),

    createCustom: ({ env = {}, ...draft }: CustomAgentDraft) =>
      apply({ ...newState(randomUUID()), custom: { args: [], ...draft, env: sealVariables(secrets, env) } }),

    updateCustom(id: string, { env, ...changes }: Partial<CustomAgentDraft>) {
      const state = requireCustom(id);
      const sealed = env ? sealVariables(secrets, env, state.custom.env) : state.custom.env;
      const custom = { ...state.custom, ...changes, env: sealed };
      const isSameProgram =
        custom.command === state.custom.command && String(custom.args) === String(state.custom.args);
      return apply(isSameProgram ? { ...state, custom } : { ...state, custom, report: {}, outcome: undefined });
    },

    removeCustom(id: string): void {
      store.remove(requireCustom(id).id);
      states.delete(id);
      paths.delete(id);
      announceChange();
    },

    /** How to start an agent that is not saved yet. With `id`, masks stand for that agent's variables. */
    launchOfDraft({
      id,
      command,
      args = [],
      env = {},
    }: Omit<CustomAgentDraft, 'name'> & { id?: string }): LaunchResult {
      const former = id === undefined ? undefined : requireCustom(id).custom.env;
      const variables = openVariables(secrets, sealVariables(secrets, env, former));
      const path = findCommand(command, variables.PATH) ?? findCommand(command);
      if (!path) return { kind: 'missing', command };
      return { kind: 'ready', launch: { command: path, args, env: variables, adapter: findAdapter(path) } };
    },

    overridesOf,

    /** A field left out stays; null or an empty value removes the override. */
    setOverrides(id: string, { command_override: command, env_override: env }: AgentOverrides): AgentOverrides {
      const state = requireState(id);
      if (id === KESTRIX_AGENT_ID && command)
        throw new ApiError('BAD_REQUEST', 'The built-in agent has no launch path');
      apply({
        ...state,
        commandOverride: command === undefined ? state.commandOverride : command || undefined,
        envOverride: env === undefined ? state.envOverride : sealVariables(secrets, env ?? {}, state.envOverride),
        outcome: undefined,
      });
      return overridesOf(id);
    },
  };
}

function newState(id: string): AgentState {
  return { id, isEnabled: true, report: {} };
}

function knownAgentOf({ id }: AgentState) {
  return KNOWN_AGENTS.find((known) => known.id === id);
}

function commandsOf(state: AgentState): readonly string[] {
  const own = state.commandOverride ?? state.custom?.command;
  return own ? [own] : (knownAgentOf(state)?.commands ?? []);
}

function findAdapter(program: string): AgentAdapter | undefined {
  const { name } = parse(program);
  return KNOWN_AGENTS.find(({ commands }) => commands.at(-1) === name)?.adapter;
}
