export type CronSchedule =
  | { kind: 'cron'; expr: string; tz?: string; description: string }
  | { kind: 'every'; everyMs: number; description: string };

export interface CronJob {
  id: string;
  name: string;
  description?: string;
  enabled: boolean;
  schedule: CronSchedule;
  target: { payload: { kind: 'message'; text: string }; execution_mode?: string };
  metadata: { conversation_id?: string; conversation_title?: string; agent_config?: Record<string, unknown> };
  state: {
    max_retries?: number;
    queue_enabled?: boolean;
    last_run_at_ms?: number;
    /** "error" and "missed" are failures. */
    last_status?: string;
  };
}

export interface CronJobDraft extends Pick<CronJob, 'name' | 'schedule'> {
  prompt: string;
  conversation_id?: string;
  conversation_title?: string;
  created_by: 'user';
  execution_mode?: string;
  queue_enabled?: boolean;
  agent_config?: Record<string, unknown>;
}
