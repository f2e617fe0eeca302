import { CODEX_WORKSPACE_MODE, isUnattendedMode } from '../../../common/agent-modes.ts';
import type { ConfigOption } from '../../../common/records/config-option.ts';

/** For agents that have not yet told which modes they have. */
const EXPECTED_MODES: Record<string, string> = { codex: 'agent-full-access', claude: 'bypassPermissions' };
/** In these a model answers what the person would else be asked: Codex's, and those of Claude and Droid. */
const CODEX_REVIEWED_MODE = 'agent';
const REVIEWED_MODES = ['auto', 'auto-low', 'auto-medium'];
/** What many agents call the mode in which they always ask. */
const PLAIN_MODE = 'default';

/** Whether the person is asked before the agent does more than the mode allows. */
export function asksPerson(mode: string, { options }: Pick<ConfigOption, 'options'>): boolean {
  // An earlier adapter of Codex has an "auto" that asks, and in the "agent" of others the person is asked, too. Its modes
  // tell Codex also where it is started by another program, as by npx.
  const isOfCodex = options.some(({ value }) => value === 'read-only');
  const isReviewed = isOfCodex ? mode === CODEX_REVIEWED_MODE : REVIEWED_MODES.includes(mode);
  return !isReviewed && !isUnattendedMode(mode);
}

export function findModeOption(options: readonly ConfigOption[] = []): ConfigOption | undefined {
  return options.find(({ category }) => category === 'mode');
}

/**
 * What every chat begins with for which the person has chosen no mode, if the agent has any in which they are asked. Its
 * own first mode does not count: in Codex's and Claude's a model answers in the person's place, and it may come from a
 * file that lies in the folder.
 */
export function findAskingMode(option: ConfigOption): string | undefined {
  const { options, current_value } = option;
  const wishes = [PLAIN_MODE, current_value, CODEX_WORKSPACE_MODE, ...options.map(({ value }) => value)];
  return wishes.find((wish) => options.some(({ value }) => value === wish) && asksPerson(wish, option));
}

export function findUnattendedMode(agentId: string, options?: readonly ConfigOption[]): string | undefined {
  const modes = findModeOption(options)?.options ?? [];
  // In its "yolo" Kimi still asks before what may do harm.
  const ownMode = agentId === 'kimi' ? modes.find(({ value }) => value === 'auto') : undefined;
  return (ownMode ?? modes.find(({ value }) => isUnattendedMode(value)))?.value ?? EXPECTED_MODES[agentId];
}
