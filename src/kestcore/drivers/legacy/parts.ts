/*
 * Narrows the running services to those named here for the legacy import.
 */
import type { RunningServices } from '../../running/start.ts';

export type LegacyParts = Pick<
  RunningServices,
  'agents' | 'assistants' | 'auth' | 'broadcast' | 'conversations' | 'database' | 'messages' | 'projects' | 'secrets'
>;
