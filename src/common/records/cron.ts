import type { ApiModelRef } from './model.ts';

export type CronSchedule =
  | { kind: 'cron'; expr: string; tz?: string; description: string }
  | { kind: 'every'; everyMs: number; description: string };

export type CronExecutionMode = 'existing' | 'new_conversation';

/** Who runs a task, and with what. */
export interface CronAgentConfig {
  name?: string;
  assistant_id?: string;
  /** The permission mode. */
  mode?: string;
  model_id?: string;
  workspace?: string;
  config_options?: Record<string, string>;
  /** Only for the built-in engine. */
  model?: ApiModelRef;
}

export interface CronJob {
  id: string;
  name: string;
  description?: string;
  enabled: boolean;
  schedule: CronSchedule;
  target: { payload: { kind: 'message'; text: string }; execution_mode?: CronExecutionMode };
  metadata: {
    /** Empty while the task belongs to no conversation. */
    conversation_id?: string;
    conversation_title?: string;
    agent_type?: string;
    agent_config?: CronAgentConfig;
  };
  state: {
    max_retries?: number;
    queue_enabled?: boolean;
    /** Changes once for each run, at its start: that is how windows know a new one. */
    last_run_at_ms?: number;
    next_run_at_ms?: number;
    /** "error" and "missed" are failures. */
    last_status?: string;
    last_error?: string;
  };
  created_by?: 'user' | 'agent';
}

export interface CronJobDraft extends Pick<CronJob, 'name' | 'description' | 'schedule' | 'created_by'> {
  /** Given by a window that may have to look for the task. */
  id?: string;
  prompt: string;
  conversation_id?: string;
  conversation_title?: string;
  execution_mode?: CronExecutionMode;
  queue_enabled?: boolean;
  agent_config?: CronAgentConfig;
}
