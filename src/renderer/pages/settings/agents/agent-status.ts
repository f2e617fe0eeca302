/*
 * Turns the state of an agent and the outcome of a connection test into texts and tones for the
 * settings pages, and sorts agents into groups. States map to translation keys that the caller
 * translates, whereas advice and test results come back as finished sentences. Nothing is stored
 * here; each function works from its arguments alone.
 */
import type { AgentConnectionTest, ManagedAgent } from '../../../../common/records/agent.ts';
import { i18n } from '../../../base/language/i18n.ts';

const TEXTS = 'settings.agentManagement';
const NEEDS_SIGN_IN = 'auth_required';

/**
 * Apart from needsAuth and disabled, the keys are the status values themselves, because
 * describeStatus looks them up by status.
 */
const STATUSES = {
  online: { tone: 'success', label: `${TEXTS}.statusOnline` },
  needsAuth: { tone: 'warning', label: `${TEXTS}.statusNeedsAuth` },
  offline: { tone: 'danger', label: `${TEXTS}.statusOffline` },
  missing: { tone: 'neutral', label: `${TEXTS}.statusMissing` },
  unchecked: { tone: 'neutral', label: `${TEXTS}.statusUnchecked` },
  disabled: { tone: 'neutral', label: 'settings.agentDisabled' },
} as const;

type AgentState = Pick<ManagedAgent, 'enabled' | 'status' | 'last_failure'>;
export type AgentFailure = Pick<AgentConnectionTest, 'code' | 'command' | 'error'>;

export function describeStatus({ enabled, status, last_failure }: AgentState) {
  if (!enabled) return STATUSES.disabled;
  // Only an offline agent can need a sign-in: an auth_required failure left over on one that is
  // online changes nothing.
  return STATUSES[status === 'offline' && last_failure?.code === NEEDS_SIGN_IN ? 'needsAuth' : status];
}

/** What the user can do about a failure. */
export function adviseOn({ code = '', command }: AgentFailure, name: string): string {
  // The first key that has a text wins. A code such as 'novel' has none, so the general offline
  // sentence is used.
  const keys = [`${TEXTS}.errorCodes.${code}`, `${TEXTS}.testConnectionOffline`];
  return i18n.t(keys, { name, command, resource: i18n.t('settings.runtimeResource.acpTool') });
}

/** The one line about the test of an agent that is not saved yet. */
export function describeDraftTest({ success, code }: AgentConnectionTest, name: string) {
  if (success) return { type: 'success', title: i18n.t('settings.testConnectionSuccess') } as const;
  if (code === NEEDS_SIGN_IN)
    return { type: 'warning', title: i18n.t(`${TEXTS}.testConnectionAuth`, { name }) } as const;
  // Whatever is neither a sign-in nor acp_init_failed counts as a failure of the CLI, a missing
  // code included.
  const key = code === 'acp_init_failed' ? 'settings.testConnectionFailAcp' : 'settings.testConnectionFailCli';
  return { type: 'error', title: i18n.t(key) } as const;
}

/** Installed agents come first among the official ones; the user's own keep their order. */
export function groupAgents<Agent extends Pick<ManagedAgent, 'agent_source' | 'status'>>(agents: readonly Agent[]) {
  // Gives 0 or 1, so missing agents sort last. The sort is stable, which keeps the order within
  // both halves, and it works on the array that filter made, not on the caller's.
  const isMissing = ({ status }: Agent) => Number(status === 'missing');
  return {
    official: agents.filter((agent) => agent.agent_source !== 'custom').sort((a, b) => isMissing(a) - isMissing(b)),
    custom: agents.filter((agent) => agent.agent_source === 'custom'),
  };
}
