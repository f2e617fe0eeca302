import type { ConversationExtra } from '../../../common/records/conversation.ts';
import type { StoredConversation } from './store.ts';

type StoredRecord = StoredConversation['record'];

// A conversation is named after its first message, which may be a whole document; every list carries the name.
const MAX_NAME_LENGTH = 500;

export function cutName(name: string): string {
  return name.slice(0, MAX_NAME_LENGTH).replace(/\p{Surrogate}$/u, '');
}

/** The record with this `extra`. Where the conversation works and who runs it are not the caller's to change. */
export function withExtra(record: StoredRecord, given: ConversationExtra): StoredRecord {
  const { workspace, is_temporary_workspace, custom_workspace, backend, agent_id } = record.extra;
  const pinned_at = given.pinned ? (given.pinned_at ?? record.pinned_at ?? Date.now()) : undefined;
  const extra = {
    ...given,
    workspace,
    is_temporary_workspace,
    custom_workspace,
    backend,
    agent_id,
    pinned_at,
    // These hold tokens, and the record goes to every window.
    selected_session_mcp_servers: undefined,
  };
  return { ...record, extra, pinned: given.pinned, pinned_at };
}

/** What a copy takes over: the settings, but not the original's place in lists, teams or schedules, nor its usage. */
export function inheritedExtra(extra: ConversationExtra): ConversationExtra {
  const own: (keyof ConversationExtra)[] = [
    'pinned',
    'pinned_at',
    'sortOrder',
    'team_id',
    'teamId',
    'cron_job_id',
    'cronJobId',
    'source',
    'channel_chat_id',
    'fork',
    'last_token_usage',
    'mcp_statuses',
  ];
  const copy = { ...extra };
  for (const key of own) delete copy[key];
  return copy;
}
