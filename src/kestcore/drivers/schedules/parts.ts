import type { RunningServices } from '../../running/start.ts';
import type { Clock } from './alarm.ts';
import type { ScheduleStore } from './store.ts';

export type ScheduleParts = Pick<
  RunningServices,
  | 'agents'
  | 'artifacts'
  | 'assistants'
  | 'broadcast'
  | 'conversations'
  | 'messages'
  | 'projects'
  | 'sessions'
  | 'settings'
>;

export interface ScheduleContext extends ScheduleParts {
  store: ScheduleStore;
  clock: Clock;
  /** Fires when the backend stops. */
  stopping: AbortSignal;
  /** After a change of any task's next time. */
  planAlarm(): void;
}
