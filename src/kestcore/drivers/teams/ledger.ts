import { randomUUID } from 'node:crypto';
import {
  TEAM_EVERYONE_ID,
  TEAM_USER_ID,
  type TeamMailboxMessage,
  type TeamRun,
  type TeamTask,
} from '../../../common/records/team.ts';
import { findDiskFailure } from '../../base/errors.ts';
import type { TeamParts } from './parts.ts';
import { advance, type Progress, restoreProgress, type Step, type TeamEvent, toStoredWork } from './progress.ts';
import { announceChange, describeRun } from './reports.ts';
import { showNotice } from './rows.ts';

const ROOM_CHECK_MS = 5_000;

export type Letter = Pick<TeamMailboxMessage, 'from_agent_id' | 'to_agent_id' | 'content'> &
  Partial<Pick<TeamMailboxMessage, 'id' | 'msg_type' | 'summary' | 'task_id' | 'files'>> & {
    /** It ends the receiver's turn, and comes next. */
    isUrgent?: boolean;
  };

export interface Entry {
  events?: readonly TeamEvent[];
  letters?: readonly Letter[];
  tasks?: readonly TeamTask[];
  /** More that must be stored with it, or not at all. */
  write?(after: Progress): void;
}

export type Ledger = ReturnType<typeof createLedger>;

/** The one way in which a team changes: stored in one transaction, then announced, and only then acted on. */
export function createLedger(
  parts: Pick<TeamParts, 'broadcast' | 'database' | 'messages' | 'store'>,
  team_id: string,
  perform: (step: Step) => void,
  isClosed: () => boolean,
) {
  const { broadcast, store } = parts;
  let progress = restoreProgress(store.findRun(team_id), store.listWork(team_id));
  let latestMs = store.findLatestTime(team_id);
  /** What has happened while the disk was full. */
  const unwritten: (() => void)[] = [];

  /** No two records share a time, so the board shows them in the order in which they were made. */
  function stamp(): number {
    latestMs = Math.max(Date.now(), latestMs + 1);
    return latestMs;
  }

  function post({ isUrgent, ...letter }: Letter) {
    const mail: TeamMailboxMessage = {
      id: randomUUID(),
      msg_type: 'message',
      summary: '',
      files: [],
      ...letter,
      read: false,
      created_at: stamp(),
    };
    const { from_agent_id: from, to_agent_id: to } = mail;
    const kindFor = (id: string) => {
      if (from === TEAM_USER_ID) return isUrgent ? 'urgent' : 'user';
      return store.findSlot(id)?.role === 'lead' ? 'report' : 'member';
    };
    const events = progress.slots
      .filter(({ id }) => (to === TEAM_EVERYONE_ID ? id !== from : id === to))
      .map(({ id }): TeamEvent => ({ type: 'mail', slotId: id, entry: { mailId: mail.id, kind: kindFor(id) } }));
    return { mail, events };
  }

  /** Answers the run that is active, or that has just ended. */
  function commit({ events = [], letters = [], tasks = [], write }: Entry): TeamRun | undefined {
    const before = progress;
    const posted = letters.map(post);
    const next = advance(before, [...events, ...posted.flatMap((each) => each.events)], randomUUID());
    const { progress: after, endedRun } = next;
    const mails = [...posted.map(({ mail }) => mail), ...listSettledMail(before, after)];

    parts.database.transaction(() => {
      write?.(after);
      for (const task of tasks) store.saveTask(team_id, task);
      for (const mail of mails) store.saveMail(team_id, mail);
      for (const slot of after.slots) if (!before.slots.includes(slot)) store.saveWork(toStoredWork(slot));
      if (after.run !== before.run) store.saveRun(team_id, after.run);
    });
    progress = after;

    for (const task of tasks) broadcast('team.taskChanged', { team_id, task });
    for (const message of mails) broadcast('team.mailboxChanged', { team_id, message });
    const conversationOf = (slotId: string) => store.findSlot(slotId)?.conversation_id ?? '';
    announceChange(broadcast, { team_id, before, after, endedRun, conversationOf });
    if (endedRun?.cut === 'round_limit') tellRoundLimit(endedRun.automaticTurns);
    for (const step of next.steps) perform(step);

    const run = after.run ?? endedRun;
    return run && describeRun(team_id, after, run);
  }

  /**
   * For what has happened already and is told only once: else its member would be at work for ever. With a full disk it
   * is written as soon as there is room, in its order.
   */
  function note(write: () => void): void {
    if (unwritten.length === 0) {
      try {
        write();
        return;
      } catch (error) {
        if (!findDiskFailure(error)) throw error;
        setTimeout(catchUp, ROOM_CHECK_MS).unref();
      }
    }
    unwritten.push(write);
  }

  function catchUp(): void {
    if (isClosed()) return;
    for (let [next] = unwritten; next; [next] = unwritten) {
      try {
        next();
      } catch (error) {
        if (findDiskFailure(error)) {
          setTimeout(catchUp, ROOM_CHECK_MS).unref();
          return;
        }
        console.error('[teams] What happened on a full disk could not be written down:', error);
      }
      unwritten.shift();
    }
  }

  /** Mail to everyone is read when nobody is left who waits for it. */
  function listSettledMail(before: Progress, after: Progress): TeamMailboxMessage[] {
    const listWaiting = ({ slots }: Progress) =>
      new Set(slots.flatMap(({ queue }) => queue.map(({ mailId }) => mailId)));
    const taken = new Set(after.slots.flatMap(({ turn }) => turn?.entries.map(({ mailId }) => mailId) ?? []));
    return [...listWaiting(before).difference(listWaiting(after))]
      .flatMap((id) => store.findMail(team_id, id) ?? [])
      .map((mail) => {
        const isRead = taken.has(mail.id) || mail.to_agent_id === TEAM_EVERYONE_ID;
        return { ...mail, ...(isRead ? { read: true } : { is_dropped: true }) };
      });
  }

  function tellRoundLimit(turns: number): void {
    const leader = store.listSlots(team_id).find(({ role }) => role === 'lead');
    if (leader) showNotice(parts, leader.conversation_id, { kind: 'round_limit', turns });
  }

  return {
    commit,
    note,
    stamp,
    record(...events: TeamEvent[]): void {
      commit({ events });
    },
    get: () => progress,
    findSlot: (slotId: string) => progress.slots.find(({ id }) => id === slotId),
  };
}
