import type { ManagedAgent } from './records/agent.ts';

/** The names that agents, and their adapters over time, give to the mode in which they never ask. */
const UNATTENDED_MODES = ['yolo', 'bypassPermissions', 'full-access', 'agent-full-access', 'auto-high'];
/** Codex's mode for work in the project's folder, in which it asks the person before it does more. */
export const CODEX_WORKSPACE_MODE = 'workspace-write';
/** What it was called by an earlier adapter. For Claude the same name means that a model decides. */
const FORMER_WORKSPACE_MODE = 'auto';

export function isUnattendedMode(mode: string): boolean {
  return UNATTENDED_MODES.includes(mode);
}

/** The mode of this name, else the one that means the same. */
export function findMode<Mode extends { value: string }>(offered: readonly Mode[], wish = ''): Mode | undefined {
  const isSame = ({ value }: Mode) =>
    wish === FORMER_WORKSPACE_MODE ? value === CODEX_WORKSPACE_MODE : isUnattendedMode(wish) && isUnattendedMode(value);
  return offered.find(({ value }) => value === wish) ?? offered.find(isSame);
}

/** Whether none of the modes that the agent has told us of goes on without asking. */
export function alwaysAsks({
  yolo_id,
  config_options = [],
}: Pick<ManagedAgent, 'yolo_id' | 'config_options'>): boolean {
  return !yolo_id && config_options.some(({ category }) => category === 'mode');
}
