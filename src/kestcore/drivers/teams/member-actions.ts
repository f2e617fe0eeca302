/*
 * Carries out what a user can ask of one team member, with every action bound to the slot given
 * once at creation. The ids come from that slot, but the member's present state is read from the
 * ledger. Mail and held work change only through ledger events, while context, options, mode and
 * model go to the session or the stored conversation. Some actions start the agent first, others
 * refuse unless it is in a fitting state, and mode and model changes are stored for later if no
 * agent runs.
 */
import { randomUUID } from 'node:crypto';
import type { FileRef } from '../../../common/records/file.ts';
import { type MemberAvailability, TEAM_ERROR_CODES, TEAM_USER_ID } from '../../../common/records/team.ts';
import { ApiError } from '../../base/errors.ts';
import { findModeOption } from '../../data/agents/modes.ts';
import type { StoredSlot } from '../../data/teams/store.ts';
import type { Engine } from './engine.ts';
import { findProviderModel, followMode } from './members.ts';
import type { TeamParts } from './parts.ts';
import { isFromUser, listHeld } from './progress.ts';
import { describeAvailability } from './reports.ts';
import { showNotice } from './rows.ts';

export interface UserMail {
  content: string;
  files?: (FileRef | string)[];
  /** The sender's own name for it, which is taken once. */
  msg_id?: string;
  /**
   * Cancels the member's running turn and is read before anything else in its queue; the leader
   * takes none.
   */
  isUrgent?: boolean;
}

