/*
 * Keeps the record of a paused task in the database and offers routes to read it and to resume it.
 * Records are looked up by conversation, and the task id only confirms that the one found is the
 * one meant. Resuming just sends a new message; the record is removed by supervise in service.ts
 * once the gateway has accepted the new turn.
 */
import { z } from 'zod';
import type { TaskCheckpoint } from '../../../common/records/conversation.ts';
import type { Database } from '../../base/database/database.ts';
import { ApiError } from '../../base/errors.ts';
import { type Route, route } from '../../base/http/route.ts';
import type { SessionService } from '../../running/sessions/service.ts';

const RESUME_TEXT = 'Continue.';
const RESUME_GUIDANCE =
  'Your last turn was paused because its budget was spent. Check what is already done, do not repeat it, and go on.';

const resumeBody = z.object({ content: z.string().optional() });

export type Checkpoints = ReturnType<typeof createCheckpoints>;

export function createCheckpoints({ sql }: Database) {
  return {
    find(conversationId: string, taskId: string): TaskCheckpoint | undefined {
      const row = sql<{ record: string }>('SELECT record FROM task_checkpoints WHERE conversation_id = ?').get(
        conversationId,
      );
      const checkpoint: TaskCheckpoint | undefined = row && JSON.parse(row.record);
      // With "t1" stored, "latest" and "t1" find it, while "t2" gives undefined, so an outdated
      // window cannot resume a later task.
      return taskId === 'latest' || checkpoint?.id === taskId ? checkpoint : undefined;
    },
    save: (conversationId: string, checkpoint: TaskCheckpoint) =>
      void sql('REPLACE INTO task_checkpoints VALUES (?, ?)').run(conversationId, JSON.stringify(checkpoint)),
    remove: (conversationId: string) =>
      void sql('DELETE FROM task_checkpoints WHERE conversation_id = ?').run(conversationId),
  };
}

/** Windows ask in every edition; only a turn on a managed model ever leaves a checkpoint. */
export function checkpointRoutes(checkpoints: Checkpoints, sessions: Pick<SessionService, 'send'>): Route[] {
  const task = '/api/conversations/:id/tasks/:taskId';
  return [
    route('GET', `${task}/checkpoint`, {}, ({ params }) => checkpoints.find(params.id, params.taskId)),
    route('POST', `${task}/resume`, { body: resumeBody }, ({ params, body }) => {
      if (!checkpoints.find(params.id, params.taskId)) throw new ApiError('NOT_FOUND', 'This task is not paused');
      // Missing or blank content becomes RESUME_TEXT. The checkpoint stays for now, so a resume
      // that the gateway refuses can be tried again.
      return sessions.send(params.id, { content: body.content?.trim() || RESUME_TEXT, guidance: RESUME_GUIDANCE });
    }),
  ];
}
