import { TEAM_USER_ID } from '../../../common/records/team.ts';
import { textOf } from '../../data/messages/service.ts';
import type { QueueEntry, StoredSlot } from '../../data/teams/store.ts';
import type { TurnEnd } from '../../running/sessions/service.ts';
import { createLedger, type Letter } from './ledger.ts';
import type { TeamParts } from './parts.ts';
import { isFromUser, type Step } from './progress.ts';
import { showTeammateRow } from './rows.ts';
import { createRuntimes } from './runtimes.ts';
import { describeMail, describeMembers, describeTurnEnd, RESUME_TEXT } from './wording.ts';

const FORMER_MEMBER = 'A former member';

const reportStep = (error: unknown) => console.error('[teams] A step could not be carried out:', error);

export type Engine = ReturnType<typeof createEngine>;

/** Runs one team: carries out the steps that its progress asks for, and reports the turns of its members back. */
export function createEngine(parts: TeamParts, teamId: string) {
  const { conversations, messages, sessions, store } = parts;
  let isClosed = false;
  const ledger = createLedger(parts, teamId, perform, () => isClosed);
  const runtimes = createRuntimes(parts, teamId, ledger, () => isClosed);
  /** By slot: the list of members as its agent last heard it. */
  const toldMembers = new Map<string, string>();

  const readMail = (entries: readonly QueueEntry[]) =>
    entries.flatMap(({ mailId }) => store.findMail(teamId, mailId) ?? []);
  const nameOf = (slotId: string) => store.findSlot(slotId)?.name ?? FORMER_MEMBER;

  function perform(step: Step): void {
    const slot = store.findSlot(step.slotId);
    if (!slot) return;
    if (step.type === 'beginTurn') beginTurn(slot, step.entries).catch(reportStep);
    else if (step.type === 'wake') runtimes.wake(slot).catch(reportStep);
    else cancelTurn(slot);
  }

  /** A turn that has no id yet is cancelled as soon as it has one. */
  function cancelTurn({ slot_id, conversation_id }: StoredSlot): void {
    const turnId = ledger.findSlot(slot_id)?.turn?.id;
    if (turnId) sessions.cancel(conversation_id, turnId);
  }

  async function beginTurn(slot: StoredSlot, chosen: readonly QueueEntry[]): Promise<void> {
    const slotId = slot.slot_id;
    const orders = chosen.filter(isFromUser);
    // Agents know a command only at the very start of a prompt.
    const entries = readMail(orders).some(({ content }) => content.startsWith('/')) ? orders : chosen;
    const mails = readMail(entries);
    const texts = mails.map((mail) => describeMail(mail, nameOf(mail.from_agent_id)));
    const content = texts.length > 0 ? texts.join('\n\n') : RESUME_TEXT;
    const members = describeMembers(store.listSlots(teamId), slotId);
    const tellsMembers = toldMembers.get(slotId) !== members && !content.startsWith('/');
    try {
      const { turn_id } = await sessions.send(slot.conversation_id, {
        content,
        files: mails.flatMap(({ files }) => files),
        guidance: tellsMembers ? members : undefined,
        origin: 'teammate',
        hasOwnRows: true,
      });
      if (tellsMembers) toldMembers.set(slotId, members);
      if (!isClosed) ledger.note(() => ledger.record({ type: 'turnOpened', slotId, turnId: turn_id, entries }));
    } catch (error) {
      if (!isClosed && store.findSlot(slotId)) noteRefusal(slot, error);
    }
  }

  function noteRefusal(slot: StoredSlot, error: unknown): void {
    const slotId = slot.slot_id;
    const turnId = sessions.describe(slot.conversation_id).runtime.turn_id;
    // Somebody else was quicker. The mail waits for the end of that turn.
    if (turnId) {
      ledger.note(() => ledger.record({ type: 'turnOpened', slotId, turnId, entries: [] }));
      return;
    }
    if (ledger.get().session !== 'stopped') runtimes.fail(slot, error instanceof Error ? error.message : String(error));
    ledger.note(() => ledger.record({ type: 'turnEnded', slotId }));
  }

  /** The agent gets the prompt in this very step, so this is when the mail counts as delivered. */
  function noteStart(slot: StoredSlot, turnId: string, atMs: number): void {
    const { slot_id: slotId, conversation_id } = slot;
    if (ledger.findSlot(slotId)?.turn?.id !== turnId) runtimes.startInBackground();
    ledger.commit({
      events: [
        { type: 'runtime', slotId, status: 'ready' },
        { type: 'turnStarted', slotId, turnId, atMs },
      ],
      write({ slots }) {
        for (const mail of readMail(slots.find(({ id }) => id === slotId)?.turn?.entries ?? [])) {
          if (mail.from_agent_id === TEAM_USER_ID) sessions.showTaken(conversation_id, mail.id, turnId);
          else if (mail.msg_type !== 'idle_notification') {
            const place = { conversation_id, backend_turn_id: turnId };
            showTeammateRow(parts, place, { content: mail.content, ...describeSender(mail.from_agent_id) });
          }
        }
      },
    });
  }

  function describeSender(slotId: string) {
    const senderConversationId = store.findSlot(slotId)?.conversation_id;
    const senderAgentType = senderConversationId && conversations.find(senderConversationId)?.extra.backend;
    return { senderName: nameOf(slotId), senderAgentType, senderConversationId };
  }

  function noteEnd(slot: StoredSlot, { turnId, outcome, nextTurnId }: TurnEnd): void {
    const { slot_id: slotId, conversation_id } = slot;
    const turn = ledger.findSlot(slotId)?.turn;
    if (turn?.id !== turnId) return;
    const wasStopped = turn.isCancelled || outcome.state === 'stopped';
    if (outcome.state !== 'ai_waiting_input') toldMembers.delete(slotId);

    // After a stop the user is in charge: a notice would only make the leader hand the work out again.
    const leader = store.listSlots(teamId).find(({ role }) => role === 'lead');
    const letters: Letter[] = [];
    if (leader && slot.role !== 'lead' && !wasStopped) {
      const last = messages.latest(conversation_id, 'text');
      const isOwn = last?.backend_turn_id === turnId && last.position === 'left' && !('senderName' in last.content);
      const content = describeTurnEnd(outcome, isOwn ? textOf(last) : '');
      letters.push({ from_agent_id: slotId, to_agent_id: leader.slot_id, msg_type: 'idle_notification', content });
    }
    // Within a turn an agent may have been lost, and started anew.
    const status = sessions.describe(conversation_id).runtime.has_task ? 'ready' : 'dormant';
    const hasFailed = outcome.state === 'error';
    ledger.commit({
      events: [
        { type: 'runtime', slotId, status },
        { type: 'turnEnded', slotId, hasFailed },
        // What the user wants instead of a refused step goes before all mail.
        ...(nextTurnId ? [{ type: 'turnOpened', slotId, turnId: nextTurnId, entries: [] } as const] : []),
      ],
      letters,
    });

    const mails = turn.entries.some(isFromUser) ? [] : readMail(turn.entries);
    const isDismissed = mails.at(-1)?.msg_type === 'shutdown_request' && !ledger.findSlot(slotId)?.turn;
    if (isDismissed) sessions.park(conversation_id).catch(reportStep);
  }

  function noteAgentStopped({ slot_id: slotId }: StoredSlot): void {
    toldMembers.delete(slotId);
    if (ledger.findSlot(slotId)?.runtime === 'ready') ledger.record({ type: 'runtime', slotId, status: 'dormant' });
  }

  return {
    ledger,
    runtimes,
    noteStart,
    noteEnd,
    noteAgentStopped,
    /** Nothing more is written, so that a quit leaves the team as a kill does: to go on at the next start. */
    close(): void {
      isClosed = true;
    },
  };
}
