/** Each is followed by the team's id. */
export const TEAM_STORAGE_PREFIXES = {
  viewMode: 'team-view-mode-',
  colors: 'team-member-colors-',
  activeSlot: 'team-active-slot-',
  order: 'team-assistant-order-',
  activityControls: 'team-activity-controls-',
  // Only earlier versions wrote this one.
  pendingPermissions: 'team-pending-permissions-',
} as const;

export function pruneTeamLocalStorage(teamIds: readonly string[]): void {
  try {
    for (const key of Object.keys(localStorage)) {
      const prefix = Object.values(TEAM_STORAGE_PREFIXES).find((candidate) => key.startsWith(candidate));
      if (prefix && !teamIds.includes(key.slice(prefix.length))) localStorage.removeItem(key);
    }
  } catch {
    // Refused storage holds nothing.
  }
}
