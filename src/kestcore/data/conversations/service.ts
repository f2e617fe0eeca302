/*
 * Creates, changes, copies, lists and removes conversations. A new one is set up first, then
 * `insert` writes its record and launch within a transaction, and `announce` tells the windows
 * afterwards. Lasting state is in the store; memory holds the attached sessions, the removal
 * listeners and the ids that are being discarded. `attachSessions` belongs to the start: it
 * connects the running sessions and clears away conversations that were left half done.
 */
import { randomUUID } from 'node:crypto';
import type { ApiConversation, ConversationListChange } from '../../../common/records/conversation.ts';
import type { Database } from '../../base/database/database.ts';
import { ApiError } from '../../base/errors.ts';
import { createListeners } from '../../base/listeners.ts';
import type { Broadcast } from '../../base/realtime/events.ts';
import type { Secrets } from '../../base/secrets/service.ts';
import type { AssistantService } from '../assistants/service.ts';
import type { McpServers } from '../mcp/service.ts';
import type { MessageService } from '../messages/service.ts';
import type { ProjectService, Workspace } from '../projects/service.ts';
import type { SkillService } from '../skills/service.ts';
import type { Choices, ConversationService, Launch, LiveSessions, PlacedConversation } from './contract.ts';
import { formatCursor, type Place } from './cursor.ts';
import { cutName, inheritedExtra, withExtra } from './record.ts';
import type { Creation, Update } from './schemas.ts';
import { type Setup, type SetupParts, setUpConversation } from './setup.ts';
import { createConversationStore, type StoredConversation } from './store.ts';

export type { Choices, ConversationService, Launch, LaunchableConversation, LiveSessions } from './contract.ts';
export { cursorSchema, formatCursor, type Place, START } from './cursor.ts';

export interface EncodedPage {
  /** `ApiConversation` records as UTF-8 JSON, joined by commas. */
  items: Uint8Array;
  /**
   * Undefined on the last page; the route derives `has_more` from it.
   */
  nextCursor?: string;
}

interface CreationOptions {
  isUsersChoice?: boolean;
  /** A conversation whose workspace the new one shares, also when that is a temporary one. */
  besideId?: string;
}

/** With what the windows ask of conversations, beyond what sessions need. */
export interface Conversations extends ConversationService {
  /** What the user chose becomes the assistant's last used values; what a driver chose must not. */
  create(request: Creation, options?: CreationOptions): Promise<ApiConversation>;
  /** A conversation without messages that is set up as the given record says. */
  clone(record: Creation): Promise<ApiConversation>;
  update(id: string, update: Update): ApiConversation;
  setArchived(id: string, isArchived: boolean): Promise<void>;
  list(before: Place, limit: number): EncodedPage;
  /** The others that work in the same workspace. */
  listAssociated(id: string): ApiConversation[];
  projectOf(id: string): string;
  /** The deletion waits for the listener, before it ends the turn. Returns the function that ends the listening. */
  onWillRemove(listener: (conversation: ApiConversation) => unknown): () => void;
  /** Called once at the start, because sessions are made from this service. */
  attachSessions(sessions: LiveSessions): void;
}

export interface ConversationParts extends SetupParts {
  database: Database;
  secrets: Secrets;
  broadcast: Broadcast;
  messages: MessageService;
  projects: ProjectService;
  assistants: Pick<AssistantService, 'setUp' | 'remember'>;
  mcp: Pick<McpServers, 'forSession' | 'listInClear'>;
  uploads: { removeUnused(id: string, attached: readonly string[], isUsed: (name: string) => boolean): Promise<void> };
  skills: Pick<SkillService, 'forSession' | 'keepCopies' | 'inheritCopies' | 'dropCopies'>;
}

