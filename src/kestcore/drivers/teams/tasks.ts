/*
 * Decides whether a task may be saved and who must hear of it, without storing or sending
 * anything. The task list is compared as it was and as it would become, and both the checks and
 * the letters follow from the two maps. A refusal is thrown before any letter is made, so the
 * caller must plan first and commit afterwards.
 */
import type { TeamTask } from '../../../common/records/team.ts';
import { ApiError } from '../../base/errors.ts';
import type { Letter } from './ledger.ts';

/**
 * Checks a new or changed task against the others, and answers the mail that it causes: an owner is told when its task
 * can begin, and not sooner.
 */
export function planTaskChange(tasks: readonly TeamTask[], task: TeamTask, actorId: string): Letter[] {
  const before = new Map(tasks.map((each) => [each.id, each]));
  const after = new Map(before).set(task.id, task);
  // A new task that names itself fails here, as its id is not in the old map; an existing one is
  // caught by waitsFor.
  const unknown = task.blocked_by?.find((id) => !before.has(id));
  if (unknown) throw new ApiError('BAD_REQUEST', `There is no task ${unknown}`);
  if (waitsFor(after, task, task.id)) throw new ApiError('BAD_REQUEST', 'The task would wait for itself');
  const [blocker] = listOpenBlockers(after, task);
  // Only a change of status is held up. A task already in progress can still be edited, or be
  // given a blocker.
  if (blocker && task.status !== before.get(task.id)?.status && ['in_progress', 'completed'].includes(task.status)) {
    throw new ApiError('CONFLICT', `The task waits for ${blocker}. Its owner is told when it can begin.`);
  }

  return [...after.values()].flatMap((each) => {
    const owner = findReadyOwner(after, each);
    // A letter goes out where the ready owner differs between the maps. If B waits for A and A is
    // completed, B's owner goes from undefined to ready and is told. Whoever takes the changed
    // task for itself needs no letter.
    const isKnown = owner === findReadyOwner(before, before.get(each.id)) || (each === task && owner === actorId);
    if (!owner || isKnown) return [];
    const { id: task_id, subject: summary, description } = each;
    const content = [summary, description].filter(Boolean).join('\n\n');
    return { from_agent_id: actorId, to_agent_id: owner, task_id, summary, content };
  });
}

type Tasks = ReadonlyMap<string, TeamTask>;

function findReadyOwner(tasks: Tasks, task: TeamTask | undefined): string | undefined {
  const isOpen = task?.status === 'pending' || task?.status === 'in_progress';
  return isOpen && listOpenBlockers(tasks, task).length === 0 ? task.owner : undefined;
}

function listOpenBlockers(tasks: Tasks, { blocked_by = [] }: TeamTask): string[] {
  // A blocker that is not in the map counts as deleted, and so holds nothing up.
  return blocked_by.filter((id) => !['completed', 'deleted'].includes(tasks.get(id)?.status ?? 'deleted'));
}

function waitsFor(tasks: Tasks, task: TeamTask, wantedId: string): boolean {
  // A set is walked in the order of its growth.
  const reached = new Set(task.blocked_by);
  // Ids added during the loop are visited too, and repeats are ignored, so a circle ends. With A
  // waiting for B, B for C and C for A, the set grows from B to C to A, and A is found.
  for (const id of reached) for (const next of tasks.get(id)?.blocked_by ?? []) reached.add(next);
  return reached.has(wantedId);
}
