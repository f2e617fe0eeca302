import { CODEX_WORKSPACE_MODE, findMode, isUnattendedMode } from '../../../common/agent-modes.ts';
import type { ConfigOption } from '../../../common/records/config-option.ts';

/** For agents that have not yet told which modes they have. */
const EXPECTED_MODES: Record<string, string> = { codex: 'agent-full-access', claude: 'bypassPermissions' };
/** In these of Codex and Claude, a model answers what the person would else be asked. */
const CODEX_REVIEWED_MODE = 'agent';
const CLAUDE_REVIEWED_MODE = 'auto';

/** Whether the person is asked before the agent does more than the mode allows. */
export function asksPerson(mode: string, { options }: Pick<ConfigOption, 'options'>): boolean {
  // An earlier adapter of Codex has an "auto" that asks, and in the "agent" of others the person is asked, too. Its modes
  // tell Codex also where it is started by another program, as by npx.
  const isOfCodex = options.some(({ value }) => value === 'read-only');
  return !isUnattendedMode(mode) && mode !== (isOfCodex ? CODEX_REVIEWED_MODE : CLAUDE_REVIEWED_MODE);
}

export function findModeOption(options: readonly ConfigOption[] = []): ConfigOption | undefined {
  return options.find(({ category }) => category === 'mode');
}

/**
 * What a new chat begins with in place of the agent's own first mode. Codex has the person asked, unless they want it
 * otherwise, but its adapter begins each session with a model in their place.
 */
export function findFirstMode({ options, current_value }: ConfigOption): string | undefined {
  return current_value === CODEX_REVIEWED_MODE ? findMode(options, CODEX_WORKSPACE_MODE)?.value : undefined;
}

/** The nearest mode in which the person is asked, if the agent has any. */
export function findAskingMode(option: ConfigOption): string | undefined {
  return findFirstMode(option) ?? option.options.find(({ value }) => asksPerson(value, option))?.value;
}

export function findUnattendedMode(agentId: string, options?: readonly ConfigOption[]): string | undefined {
  const modes = findModeOption(options)?.options ?? [];
  // In its "yolo" Kimi still asks before what may do harm.
  const ownMode = agentId === 'kimi' ? modes.find(({ value }) => value === 'auto') : undefined;
  return (ownMode ?? modes.find(({ value }) => isUnattendedMode(value)))?.value ?? EXPECTED_MODES[agentId];
}
