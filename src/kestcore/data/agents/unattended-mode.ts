import type { ConfigOption } from '../../../common/records/config-option.ts';

/** The names that agents give to the mode in which they never ask. */
const UNATTENDED_MODES = ['yolo', 'bypassPermissions', 'full-access', 'agent-full-access'];
/** For agents that have not yet told which modes they have. */
const EXPECTED_MODES: Record<string, string> = { codex: 'agent-full-access', claude: 'bypassPermissions' };

export function isUnattendedMode(mode: string): boolean {
  return UNATTENDED_MODES.includes(mode);
}

export function findModeOption(options: readonly ConfigOption[] = []): ConfigOption | undefined {
  return options.find(({ category }) => category === 'mode');
}

/** The first one in which the agent asks, if it has any. */
export function findAskingMode({ options }: ConfigOption): string | undefined {
  return options.find(({ value }) => !isUnattendedMode(value))?.value;
}

export function findUnattendedMode(agentId: string, options?: readonly ConfigOption[]): string | undefined {
  const modes = findModeOption(options)?.options ?? [];
  return modes.find(({ value }) => isUnattendedMode(value))?.value ?? EXPECTED_MODES[agentId];
}
