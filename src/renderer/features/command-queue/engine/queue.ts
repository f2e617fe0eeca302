import { createStore } from '../../../base/react/store.ts';
import { classifyConversationBusyError } from '../../../state/failures/read.ts';
import {
  type CommandDraft,
  type CommandQueueState,
  createQueuedCommand,
  EMPTY_QUEUE,
  moveQueuedCommand,
  type QueuedCommand,
  type QueueRefusal,
  validateCommandQueueState,
} from '../queue-state.ts';
import { persistCommandQueueState, type QueueStorage, readCommandQueueState, type StoredQueue } from './storage.ts';

export interface QueueSurroundings {
  conversationId: string;
  storage: QueueStorage;
  /** Whether the agent would take a message now. Call `examine` when that may have changed. */
  isFree(): boolean;
  /** Resolves when the backend took the message. */
  execute(item: QueuedCommand): Promise<unknown>;
  log(event: string, data?: Record<string, unknown>): void;
  warn(reason: QueueRefusal | 'pausedAfterFailure'): void;
}

/** What keeps the next item back besides a busy agent. After a conflict the agent must be seen busy, then free. */
type Wait = 'turn' | 'conflict' | 'conflict-seen';

/** The queue of one conversation. It sends the same way whether or not the conversation is on screen. */
export function createCommandQueue({ conversationId, storage, isFree, execute, log, warn }: QueueSurroundings) {
  const restored = readCommandQueueState(storage, conversationId);
  if (restored) log('restored', { itemCount: restored.items.length, isPaused: restored.isPaused });

  let state: StoredQueue = restored ?? EMPTY_QUEUE;
  /** What the person sees: the state without the item in flight. */
  const shown = createStore<CommandQueueState>(state);
  let wait: Wait | undefined;
  /** It leaves also from a queue that sends nothing by itself. */
  let urgentId: string | undefined;
  let isLocked = false;

  const count = () => shown.get().items.length;
  const without = (id: string) => state.items.filter((item) => item.id !== id);
  const headed = (id: string) => moveQueuedCommand(state.items, id, state.items[0]?.id);

  function write(change: Partial<StoredQueue>): void {
    const next = { ...state, ...change };
    state = { ...next, isPaused: next.isPaused && next.items.length > 0 };
    persistCommandQueueState(storage, conversationId, state);
    const { items, inFlightId, ...others } = state;
    shown.set({ ...others, items: items.filter(({ id }) => id !== inFlightId) });
    examine();
  }

  function examine(): void {
    if (!isFree()) {
      if (wait === 'conflict') wait = 'conflict-seen';
    } else if (wait && wait !== 'conflict') {
      log(wait === 'turn' ? 'turn-finished' : 'busy-release', { pendingItemCount: count() });
      wait = undefined;
    }
    // Later, so that everyone else has heard of the end of a turn before the next one begins.
    queueMicrotask(sendHeadWhenDue);
  }

  /** The item that leaves by itself, once the agent is free. */
  function findDue(): QueuedCommand | undefined {
    const [head] = state.items;
    return !state.isPaused && (state.mode === 'auto' || head?.id === urgentId) ? head : undefined;
  }

  function sendHeadWhenDue(): void {
    const due = findDue();
    if (due && !isLocked && !wait && !state.inFlightId && isFree()) void send(due);
  }

  async function send(item: QueuedCommand): Promise<void> {
    write({ inFlightId: item.id, isPaused: false });
    log('dequeued', { item: summarize(item), remainingItemCount: count() });
    try {
      await execute(item);
    } catch (error) {
      return putBack(item, error);
    }
    wait = 'turn';
    if (!isFree()) log('turn-started', { pendingItemCount: count() });
    write({ items: without(item.id), inFlightId: undefined });
  }

  function putBack(item: QueuedCommand, error: unknown): void {
    const busy = classifyConversationBusyError(error);
    if (busy) {
      wait = 'conflict';
      const { kind: busyKind, status, code } = busy;
      log('busy-wait', { item: summarize(item), busyKind, status, code, remainingItemCount: state.items.length });
    } else {
      urgentId = undefined;
      log('execute-failed', { item: summarize(item), error });
      if (state.items.includes(item)) warn('pausedAfterFailure');
    }
    write({ items: headed(item.id), inFlightId: undefined, isPaused: !busy, hasFailedTurn: false });
  }

  function prioritize(commandId: string): void {
    if (!state.items.some(({ id }) => id === commandId)) return;
    log('prioritized', { commandId });
    urgentId = commandId;
    write({ items: headed(commandId), isPaused: false });
  }

  function setLocked(next: boolean): void {
    isLocked = next;
    log(next ? 'interaction-locked' : 'interaction-unlocked', { itemCount: count() });
    examine();
  }

  const operations = {
    /** Nothing when a limit refuses it; the person has then been told. */
    enqueue(draft: CommandDraft): QueuedCommand | undefined {
      const item = createQueuedCommand(draft);
      const items = [...state.items, item];
      // The item in flight counts, as it may have to come back.
      const reason = validateCommandQueueState({ ...shown.get(), items });
      const data = { item: summarize(item), currentItemCount: count() };
      if (reason) {
        log('enqueue-rejected', { reason, ...data });
        warn(reason);
        return undefined;
      }
      log('enqueued', data);
      write({ items });
      return item;
    },
    remove(commandId: string): void {
      log('removed', { commandId });
      write({ items: without(commandId), isPaused: false });
    },
    /** To the head, which leaves in either mode. Call it before stopping the turn, or the present head goes first. */
    prioritize,
    /** After a stop that the person asks for, what was to leave at once waits like the rest. */
    withdrawPriority(): void {
      urgentId = undefined;
    },
    /** Into the running turn, for an agent that takes that. A failure puts the item back at the head. */
    sendAtOnce(commandId: string): void {
      const item = state.items.find(({ id }) => id === commandId);
      if (item && !state.inFlightId) void send(item);
      else prioritize(commandId);
    },
    clear(): void {
      wait = undefined;
      log('cleared');
      write(EMPTY_QUEUE);
    },
    reorder(activeCommandId: string, overCommandId: string): void {
      log('reordered', { activeCommandId, overCommandId });
      write({ items: moveQueuedCommand(state.items, activeCommandId, overCommandId), isPaused: false });
    },
    toggleMode(): void {
      write({ mode: state.mode === 'auto' ? 'manual' : 'auto' });
      log('mode-changed', { mode: state.mode });
    },
    /** What waits would fail like it, or build on what is not there. */
    holdAfterFailedTurn(): void {
      if (state.mode !== 'auto' || state.items.length === 0) return;
      log('held-after-failed-turn', { pendingItemCount: count() });
      write({ isPaused: true, hasFailedTurn: true });
    },
    lockInteraction: () => setLocked(true),
    unlockInteraction: () => setLocked(false),
    /** Ends the wait for a turn or a conflict, as after a stop. */
    resetActiveExecution(reason: string): void {
      if (!wait) return;
      wait = undefined;
      log('execution-reset', { reason, pendingItemCount: count() });
      examine();
    },
  };

  return {
    shown,
    operations,
    examine,
    hasDue: () => findDue() !== undefined,
    /** Nothing waits, and nothing is on its way. */
    isIdle: () => state.items.length === 0,
  };
}

/** Never the text itself: logs are collected for support. */
function summarize({ id, created_at, input, files, sessions = [] }: QueuedCommand) {
  return { id, created_at, inputLength: input.length, fileCount: files.length, sessionCount: sessions.length };
}