/** What the user can do to one member. */
export function createMemberActions(parts: TeamParts, { ledger, runtimes }: Engine, slot: StoredSlot) {
  const { agents, conversations, sessions } = parts;
  const { slot_id: slotId, conversation_id: conversationId } = slot;
  // Read anew at each call, because the runtime can change during any await.
  const getRuntime = () => ledger.findSlot(slotId)?.runtime;
  /** True also while a turn starts the agent anew. What is only stored for the next start would then come too late. */
  const hasAgent = () => sessions.describe(conversationId).runtime.has_task;

  // Throws only for the states that the caller lists, so a busy member still accepts mail but not
  // a restart. A slot that the ledger no longer holds counts as removing.
  function refuseIf(...refused: Exclude<MemberAvailability, 'ready'>[]): void {
    const work = ledger.findSlot(slotId);
    const availability = work ? describeAvailability(ledger.get(), work) : 'removing';
    const reason = refused.find((candidate) => candidate === availability);
    if (reason) throw new ApiError(TEAM_ERROR_CODES[reason], `The member is not ready: ${reason}`);
  }

  // Success is judged by the runtime in the ledger after the wake, so a start that ended in any
  // other state becomes an error here, with the recorded reason if there is one.
  async function wakeOrThrow(start?: (conversationId: string) => Promise<unknown>): Promise<void> {
    await runtimes.wake(slot, start);
    if (getRuntime() === 'ready') return;
    throw new ApiError('TEAM_MEMBER_RUNTIME_FAILED', ledger.findSlot(slotId)?.runtimeError ?? 'The member is stopped');
  }

  async function attach(): Promise<void> {
    refuseIf('removing');
    await runtimes.awaitStop();
    // Another member that cannot start is no reason to refuse this one.
    runtimes.startInBackground();
    if (getRuntime() !== 'ready') await wakeOrThrow();
  }

  // The id serves both the mail and the message in the conversation, which makes a repeated send
  // harmless: it finds the id and answers an empty object instead of queueing twice.
  async function send({ content, files = [], msg_id: id = randomUUID(), isUrgent }: UserMail) {
    const isTaken = () => parts.messages.find(conversationId, id) !== undefined;
    if (isTaken()) return {};
    // Two references that resolve to the same path are attached once.
    const paths = [...new Set(await Promise.all(files.map(parts.files.resolve)))];
    if (content.trim() === '' && paths.length === 0) throw new ApiError('BAD_REQUEST', 'The message is empty');
    if (isUrgent && slot.role === 'lead') throw new ApiError('BAD_REQUEST', 'The leader cannot be interrupted');
    runtimes.startInBackground();
    refuseIf('removing', 'session_stopped');
    // The message may have been sent again meanwhile.
    if (isTaken()) return {};
    // Nothing is awaited between the second check of the id and this commit, so no other send can
    // take the id in between.
    const run = ledger.commit({
      letters: [{ id, from_agent_id: TEAM_USER_ID, to_agent_id: slotId, content, files: paths, isUrgent }],
      // Runs inside the ledger's transaction, so the waiting message and the queue entry are
      // stored together or not at all.
      write: () => sessions.showWaiting(conversationId, { id, text: content, paths }),
    });
    return { run };
  }

  /** Lets go on what has been held back since the user stopped the member. */
  function releaseHeld(): void {
    runtimes.startInBackground();
    ledger.record({ type: 'releaseHeld', slotId });
  }

  function dropHeld(): void {
    const work = ledger.findSlot(slotId);
    if (!work) return;
    // Listed before the commit, which empties these entries from the queue. Only the user's own
    // messages were shown as waiting: with held mail 2 from the user and m from a teammate, both
    // leave the queue but only 2 is marked in the conversation.
    const dropped = listHeld(work).filter(isFromUser);
    ledger.commit({
      events: [{ type: 'dropHeld', slotId }],
      write() {
        for (const { mailId } of dropped) sessions.showDropped(conversationId, mailId);
      },
    });
  }

  // Dormant and failed are not refused, so this can also bring back a member whose start failed.
  async function restart(): Promise<void> {
    refuseIf('session_stopped', 'removing', 'initializing', 'busy');
    await wakeOrThrow(sessions.restart);
  }

  async function resetContext() {
    if (slot.role === 'lead')
      throw new ApiError(TEAM_ERROR_CODES.leader_not_targetable, 'The leader keeps its context');
    // Unlike a restart, this also refuses dormant and failed members: only a running agent that is
    // idle can be reset.
    refuseIf('session_stopped', 'removing', 'initializing', 'busy', 'dormant', 'failed');
    let isReset = false;
    await runtimes.wake(slot, async () => {
      await sessions.reset(conversationId);
      conversations.patchExtra(conversationId, { context_reset_at: parts.messages.timeOfNext(conversationId) });
      // Set before the new start, so that the answer tells the two apart: a context that was reset
      // while the member did not become ready gives completed with failed.
      isReset = true;
      await sessions.ensure(conversationId);
    });
    const runtime_status = getRuntime() === 'ready' ? 'ready' : 'failed';
    if (isReset) showNotice(parts, conversationId, { kind: 'context_reset', member_name: slot.name, runtime_status });
    return { reset_status: isReset ? 'completed' : 'not_applied', runtime_status };
  }

  /** Looking neither wakes a member nor waits for it: a browser has only six connections for all panes. */
  async function listOptions() {
    return getRuntime() === 'ready' ? sessions.ensure(conversationId) : {};
  }

  async function setOption(optionId: string, value: string) {
    await attach();
    return sessions.setOption(conversationId, optionId, value);
  }

  // Waits for a start in progress, so that the choice between the live agent and the stored
  // setting is made on a settled state. When followMode answers nothing, the member keeps its
  // mode.
  async function adoptMode(mode: string): Promise<void> {
    await runtimes.awaitStart(slotId);
    if (hasAgent()) {
      const option = findModeOption((await sessions.ensure(conversationId)).config_options);
      const next = option && followMode(option, mode, option.current_value);
      if (next) await sessions.setOption(conversationId, option.id, next);
      return;
    }
    const { agentId } = conversations.getLaunchable(conversationId).launch;
    const { session_mode } = conversations.get(conversationId).extra;
    const next = followMode(findModeOption(agents.find(agentId)?.config_options), mode, session_mode);
    if (next) conversations.patchExtra(conversationId, { session_mode: next });
  }

  async function setModel(model: string): Promise<void> {
    const { type, model: current } = conversations.get(conversationId);
    if (type === 'kestrix') {
      const found = findProviderModel(parts, model, current?.provider_id);
      // The lookup falls back to some other chat model when the name is unknown, so the names are
      // compared to refuse that substitute.
      if (found?.model !== model) throw new ApiError('NOT_FOUND', `No provider has the model "${model}"`);
      conversations.update(conversationId, { model: found, name_source: 'auto', merge_extra: true });
      return;
    }
    // With no agent, or one that offers no model option, the list yields nothing and the model is
    // recorded with the conversation instead.
    const options = hasAgent() ? (await sessions.ensure(conversationId)).config_options : [];
    const option = options.find(({ category }) => category === 'model');
    if (option) await sessions.setOption(conversationId, option.id, model);
    else conversations.recordChoices(conversationId, { model });
  }

  return { attach, send, releaseHeld, dropHeld, restart, resetContext, listOptions, setOption, adoptMode, setModel };
}
