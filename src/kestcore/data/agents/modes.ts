import { CODEX_WORKSPACE_MODE, findMode, isUnattendedMode } from '../../../common/agent-modes.ts';
import type { ConfigOption } from '../../../common/records/config-option.ts';

/** For agents that have not yet told which modes they have. */
const EXPECTED_MODES: Record<string, string> = { codex: 'agent-full-access', claude: 'bypassPermissions' };
/** In this one of Codex, a model answers what the person would else be asked. */
const REVIEWED_MODE = 'agent';

/** Whether the person is asked before the agent does more than the mode allows. */
export function asksPerson(mode: string): boolean {
  return !isUnattendedMode(mode) && mode !== REVIEWED_MODE;
}

export function findModeOption(options: readonly ConfigOption[] = []): ConfigOption | undefined {
  return options.find(({ category }) => category === 'mode');
}

/** The nearest mode in which the person is asked, if the agent has any. */
export function findAskingMode({ options, current_value }: ConfigOption): string | undefined {
  const nearest = current_value === REVIEWED_MODE ? findMode(options, CODEX_WORKSPACE_MODE) : undefined;
  return (nearest ?? options.find(({ value }) => asksPerson(value)))?.value;
}

export function findUnattendedMode(agentId: string, options?: readonly ConfigOption[]): string | undefined {
  const modes = findModeOption(options)?.options ?? [];
  return modes.find(({ value }) => isUnattendedMode(value))?.value ?? EXPECTED_MODES[agentId];
}
