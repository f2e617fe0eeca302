/*
 * Keeps the teams of the signed-in user: it creates, changes, archives and deletes them, and
 * passes work for their agents on to one engine per team. Stored rows hold the lasting state,
 * while an engine's ledger holds the run, the queues and the state of each member, so descriptions
 * for a window are put together from both. Requests come in through the returned object, which
 * first checks the team's owner; work that may start agents also checks that the team is not
 * archived. Events of sessions and conversations come in through listeners, which find the team by
 * conversation. Changes to a team or its members are stored first and then broadcast, so a window
 * that reloads on the message reads the new state.
 */
import { randomUUID } from 'node:crypto';
import type { TeamActivityPage, TeamRunState } from '../../../common/records/team.ts';
import { ApiError } from '../../base/errors.ts';
import type { ActivityQuery, StoredSlot, StoredTeam } from '../../data/teams/store.ts';
import { createEngine, type Engine } from './engine.ts';
import type { Entry } from './ledger.ts';
import { createMemberActions } from './member-actions.ts';
import { createMember, type MemberRequest, requireAssistant, type TeamRequest, titleOf } from './members.ts';
import type { TeamParts } from './parts.ts';
import { isFromUser } from './progress.ts';
import { describeAvailability, describeRun, describeStatus, describeWork } from './reports.ts';
import { describeRole } from './wording.ts';

export type TeamService = ReturnType<typeof startTeamService>;

export interface TeamHelpers {
  /**
   * Called for each slot of a removed team, and for a leaving member before its agent is parked.
   */
  revokeTools(slotId: string): void;
  /** Deletes the scheduled tasks of a conversation. */
  dropTasks(conversationId: string): Promise<void>;
}

