import type { ChatMessage, PlanEntry } from '../../../../common/records/message.ts';
import type { Rows } from '../../../state/messages/message-store.ts';

/** The latest plan, and the first of those made at the same time. */
export function getLatestPlanMessage(rows: Rows): ChatMessage<'plan'> | undefined {
  let latest: ChatMessage<'plan'> | undefined;
  for (const row of rows) {
    if (row.type === 'plan' && (!latest || row.created_at > latest.created_at)) latest = row;
  }
  return latest;
}

/** A plan that names no turn counts for any that runs. */
export function getRunningPlanEntries(
  plan: ChatMessage<'plan'> | undefined,
  { isProcessing, activeTurnId }: { isProcessing: boolean; activeTurnId: string | null },
): PlanEntry[] {
  if (!plan || !isProcessing) return [];
  const { entries = [], turn_id } = plan.content;
  return !turn_id || turn_id === activeTurnId ? entries : [];
}

/** Puts a stored plan in its place by time. A copy that changed since `rowsBefore` is newer than it, and stays. */
export function withRecoveredPlan(rows: Rows, plan: ChatMessage, rowsBefore: Rows): Rows {
  if (plan.type !== 'plan') return rows;
  const held = rows
    .filter((row) => row.type === 'plan')
    .find(({ id, msg_id }) => id === plan.id || msg_id === plan.msg_id);
  if (held) return rowsBefore.includes(held) ? rows.with(rows.indexOf(held), { ...held, content: plan.content }) : rows;
  return rows.toSpliced(rows.findLastIndex((row) => row.created_at <= plan.created_at) + 1, 0, plan);
}
