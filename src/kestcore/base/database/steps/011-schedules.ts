/**
 * Stores scheduled tasks and links them to the conversations of their runs. A task whose
 * "next_run_at" is NULL stays out of the time index. Deleting a task removes only its links by
 * cascade, so the conversations marked "is_own" have to be found before that. The task's own
 * "conversation_id" has no foreign key, so a task can outlast that conversation.
 */
export const schedulesStep = `
-- "record" is the JSON that windows get; the columns before it repeat what queries filter by.
CREATE TABLE cron_jobs (
  id TEXT PRIMARY KEY,
  conversation_id TEXT NOT NULL,
  next_run_at INTEGER,
  last_status TEXT,
  record TEXT NOT NULL,
  skill TEXT,
  was_skill_suggested INTEGER NOT NULL DEFAULT 0
) STRICT;
CREATE INDEX cron_jobs_by_time ON cron_jobs (next_run_at) WHERE next_run_at IS NOT NULL;
CREATE INDEX cron_jobs_by_conversation ON cron_jobs (conversation_id);
CREATE INDEX cron_jobs_running ON cron_jobs (id) WHERE last_status = 'running';

-- The conversations that runs have used. "is_own": a run made it, so it goes with the task.
CREATE TABLE cron_conversations (
  job_id TEXT NOT NULL REFERENCES cron_jobs ON DELETE CASCADE,
  conversation_id TEXT NOT NULL REFERENCES conversations ON DELETE CASCADE,
  is_own INTEGER NOT NULL,
  last_run_at INTEGER NOT NULL,
  PRIMARY KEY (job_id, conversation_id)
) STRICT;
CREATE INDEX cron_conversations_by_conversation ON cron_conversations (conversation_id);
`;
