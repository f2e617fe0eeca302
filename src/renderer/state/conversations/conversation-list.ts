import { ipcBridge } from '../../../common/api/ipc-bridge.ts';
import type { Conversation, ConversationExtra } from '../../../common/records/conversation.ts';
import { onSignOut } from '../../base/auth/session.ts';
import { createStore, type ReadableStore } from '../../base/react/store.ts';
import { getTeamIdFromExtra } from './team-id.ts';

export interface ConversationListState {
  /** Without health checks and the conversations of team members. */
  conversations: readonly Conversation[];
  /** The first request has been answered, or has failed. */
  isLoaded: boolean;
}

const WHOLE_HISTORY = 10_000;

const list = createStore<ConversationListState>({ conversations: [], isLoaded: false });
let allListed = new Map<string, Conversation>();
let loading: Promise<void> | undefined;
let waiting: Promise<void> | undefined;

onSignOut(() => {
  allListed = new Map();
  list.set({ conversations: [], isLoaded: false });
});

export const conversationList: ReadableStore<ConversationListState> = list;

/** Resolves once the list is at least as new as this call. One request runs and one waits, however many ask. */
export function refreshConversationList(): Promise<void> {
  if (!loading) {
    loading = load().finally(() => {
      loading = undefined;
    });
    return loading;
  }
  waiting ??= loading.then(() => {
    waiting = undefined;
    return refreshConversationList();
  });
  return waiting;
}

/** Shows changes that are on their way to the backend, by conversation id. The next refresh has the last word. */
export function showListedExtras(extras: ReadonlyMap<string, ConversationExtra>): void {
  const conversations = list
    .get()
    .conversations.map((item) =>
      extras.has(item.id) ? { ...item, extra: { ...item.extra, ...extras.get(item.id) } } : item,
    );
  list.set({ ...list.get(), conversations });
}

/** Finds also those that the history does not show. */
export function getListedConversation(id: string): Conversation | undefined {
  return allListed.get(id);
}

/** Null for a conversation without a project, nothing for one that is not listed. */
export function getConversationProjectId(id: string): string | null | undefined {
  const conversation = allListed.get(id);
  return conversation && (conversation.project_id ?? null);
}

export function getListedConversationName(id: string): string | undefined {
  return allListed.get(id)?.name?.trim() || undefined;
}

export function isTeamConversation({ extra }: Conversation): boolean {
  return getTeamIdFromExtra(extra) !== undefined;
}

async function load(): Promise<void> {
  const items = await ipcBridge.database.getUserConversations.invoke({ limit: WHOLE_HISTORY }).then(
    (page) => page.items,
    (error): Conversation[] => {
      // The list is emptied, as the refusal may mean that its owner has signed out.
      console.error('[WorkspaceGroupedHistory] Failed to load conversations:', error);
      return [];
    },
  );
  allListed = new Map(items.map((item) => [item.id, item]));
  const conversations = items.filter((item) => !item.extra.is_health_check && !isTeamConversation(item));
  list.set({ conversations, isLoaded: true });
}
