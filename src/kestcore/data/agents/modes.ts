import { CODEX_WORKSPACE_MODE, findMode, isUnattendedMode } from '../../../common/agent-modes.ts';
import type { ConfigOption } from '../../../common/records/config-option.ts';

/** For agents that have not yet told which modes they have. */
const EXPECTED_MODES: Record<string, string> = { codex: 'agent-full-access', claude: 'bypassPermissions' };
/** In these of Codex and Claude, a model answers what the person would else be asked. */
export const CODEX_REVIEWED_MODE = 'agent';
const CLAUDE_REVIEWED_MODE = 'auto';

/** Whether the person is asked before the agent does more than the mode allows. */
export function asksPerson(mode: string, { options }: Pick<ConfigOption, 'options'>): boolean {
  if (isUnattendedMode(mode) || mode === CODEX_REVIEWED_MODE) return false;
  // An earlier adapter of Codex has a mode of the same name, which asks.
  return mode !== CLAUDE_REVIEWED_MODE || options.some(({ value }) => value === 'read-only');
}

export function findModeOption(options: readonly ConfigOption[] = []): ConfigOption | undefined {
  return options.find(({ category }) => category === 'mode');
}

/** The nearest mode in which the person is asked, if the agent has any. */
export function findAskingMode(option: ConfigOption): string | undefined {
  const { options, current_value } = option;
  const nearest = current_value === CODEX_REVIEWED_MODE ? findMode(options, CODEX_WORKSPACE_MODE) : undefined;
  return (nearest ?? options.find(({ value }) => asksPerson(value, option)))?.value;
}

export function findUnattendedMode(agentId: string, options?: readonly ConfigOption[]): string | undefined {
  const modes = findModeOption(options)?.options ?? [];
  return modes.find(({ value }) => isUnattendedMode(value))?.value ?? EXPECTED_MODES[agentId];
}
