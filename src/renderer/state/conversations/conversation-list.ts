import { ipcBridge } from '../../../common/api/ipc-bridge.ts';
import { isBackendHttpError } from '../../../common/backend-client/error.ts';
import type { Conversation, ConversationExtra } from '../../../common/records/conversation.ts';
import { onSignOut } from '../../base/auth/session.ts';
import { createStore, type ReadableStore } from '../../base/react/store.ts';
import { getTeamIdFromExtra } from './team-id.ts';

export interface ConversationListState {
  /** Without health checks and the conversations of team members. */
  conversations: readonly Conversation[];
  isLoaded: boolean;
  /** Why the last request has failed. What was listed before stays. */
  failure?: unknown;
}

const PAGE_SIZE = 10_000;
const FIRST_RETRY_DELAY_MS = 2000;
const MAX_RETRY_DELAY_MS = 30_000;

const list = createStore<ConversationListState>({ conversations: [], isLoaded: false });
let allListed = new Map<string, Conversation>();
let loading: Promise<void> | undefined;
let waiting: Promise<void> | undefined;
/** Told while the whole list was on its way, which may be older. */
let toldMeanwhile: Parameters<typeof showListChange>[] = [];
let retryTimer: ReturnType<typeof setTimeout> | undefined;
let retryDelayMs = FIRST_RETRY_DELAY_MS;

onSignOut(() => empty({ isLoaded: false }));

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

/** Takes one conversation in, at its place by time, or out of the list when there is none. */
export function showListChange(id: string, conversation: Conversation | null): void {
  if (loading) toldMeanwhile.push([id, conversation]);
  if (conversation) allListed.set(id, conversation);
  else allListed.delete(id);
  const { conversations, ...state } = list.get();
  const others = conversations.filter((other) => other.id !== id);
  if (conversation && isInHistory(conversation)) {
    const place = others.findIndex(({ modified_at }) => modified_at <= conversation.modified_at);
    others.splice(place < 0 ? others.length : place, 0, conversation);
  } else if (others.length === conversations.length) {
    return;
  }
  list.set({ ...state, conversations: others });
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
  clearTimeout(retryTimer);
  toldMeanwhile = [];
  const held = allListed;
  const hasSignedOut = () => held !== allListed;
  try {
    const items = await readWholeHistory();
    if (hasSignedOut()) return;
    retryDelayMs = FIRST_RETRY_DELAY_MS;
    allListed = new Map(items.map((item) => [item.id, item]));
    list.set({ conversations: items.filter(isInHistory), isLoaded: true });
    for (const change of toldMeanwhile.splice(0)) showListChange(...change);
  } catch (error) {
    console.error('[WorkspaceGroupedHistory] Failed to load conversations:', error);
    if (hasSignedOut()) return;
    // Only this refusal means that the list's owner has signed out.
    if (isBackendHttpError(error) && error.status === 401) return empty({ isLoaded: true });
    list.set({ ...list.get(), failure: error });
    retryTimer = setTimeout(refreshConversationList, retryDelayMs);
    retryDelayMs = Math.min(retryDelayMs * 2, MAX_RETRY_DELAY_MS);
  }
}

/** A task that runs every hour fills the first page within a year, and what is older may be pinned. */
async function readWholeHistory(): Promise<Conversation[]> {
  const pages: Conversation[][] = [];
  let cursor: string | undefined;
  do {
    const page = await ipcBridge.database.getUserConversations.invoke({ cursor, limit: PAGE_SIZE });
    pages.push(page.items);
    cursor = page.next_cursor ?? undefined;
  } while (cursor !== undefined);
  return pages.flat();
}

function empty(state: Pick<ConversationListState, 'isLoaded'>): void {
  clearTimeout(retryTimer);
  allListed = new Map();
  list.set({ conversations: [], ...state });
}

function isInHistory(conversation: Conversation): boolean {
  return !conversation.extra.is_health_check && !isTeamConversation(conversation);
}
