import { existsSync } from 'node:fs';
import { isAbsolute } from 'node:path';
import { z } from 'zod';
import type { ConversationType } from '../../../common/records/conversation.ts';
import type { ChatMessageKind } from '../../../common/records/message.ts';
import { KESTRIX_AGENT_ID } from '../../data/agents/service.ts';
import { createConversationStore } from '../../data/conversations/store.ts';
import { createSessionStore } from '../../running/sessions/store.ts';
import { flag, fromJson, inSnakeCaseThroughout, record, text, time, UnusableRowError } from './fields.ts';
import type { LegacyParts } from './parts.ts';

/** Only these are taken: the old record may hold tokens, and the new one goes to every window. */
const extraSchema = record({
  workspace: text,
  custom_workspace: flag,
  backend: text,
  agent_name: text,
  preset_assistant_id: text,
  preset_context: text,
  preset_rules: text,
  cron_job_id: text,
  session_mode: text,
  current_model_id: text,
  is_health_check: flag,
  pinned: flag,
  pinned_at: time,
});

const conversationSchema = z.object({
  id: z.string().min(1),
  name: z.string(),
  type: z.custom<ConversationType>((type) => typeof type === 'string'),
  extra: fromJson(extraSchema),
  model: fromJson(record({ id: text, provider_id: text, use_model: text, model: text })),
  channel_chat_id: text,
  pinned: flag,
  pinned_at: time,
  created_at: z.number(),
  updated_at: z.number(),
});

/** The rest is kept, but not shown: there is no card for it, or it is a question that waits for no answer any more. */
const SHOWN_TYPES: readonly string[] = [
  'text',
  'tips',
  'tool_call',
  'tool_group',
  'agent_status',
  'acp_terminal_output',
  'acp_tool_call',
  'plan',
  'thinking',
] satisfies ChatMessageKind[];

const messageSchema = z.object({
  id: text,
  rowid: z.number(),
  conversation_id: z.string(),
  msg_id: text,
  type: z.string(),
  content: fromJson(
    z.preprocess(inSnakeCaseThroughout, z.union([z.array(z.unknown()), z.record(z.string(), z.unknown())])),
  ),
  position: z.enum(['left', 'right', 'center', 'pop']).optional().catch(undefined),
  // Nothing of a former version is still on its way.
  status: z.enum(['finish', 'error']).catch('finish'),
  hidden: flag,
  created_at: z.number(),
});

const sessionSchema = z.object({ conversation_id: z.string(), session_id: text });

export function createConversationImport({ agents, assistants, database, messages, projects, secrets }: LegacyParts) {
  const store = createConversationStore(database, secrets);
  const sessions = createSessionStore(database);
  const faces = assistants.list().filter(({ source }) => source === 'generated');

  /** An old folder is never ours to delete. One that the person chose is kept while it is away: its disk may come back. */
  function openWorkspace({ workspace, custom_workspace }: z.infer<typeof extraSchema>) {
    const isKept = workspace && isAbsolute(workspace) && (custom_workspace || existsSync(workspace));
    return {
      ...(isKept ? projects.openFolder(workspace) : projects.openTemporary()),
      isTemporary: !(isKept && custom_workspace),
    };
  }

  /** It counts as archived until its history is whole, so that no new message gets in front of old ones. */
  function beginConversation(row: unknown): string {
    const { id, name, type, extra, model, channel_chat_id, created_at, updated_at, ...pin } =
      conversationSchema.parse(row);
    if (store.find(id)) throw new UnusableRowError('its id is taken');
    const { preset_context, preset_rules, pinned, pinned_at, session_mode, ...kept } = extra;
    // A kind of agent that no longer runs must not be taken for today's agent of the same name.
    const agentId = { acp: extra.backend, kestrix: KESTRIX_AGENT_ID }[String(type)] ?? `retired-${type}`;
    const agent = agents.find(agentId);
    const face = extra.preset_assistant_id ? undefined : faces.find(({ agent_id }) => agent_id === agent?.id);
    const { projectId, path, isTemporary } = openWorkspace(extra);
    const [provider_id, modelName] = [model.provider_id ?? model.id, model.use_model ?? model.model];
    const pinning = pin.pinned || pinned ? { pinned: true, pinned_at: pin.pinned_at ?? pinned_at ?? updated_at } : {};
    // Somebody on a chat platform is always asked.
    const mode = channel_chat_id ? undefined : session_mode;

    store.save({
      isNameProtected: true,
      archivedAt: updated_at,
      record: {
        id,
        name,
        type,
        assistant: face && { id: face.id, name: face.name, avatar: face.avatar, backend: agent?.backend ?? type },
        model: provider_id && modelName ? { provider_id, model: modelName } : undefined,
        project_id: projectId,
        created_at,
        modified_at: updated_at,
        ...pinning,
        extra: {
          ...kept,
          ...pinning,
          agent_id: agent?.id,
          session_mode: mode,
          channel_chat_id,
          workspace: path,
          custom_workspace: !isTemporary,
          is_temporary_workspace: isTemporary,
        },
      },
    });
    const rules = preset_rules ?? preset_context ?? '';
    store.saveLaunch(id, {
      agentId,
      rules,
      mode,
      model: extra.current_model_id,
      skills: [],
      mcpServerIds: [],
      sessionMcpServers: [],
      defaultFiles: [],
    });
    return id;
  }

  return {
    beginConversation,

    addMessage(row: unknown): void {
      const { rowid, id = `legacy-${rowid}`, msg_id = id, hidden, ...fields } = messageSchema.parse(row);
      messages.insert({ id, msg_id, ...fields, hidden: hidden || !SHOWN_TYPES.includes(fields.type) });
    },

    finishConversation(id: string): void {
      const stored = store.find(id);
      if (stored) store.save({ ...stored, archivedAt: undefined });
    },

    /** With its session the agent can go on where it was. */
    addSession(row: unknown): void {
      const { conversation_id, session_id } = sessionSchema.parse(row);
      if (session_id && store.find(conversation_id)?.record.type === 'acp')
        sessions.bind(conversation_id, { sessionId: session_id, isBriefed: true });
    },
  };
}
