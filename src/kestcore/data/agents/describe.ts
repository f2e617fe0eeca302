import type { ManagedAgent } from '../../../common/records/agent.ts';
import type { ConfigOption } from '../../../common/records/config-option.ts';
import type { TipErrorInfo } from '../../../common/records/tip.ts';
import { KESTRIX_MODE_CHOICES, MODE_OPTION_ID } from '../../base/acp/kestrix-contract.ts';
import { maskVariables } from '../../base/secrets/service.ts';
import type { KnownAgent } from './known-agents.ts';
import { findAskingMode, findUnattendedMode } from './modes.ts';
import type { AgentState } from './store.ts';

// Never what a session reported: a new conversation must not start in the mode that another one was left in.
const KESTRIX_OPTIONS: ConfigOption[] = [
  {
    id: MODE_OPTION_ID,
    name: 'Mode',
    category: 'mode',
    type: 'select',
    current_value: 'default',
    options: KESTRIX_MODE_CHOICES,
  },
];

/** Windows have a piece of advice for each. */
const CONNECTION_CODES: Record<string, string> = {
  USER_AGENT_AUTH_REQUIRED: 'auth_required',
  USER_AGENT_OUTDATED: 'version_drift_older',
};

export function describeKestrix({ id, isEnabled, report }: AgentState): ManagedAgent {
  return {
    id,
    name: 'Orvel Rure',
    description: 'The built-in agent, which works with your own model providers',
    backend: id,
    agent_type: 'kestrix',
    agent_source: 'internal',
    enabled: isEnabled,
    status: 'online',
    avatar: '/api/assets/logos/brand/kest.svg',
    yolo_id: findUnattendedMode(id, KESTRIX_OPTIONS),
    config_options: KESTRIX_OPTIONS,
    available_commands: report.available_commands,
  };
}

export function describeKnown(known: KnownAgent, state: AgentState, path: string | undefined): ManagedAgent {
  return {
    ...describeState(state, path),
    name: known.name,
    description: known.description,
    backend: known.id,
    agent_source: 'builtin',
    agent_source_info: { binary_name: known.commands.at(-1) },
    avatar: `/api/assets/logos/agents/${known.logo}`,
    command: path ?? state.commandOverride ?? known.commands.at(-1),
    args: known.args,
  };
}

export function describeCustom(
  { env, ...custom }: NonNullable<AgentState['custom']>,
  state: AgentState,
  path: string | undefined,
): ManagedAgent {
  return {
    ...describeState(state, path),
    ...custom,
    env: maskVariables(env),
    backend: 'custom',
    agent_source: 'custom',
    custom_agent_id: state.id,
  };
}

export function failureCodeOf({ code = '' }: Pick<TipErrorInfo, 'code'>): string {
  return CONNECTION_CODES[code] ?? 'acp_init_failed';
}

function describeState({ id, isEnabled, report, outcome }: AgentState, path: string | undefined) {
  return {
    id,
    agent_type: 'acp',
    enabled: isEnabled,
    status: path ? (outcome?.status ?? 'unchecked') : 'missing',
    last_failure: path && outcome?.status === 'offline' ? { code: outcome.code, error: outcome.message } : undefined,
    yolo_id: findUnattendedMode(id, report.config_options),
    config_options: report.config_options?.map(beginAsking),
    available_commands: report.available_commands,
  } as const;
}

/** The home page sends what it shows as the person's choice. */
function beginAsking(option: ConfigOption): ConfigOption {
  if (option.category !== 'mode') return option;
  return { ...option, current_value: findAskingMode(option) ?? option.current_value };
}
