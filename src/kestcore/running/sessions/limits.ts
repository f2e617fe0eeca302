import type { SettingsService } from '../../data/settings/service.ts';

// Beyond this a timer of Node.js fires at once.
const LONGEST_TIMER_MS = 2 ** 31 - 1;

/** How long an agent may be silent in a turn. */
export const silenceLimitMs = (settings: SettingsService) => readMs(settings, 'acp.promptTimeout', 300, 1_000);

/** How long an agent that nobody uses or looks at keeps running. */
export const idleLimitMs = (settings: SettingsService) => readMs(settings, 'acp.agentIdleTimeout', 5, 60_000);

function readMs(settings: SettingsService, key: string, usual: number, unitMs: number): number {
  const value = settings.getClientValue(key);
  return Math.min((typeof value === 'number' && value > 0 ? value : usual) * unitMs, LONGEST_TIMER_MS);
}