/** Methods that take a team's id throw NOT_FOUND unless it is one of the signed-in user's. */
export function startTeamService(parts: TeamParts & TeamHelpers) {
  const { auth, broadcast, conversations, database, sessions, store } = parts;
  // Filled on first use and emptied only by `remove`. The listeners and the requests must share
  // one engine per team, or they would record into different ledgers.
  const engines = new Map<string, Engine>();

  // Someone else's team gives the same error as a missing one, so an answer does not reveal that
  // the id exists. A missing team has no `user_id` to match and fails in the same comparison.
  function requireTeam(id: string): StoredTeam {
    const team = store.find(id);
    if (team?.user_id !== auth.getUser().id) throw new ApiError('NOT_FOUND', 'There is no such team');
    return team;
  }

  // The owner of the team is checked before its slots are read. The search stays within this team,
  // so a slot id from another team is not found.
  function requireSlot(teamId: string, isWanted: (slot: StoredSlot) => boolean): StoredSlot {
    const slot = store.listSlots(requireTeam(teamId).id).find(isWanted);
    if (!slot) throw new ApiError('NOT_FOUND', 'There is no such member in this team');
    return slot;
  }

  // Checks neither owner nor archive. Callers that act on a request go through `requireTeam` or
  // `enter` first; the listeners and `resumeCutOffRuns` come here directly.
  function engineOf(teamId: string): Engine {
    const engine = engines.get(teamId) ?? createEngine(parts, teamId);
    engines.set(teamId, engine);
    return engine;
  }

  /** For work that may start agents. */
  function enter(teamId: string): Engine {
    if (requireTeam(teamId).archived_at === null) return engineOf(teamId);
    throw new ApiError(
      'CONVERSATION_ARCHIVED',
      'This team is archived. To go on, restore it in Settings, under Archived conversations.',
    );
  }

  const slotById = (teamId: string, id: string) => requireSlot(teamId, ({ slot_id }) => slot_id === id);
  const leaderOf = (teamId: string) => requireSlot(teamId, ({ role }) => role === 'lead');
  // Goes through `enter`, so an archived team hands out no member actions.
  const actOn = (slot: StoredSlot) => createMemberActions(parts, enter(slot.team_id), slot);

  function describeSlot({ team_id, slot_id, conversation_id, role, name }: StoredSlot) {
    const { ledger } = engineOf(team_id);
    // A slot that is stored but that the ledger does not know has no work. It is then shown as
    // `removing`, with no status.
    const work = ledger.findSlot(slot_id);
    const { assistant, type, model, extra, runtime } = conversations.get(conversation_id);
    const availability = work ? describeAvailability(ledger.get(), work) : 'removing';
    return {
      slot_id,
      conversation_id,
      role,
      assistant_name: name,
      assistant_id: assistant?.id,
      assistant_backend: extra.backend ?? type,
      icon: assistant?.avatar,
      model: model?.model ?? extra.current_model_id,
      status: work && describeStatus(work),
      pending_confirmations: runtime?.pending_confirmations ?? 0,
      context_reset: {
        supported: role !== 'lead',
        availability: role === 'lead' ? 'leader_not_targetable' : availability,
      },
    };
  }

  // Null columns become undefined, so they are absent from the description once it is turned into
  // JSON.
  function describe({ archived_at, session_mode, ...team }: StoredTeam) {
    const assistants = store.listSlots(team.id).map(describeSlot);
    const leader_assistant_id = assistants.find(({ role }) => role === 'lead')?.assistant_id;
    return {
      ...team,
      session_mode: session_mode ?? undefined,
      archived_at: archived_at ?? undefined,
      workspace_mode: 'shared',
      leader_assistant_id,
      assistants,
    };
  }

  // Reads the row again and lays the changes over it, so a caller cannot write back an old copy.
  // With `{}` it only moves `updated_at` and tells the windows to reload, which is how changes to
  // members are announced.
  function update(team_id: string, changes: Partial<StoredTeam>): void {
    store.save({ ...requireTeam(team_id), ...changes, updated_at: Date.now() });
    broadcast('team.listChanged', { team_id });
  }

  // The title is built from the stored team, so a new team name must be saved before this runs.
  // The member's name comes from the slot that is passed in.
  function retitle(slots: readonly StoredSlot[]): void {
    for (const { team_id, conversation_id, name } of slots) {
      conversations.update(conversation_id, {
        name: titleOf(requireTeam(team_id), name),
        name_source: 'user',
        merge_extra: true,
      });
    }
  }

  async function create({ id = randomUUID(), name, agents, workspace }: TeamRequest) {
    // All requests are checked before the first conversation is made, so a bad one among them
    // leaves nothing to clean up.
    for (const request of agents) requireAssistant(parts, request);
    if (agents.filter(({ role }) => role === 'lead').length !== 1) {
      throw new ApiError('BAD_REQUEST', 'A team needs exactly one leader');
    }
    const team = { id, name, session_mode: null };
    const slots: StoredSlot[] = [];
    try {
      for (const request of agents) {
        // One after the other, because each later member is placed beside the first one's
        // conversation. For the first, `besideId` is undefined. A failure at the third member
        // leaves two slots in the list, and the catch below removes their conversations.
        slots.push(await createMember(parts, { team, workspace, besideId: slots[0]?.conversation_id }, request));
      }
      // Not sooner: the same request may have been sent twice, and both may be under way.
      if (store.find(id)) throw new ApiError('CONFLICT', 'A team with this id exists');
    } catch (error) {
      await removeConversations(slots);
      throw error;
    }
    const now = Date.now();
    // The folder is read back from the first conversation, since the request may name none.
    // Exactly one leader was required above, so there is a first slot.
    const folder = conversations.getPlaced(slots[0]?.conversation_id ?? '').workspace;
    const stored = { ...team, user_id: auth.getUser().id, workspace: folder, created_at: now, updated_at: now };
    // Team and slots are stored together or not at all. Nothing is awaited between the check for
    // the id and this point, so a second request with the same id cannot slip in between.
    database.transaction(() => {
      store.save({ ...stored, archived_at: null });
      for (const slot of slots) store.saveSlot(slot);
    });
    broadcast('team.created', { team_id: team.id });
    return describe(requireTeam(team.id));
  }

  /** The leader's last. A file that was attached there stays for as long as a member's chat names it. */
  async function removeConversations(slots: readonly StoredSlot[]): Promise<void> {
    for (const { conversation_id } of slots.toReversed()) {
      // A conversation may already be gone, and is then passed over.
      if (conversations.find(conversation_id)) await conversations.remove(conversation_id);
    }
  }

  async function remove(team_id: string, exceptSlotId?: string): Promise<void> {
    // Archived first, so that nothing starts it again while its agents end.
    await setArchived(team_id, true);
    // Read before the team is removed, because revoking the tools and removing the conversations
    // still need them.
    const slots = store.listSlots(team_id);
    engines.get(team_id)?.close();
    engines.delete(team_id);
    store.remove(team_id);
    for (const { slot_id } of slots) parts.revokeTools(slot_id);
    broadcast('team.removed', { team_id });
    // The excepted slot is the leader's when its conversation is already being removed and that
    // has set this off. Removing it here as well would do so twice.
    await removeConversations(slots.filter(({ slot_id }) => slot_id !== exceptSlotId));
  }

  async function setArchived(teamId: string, isArchived: boolean): Promise<void> {
    update(teamId, { archived_at: isArchived ? Date.now() : null });
    // Not `enter`, which would throw here: when archiving, the row above already says archived.
    const { ledger, runtimes } = engineOf(teamId);
    // Who restores it, perhaps after months, decides about what still waits.
    if (isArchived) ledger.record({ type: 'cancelRun' });
    const stopping = isArchived ? runtimes.stopSession() : undefined;
    // An archived conversation takes no message, which also holds the scheduled tasks of the members back.
    const slots = store.listSlots(teamId);
    // The stop was started above and is awaited here together with the conversations, so the
    // promise settles only after the agents' stop as well.
    await Promise.all([stopping, ...slots.map((slot) => conversations.setArchived(slot.conversation_id, isArchived))]);
  }

  /** A window that may have to look for the member gives it an id. */
  async function addMember(team_id: string, request: MemberRequest, slot_id: string = randomUUID()) {
    if (request.role === 'lead') throw new ApiError('BAD_REQUEST', 'The team has a leader');
    const { ledger, runtimes } = enter(team_id);
    const place = { team: requireTeam(team_id), besideId: leaderOf(team_id).conversation_id };
    // The caller's id replaces the one that `createMember` gave, so the window can find the member
    // under the id it chose.
    const slot = { ...(await createMember(parts, place, request)), slot_id };
    try {
      // Another window may have archived or deleted the team meanwhile, or the same request may have been sent twice.
      enter(team_id);
      // These checks come after the await, since the state seen before it may be out of date. On
      // failure the new conversation is removed, as no slot refers to it yet.
      if (store.findSlot(slot_id)) throw new ApiError('CONFLICT', 'A member with this id exists');
    } catch (error) {
      await removeConversations([slot]);
      throw error;
    }
    // The event and the row travel in one entry, so that the ledger and the stored slots name the
    // same members.
    ledger.commit({ events: [{ type: 'joined', slotId: slot.slot_id }], write: () => store.saveSlot(slot) });
    update(team_id, {});
    broadcast('team.agentSpawned', { team_id, slot_id: slot.slot_id });
    // Not awaited: the caller gets its description without waiting for the agent to start. In a
    // stopped session the member stays asleep.
    if (ledger.get().session !== 'stopped') void runtimes.wake(slot);
    return describeSlot(slot);
  }

  /** The member leaves, because the user wants so or its conversation is about to go. No team outlives its leader's. */
  async function dismiss(slot: StoredSlot): Promise<void> {
    const { team_id, slot_id: slotId } = slot;
    // Only the removal of the leader's conversation leads here, as `removeMember` refuses a
    // leader. That conversation is left to whoever is removing it.
    if (slot.role === 'lead') return remove(team_id, slotId);
    const { ledger, runtimes } = engineOf(team_id);
    parts.revokeTools(slotId);
    // Recorded before the wait for the agent to stop, so the ledger already knows during that time
    // that the member is leaving.
    ledger.record({ type: 'removing', slotId });
    await runtimes.park(slot);
    ledger.record({ type: 'runtime', slotId, status: 'dormant' });
    // Read after the agent is parked, since the queue may change during the wait, and before
    // `left` takes the member out. Only the user's own messages are marked as dropped in the chat.
    const unread = ledger.findSlot(slotId)?.queue.filter(isFromUser) ?? [];
    ledger.commit({
      events: [{ type: 'left', slotId }],
      write() {
        store.removeSlot(slotId);
        for (const { mailId } of unread) sessions.showDropped(slot.conversation_id, mailId);
      },
    });
    update(team_id, {});
    broadcast('team.agentRemoved', { team_id, slot_id: slotId });
  }

  // The caller names the run it means. A late click meant for run A therefore throws when run B
  // has begun, instead of stopping B.
  function requireRun(teamId: string, runId: string) {
    const { ledger } = enter(teamId);
    const { run } = ledger.get();
    if (!run) throw new ApiError('BAD_REQUEST', 'There is no active team run to pause');
    if (run.id !== runId) throw new ApiError('BAD_REQUEST', `The run ${runId} is not active`);
    return ledger;
  }

  // Does nothing for a conversation that belongs to no team. The result of `act` is returned, so
  // whoever raised the event can wait for a promise such as that of `dismiss`.
  function withMember(conversationId: string, act: (engine: Engine, slot: StoredSlot) => unknown): unknown {
    const slot = store.findSlotOf(conversationId);
    return slot && act(engineOf(slot.team_id), slot);
  }

  // Each registration gives back a function that ends it; `stop` calls them all.
  const stopListening = [
    sessions.onFrame(({ type, conversation_id, turn_id }) => {
      if (type !== 'start' || !turn_id) return;
      withMember(conversation_id, ({ ledger, noteStart }, slot) => {
        // Taken when the frame arrives, not when the ledger gets round to the callback.
        const atMs = Date.now();
        ledger.note(() => noteStart(slot, turn_id, atMs));
      });
    }),
    sessions.onTurnEnded((end) =>
      withMember(end.conversationId, ({ ledger, noteEnd }, slot) => ledger.note(() => noteEnd(slot, end))),
    ),
    sessions.onAgentStopped((id) => withMember(id, (engine, slot) => engine.noteAgentStopped(slot))),
    sessions.onRequest(({ conversationId }) =>
      withMember(conversationId, (_engine, { team_id }) => broadcast('team.listChanged', { team_id })),
    ),
    sessions.onCancelAll(() => {
      for (const { ledger } of engines.values()) if (ledger.get().run) ledger.record({ type: 'cancelRun' });
    }),
    conversations.onWillRemove(({ id }) => withMember(id, (_engine, slot) => dismiss(slot))),
  ];

  return {
    create,
    setArchived,
    addMember,
    // Wrapped so that callers cannot pass `exceptSlotId`.
    remove: (id: string) => remove(id),
    list: () => store.list(auth.getUser().id, false).map(describe),
    get: (id: string) => describe(requireTeam(id)),
    describeRole: (slot: StoredSlot) => describeRole(requireTeam(slot.team_id), slot),

    ensureSession: (id: string) => enter(id).runtimes.ensureSession(),
    stopSession: (id: string) => enter(id).runtimes.stopSession(),
    commit: (id: string, entry: Entry) => enter(id).ledger.commit(entry),
    stamp: (id: string) => enter(id).ledger.stamp(),
    leader: (id: string) => actOn(leaderOf(id)),
    member: (id: string, slotId: string) => actOn(slotById(id, slotId)),
    memberOf: (id: string, conversationId: string) =>
      actOn(requireSlot(id, ({ conversation_id }) => conversation_id === conversationId)),

    rename(team_id: string, name: string): void {
      // Before `retitle`, which reads the team's name from the store.
      update(team_id, { name });
      retitle(store.listSlots(team_id));
      broadcast('team.renamed', { team_id });
    },

    renameMember(team_id: string, slot_id: string, name: string): void {
      const slot = { ...slotById(team_id, slot_id), name };
      store.saveSlot(slot);
      retitle([slot]);
      update(team_id, {});
      broadcast('team.agentRenamed', { team_id, slot_id });
    },

    async removeMember(id: string, slotId: string): Promise<void> {
      const slot = slotById(id, slotId);
      // `dismiss` would delete the whole team for a leader.
      if (slot.role === 'lead') throw new ApiError('BAD_REQUEST', 'The leader cannot be removed');
      // Comes first, while the conversation still belongs to the team: the agent is parked and the
      // slot is gone before the conversation is changed. For an ordinary member `dismiss` keeps
      // the conversation.
      await dismiss(slot);
      // A member's scheduled tasks were orders for the team.
      await parts.dropTasks(slot.conversation_id);
      // What the member wrote is the user's. It becomes an ordinary conversation.
      conversations.patchExtra(slot.conversation_id, { team_id: undefined, teamId: undefined });
      await conversations.setArchived(slot.conversation_id, true);
    },

    async removeArchived(id: string): Promise<void> {
      if (requireTeam(id).archived_at === null) throw new ApiError('CONFLICT', 'The team is not archived');
      await remove(id);
    },

    async setMode(id: string, mode: string): Promise<void> {
      // Stored first, then taken over by all members side by side, the leader included.
      update(id, { session_mode: mode });
      await Promise.all(store.listSlots(id).map((slot) => actOn(slot).adoptMode(mode)));
    },

    renewLease(id: string): void {
      for (const { conversation_id } of store.listSlots(requireTeam(id).id)) sessions.renewLease(conversation_id);
    },

    getRunState(id: string): TeamRunState {
      // Not `enter`, so the state of an archived team can be read too.
      const progress = engineOf(requireTeam(id).id).ledger.get();
      return {
        active_run: progress.run ? describeRun(id, progress, progress.run) : null,
        slot_rezu: progress.slots.map((slot) => describeWork(progress, slot)),
      };
    },

    haltMember: (id: string, runId: string, slotId: string, type: 'pause' | 'cancelTurn') =>
      requireRun(id, runId).record({ type, slotId: slotById(id, slotId).slot_id }),

    // With a slot id only that member is paused and the run goes on; without one the whole run is
    // cancelled.
    cancelRun: (id: string, runId: string, slotId?: string | null) =>
      requireRun(id, runId).record(
        slotId ? { type: 'pause', slotId: slotById(id, slotId).slot_id } : { type: 'cancelRun' },
      ),

    listMail: (id: string, limit: number) => store.listMail(requireTeam(id).id, limit),

    /** Those that are asked for by id include the deleted. */
    listTasks(id: string, { ids, limit }: { ids?: string; limit: number }) {
      requireTeam(id);
      // Keeps the order of the ids and leaves out unknown ones: for `a,b`, where only `b` exists,
      // the result holds `b` alone. The limit does not apply here.
      if (ids) return ids.split(',').flatMap((taskId) => store.findTask(id, taskId) ?? []);
      return store.listTasks(id, limit).filter(({ status }) => status !== 'deleted');
    },

    listActivity(id: string, query: ActivityQuery): TeamActivityPage {
      // Asks for one more than wanted, to learn whether another page follows. With a limit of 20,
      // 21 found rows give 20 items and a cursor from the 20th, at index 19; 20 or fewer give no
      // cursor.
      const found = store.listActivity(requireTeam(id).id, { ...query, limit: query.limit + 1 });
      const last = found.length > query.limit ? found[query.limit - 1] : undefined;
      const record = last && (last.kind === 'task' ? last.task : last.message);
      // Carries the id beside the time, since two records may have been created at the same
      // moment.
      const next_cursor = record ? { ts: record.created_at, id: record.id } : null;
      return { items: found.slice(0, query.limit), next_cursor, has_more: next_cursor !== null };
    },

    resumeCutOffRuns(): void {
      // Runs for no particular user, so it skips the owner check and takes the engine directly.
      for (const { id } of store.listCutOff()) engineOf(id).runtimes.startInBackground();
    },

    stop(): void {
      // Before the engines close, so that no event reaches a closed engine or creates a new one.
      for (const stop of stopListening) stop();
      for (const engine of engines.values()) engine.close();
    },
  };
}