export function createConversationService(parts: ConversationParts): Conversations {
  const { database, messages, projects, assistants } = parts;
  const store = createConversationStore(database, parts.secrets);
  const removals = createListeners<ApiConversation>('the removal of a conversation');
  // Undefined until `attachSessions`, hence the optional calls: before that, no session is
  // described, told or released.
  let live: LiveSessions | undefined;

  /** These still lose their rows, and must not start another turn. */
  const leavingIds = new Set<string>();

  // An id in `leavingIds` counts as missing here although its row is still there. Code that asks
  // the store directly, such as `find` and `announce`, does see it.
  const requireStored = (id: string) => (leavingIds.has(id) ? undefined : store.find(id)) ?? noSuchConversation();
  const requireLaunch = (id: string) => store.findLaunch(id) ?? noSuchConversation();
  function getPlaced(id: string): PlacedConversation {
    const { record, archivedAt } = requireStored(id);
    return { conversation: record, workspace: record.extra.workspace, isArchived: archivedAt !== undefined };
  }

  /** An agent that was deleted and added again has another id; its conversations know it by its name. */
  function findAgentId({ agentId }: Launch, name: unknown): string {
    // The stored id wins while its agent exists. Otherwise a custom agent of the same name takes
    // over, but only if there is exactly one: with none or two of them the old id is returned, and
    // the caller finds no agent under it.
    if (parts.agents.find(agentId)) return agentId;
    const namesakes = parts.agents.list().filter((one) => one.agent_source === 'custom' && one.name === name);
    return (namesakes.length === 1 && namesakes[0]?.id) || agentId;
  }

  // The replacement id is handed out but not stored, so it is looked up anew at each call.
  function getLaunchable(id: string) {
    const placed = getPlaced(id);
    const launch = requireLaunch(id);
    return { ...placed, launch: { ...launch, agentId: findAgentId(launch, placed.conversation.extra.agent_name) } };
  }

  // What the live session reports lies over the stored fields; without sessions the spread adds
  // nothing.
  const get = (id: string) => ({ ...requireStored(id).record, ...live?.describe(id) });

  /** Windows put the record into their lists, so that none has to ask for it. */
  function announce(id: string, action: ConversationListChange['action'], stored = store.find(id)): void {
    // An archived conversation is sent as null just like a deleted one, so only `action` tells the
    // two apart.
    const conversation = stored && stored.archivedAt === undefined ? stored.record : null;
    parts.broadcast('conversation.listChanged', { conversation_id: id, action, conversation });
  }

  // Hands the saved state on, which spares `announce` from reading it again.
  function saveAndAnnounce(stored: StoredConversation): void {
    store.save(stored);
    announce(stored.record.id, 'updated', stored);
  }

  /** The time of use with which a conversation stands on top of the list, also after the clock went back. */
  const timeOfNext = () => Math.max(Date.now(), store.findNewestTime() + 1);

  // Needs a transaction around it, which the callers open, so that no record stands without its
  // launch. The workspace and its flags come from the opened workspace and override what
  // `fields.extra` says.
  function insert(id: string, fields: Setup['fields'], launch: Launch, workspace: Workspace): void {
    // This is the plain clock, while `modified_at` may lie ahead of it: if the newest stored time
    // is 2000 and the clock shows 1500, the conversation gets 2001.
    const created_at = Date.now();
    const extra = {
      ...fields.extra,
      workspace: workspace.path,
      is_temporary_workspace: workspace.isTemporary,
      custom_workspace: !workspace.isTemporary,
    };
    const name = cutName(fields.name);
    const record = {
      ...fields,
      id,
      name,
      project_id: workspace.projectId,
      created_at,
      modified_at: timeOfNext(),
      extra,
    };
    // Workspace, backend and agent are the same on both sides here; `withExtra` is needed to set
    // the pin and to leave out the session servers.
    store.save({ record: withExtra(record, extra), isNameProtected: false });
    store.saveLaunch(id, launch);
  }

  function workspaceOf(id: string): Workspace {
    const { project_id, extra } = requireStored(id).record;
    return { projectId: project_id, path: extra.workspace, isTemporary: extra.is_temporary_workspace === true };
  }

  /** A new conversation beside the original: same agent, same settings, same workspace. */
  function insertCopy(originalId: string, changes: Partial<Setup['fields']>): string {
    // `changes` replace the top fields, but their `extra` is laid over the inherited one. A fork
    // relies on this: `inheritedExtra` takes out the original's `fork`, and the new one is put in
    // after it.
    const { type, name, assistant, model, extra } = requireStored(originalId).record;
    const id = randomUUID();
    const fields = { type, name, assistant, model, ...changes, extra: { ...inheritedExtra(extra), ...changes.extra } };
    // The copy gets the original's workspace as it is, so both may share one temporary folder.
    insert(id, fields, requireLaunch(originalId), workspaceOf(originalId));
    parts.skills.inheritCopies(originalId, id);
    return id;
  }

  // The project is read first, while the row exists. Then the mark is set before anything is
  // deleted, so a backend that ends halfway finds the id among the unfinished at its next start.
  // Meanwhile `leavingIds` hides the conversation from `requireStored`. If clearing the messages
  // fails, the id is visible again, the error goes to the caller and no deletion is announced.
  async function discard(id: string): Promise<void> {
    const projectId = store.find(id)?.record.project_id;
    let attached: string[];
    leavingIds.add(id);
    try {
      store.markUnfinished(id);
      attached = await messages.clear(id);
      store.remove(id);
    } finally {
      leavingIds.delete(id);
    }
    announce(id, 'deleted');
    // The row has to be gone by now, because `isFileNamed` searches the store and could otherwise
    // find a file in the very conversation that is deleted.
    await Promise.all([
      projectId && projects.release(projectId),
      parts.skills.dropCopies(id),
      parts.uploads.removeUnused(id, attached, isFileNamed),
    ]);
  }

  /** A fork, another chat or a task may have it, too, or a tool server, whose variables no table holds in the clear. */
  function isFileNamed(name: string): boolean {
    // A function, so that the servers are listed only when neither messages nor conversations name
    // the file.
    const isServed = () => JSON.stringify(parts.mcp.listInClear()).includes(name);
    return messages.isNamed(name) || store.isFileNamed(name) || isServed();
  }

  async function create(
    request: Creation,
    { isUsersChoice = true, besideId }: CreationOptions = {},
  ): Promise<ApiConversation> {
    const folder = request.extra.workspace;
    // An unusable folder is refused here, before skills are copied or rows are written.
    if (folder) await projects.checkFolder(folder);
    const { fields, launch, choices } = await setUpConversation(parts, request);
    const id = request.id ?? randomUUID();
    // The id is looked up on both sides of the wait. The first look leaves the skill copies of an
    // existing conversation alone; the second catches a request that took the id meanwhile. From
    // there to the end of the transaction nothing waits, so no other request can come between.
    if (!store.find(id)) await parts.skills.keepCopies(id, launch.skills);
    if (store.find(id)) throw new ApiError('CONFLICT', 'A conversation with this id exists');
    database.transaction(() => {
      // The workspace of `besideId` goes before a given folder, and without either a temporary one
      // is opened.
      const shared = besideId === undefined ? undefined : workspaceOf(besideId);
      insert(id, fields, launch, shared ?? (folder ? projects.openFolder(folder) : projects.openTemporary()));
      const used = { ...choices, provider_id: fields.model?.provider_id };
      // A studio orders by itself and needs no tools, which the assistant's other chats do.
      if (fields.assistant && isUsersChoice && !request.extra.media_studio)
        assistants.remember(fields.assistant.id, launch.agentId, used);
    });
    // Comes after the transaction, so that windows do not hear of a conversation that could not be
    // stored.
    announce(id, 'created');
    return get(id);
  }

  // Merges the top level of `extra` only, and a key given as undefined overwrites the old value.
  // Changes to workspace, backend or agent id have no effect, as `withExtra` puts the stored ones
  // back. Windows are not told unless `announce` is set.
  function patchExtra(id: string, patch: Record<string, unknown>, options: { announce?: boolean } = {}): void {
    const stored = requireStored(id);
    store.save({ ...stored, record: withExtra(stored.record, { ...stored.record.extra, ...patch }) });
    if (options.announce) announce(id, 'updated');
  }

  function recordChoices(id: string, choices: Choices, { isUsersChoice = true } = {}): void {
    const launch = requireLaunch(id);
    // A choice that is missing keeps the launch's value: with `{ mode: 'yolo' }` alone, model and
    // thought level are written as they were. What the assistant remembers is taken from `choices`
    // instead, so that kept values do not pass for new wishes.
    const { model = launch.model, mode = launch.mode, thoughtLevel = launch.thoughtLevel } = choices;
    const { assistant, extra } = requireStored(id).record;
    database.transaction(() => {
      store.saveLaunch(id, { ...launch, model, mode, thoughtLevel });
      patchExtra(id, { current_model_id: model, session_mode: mode, thought_level: thoughtLevel });
      // Members take over their leader's mode, and bots get one that asks: no wishes for their assistants' other chats.
      const permission = extra.team_id || extra.channel_chat_id ? undefined : choices.mode;
      const { model: usedModel, providerId: provider_id, thoughtLevel: thought_level } = choices;
      const used = { model: usedModel, provider_id, permission, thought_level };
      // A bot's chats have the model that is set for the bot.
      const isRemembered = isUsersChoice && !extra.channel_chat_id;
      if (assistant && isRemembered) assistants.remember(assistant.id, launch.agentId, used);
    });
  }

  function update(id: string, { name, name_source, model, extra, merge_extra }: Update): ApiConversation {
    let { record, isNameProtected, archivedAt } = requireStored(id);
    // The stored workspace may be sent back, so a window can return the whole `extra` that it
    // received.
    if (extra?.workspace && extra.workspace !== record.extra.workspace) {
      throw new ApiError('BAD_REQUEST', 'A conversation cannot move to another workspace');
    }
    // The user's name is taken in any case and protects itself. A derived one is taken only while
    // there is no protection, and sets none.
    if (name !== undefined && (name_source === 'user' || !isNameProtected)) {
      record = { ...record, name: cutName(name) };
      isNameProtected = name_source === 'user';
    }
    // Nothing waits between reading the record and saving it, so parallel merges build on each
    // other.
    if (extra) record = withExtra(record, merge_extra ? { ...record.extra, ...extra } : extra);
    database.transaction(() => {
      // This save has to come first: `recordChoices` reads the record again and patches the model
      // into `extra`, which a later save of this older `extra` would undo.
      store.save({ record: model ? { ...record, model } : record, isNameProtected, archivedAt });
      if (model) recordChoices(id, { model: model.model, providerId: model.provider_id });
    });
    // Told after the transaction, when both launch and record hold the new model.
    if (model) live?.modelChanged(id);
    announce(id, 'updated');
    return get(id);
  }

  return {
    get,
    create,
    update,
    patchExtra,
    recordChoices,
    // Also finds a conversation that is just being discarded, and answers undefined instead of
    // throwing.
    find: (id) => store.find(id)?.record,
    projectOf: (id) => requireStored(id).record.project_id,
    listAssociated: (id) => store.listOfProject(requireStored(id).record.project_id).filter((other) => other.id !== id),

    list(before, limit) {
      const end = store.findPageEnd(before, limit);
      return { items: store.listBefore(before, limit), nextCursor: end && formatCursor(end) };
    },

    assertExists: (id) => void requireStored(id),

    getPlaced,
    getLaunchable,
    listFolders: (id) => projects.listFolders(requireStored(id).record.project_id).map(({ path }) => path),

    async clone(record) {
      // Without an id, or with one that is not stored, the record is a plain request for a new
      // conversation.
      if (!record.id || !store.find(record.id)) return create(record);
      const { id: originalId, name, model, extra } = record;
      // A missing or null model adds no key, so the original's stays. The request's `extra` is
      // laid over the inherited one and would bring pin and usage back, so it is stripped as well.
      const changes = { name, ...(model && { model }), extra: inheritedExtra(extra) };
      const id = database.transaction(() => insertCopy(originalId, changes));
      announce(id, 'created');
      return get(id);
    },

    // The history is copied outside a transaction, so the new conversation is marked unfinished
    // until it is whole. An error discards it at once and is passed on; if the backend ends
    // meanwhile, the next start discards it. Its creation is announced only at the end.
    async fork(id, messageId, { copyMore, bind }) {
      const forkId = database.transaction(() => {
        const copyId = insertCopy(id, { extra: { fork: { parent_conversation_id: id, message_id: messageId } } });
        store.markUnfinished(copyId);
        return copyId;
      });
      try {
        await messages.copyHistory(id, forkId, messageId);
        await copyMore(forkId);
        // `bind` shares a transaction with the end of the mark, so that a fork is not bound and
        // then discarded at the next start.
        database.transaction(() => {
          bind?.(forkId);
          store.markFinished(forkId);
        });
      } catch (error) {
        await discard(forkId);
        throw error;
      }
      announce(forkId, 'created');
      return get(forkId);
    },

    // A title that is blank, unchanged or up against a protected name is dropped without an event.
    // The name stays unprotected, so a later title can replace this one.
    suggestTitle(id, title) {
      const stored = requireStored(id);
      const name = cutName(title.trim());
      if (stored.isNameProtected || name === '' || name === stored.record.name) return;
      saveAndAnnounce({ ...stored, record: { ...stored.record, name } });
    },

    // Besides `insert`, nothing here sets `modified_at`: a new name or pin leaves the conversation
    // at its place in the list.
    touch(id) {
      const stored = requireStored(id);
      saveAndAnnounce({ ...stored, record: { ...stored.record, modified_at: timeOfNext() } });
    },

    async setArchived(id, isArchived) {
      const stored = requireStored(id);
      // Archiving again keeps the first time; unarchiving clears it.
      saveAndAnnounce({ ...stored, archivedAt: isArchived ? (stored.archivedAt ?? Date.now()) : undefined });
      if (isArchived) await live?.release(id, 'archived');
    },

    // The order counts: listeners hear of the removal while the conversation is still whole, then
    // the session is released, and the rows go last.
    async remove(id) {
      const { record } = requireStored(id);
      await removals.tell(record);
      await live?.release(id, 'deleted');
      await discard(id);
    },

    onWillRemove: removals.add,

    attachSessions(sessions) {
      live = sessions;
      // Left by a backend that ended in the middle of a fork or a removal.
      for (const { id } of store.listUnfinished()) {
        // Not awaited, so the start goes on, and a failure with one conversation does not keep the
        // others from being discarded.
        discard(id).catch((error: unknown) => console.error('[conversations] Half a conversation remains:', error));
      }
    },
  };
}

/**
 * Returning `never` lets it stand to the right of `??`, so that callers get a value that is surely
 * defined.
 */
function noSuchConversation(): never {
  throw new ApiError('NOT_FOUND', 'There is no such conversation');
}
