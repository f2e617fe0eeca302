import { ipcBridge } from '../../../../common/api/ipc-bridge.ts';
import { redactErrorText } from '../../../../common/redact-error.ts';
import { onSignOut } from '../../../base/auth/session.ts';
import { toast } from '../../../base/kit/feedback.ts';
import { i18n } from '../../../base/language/i18n.ts';
import { getErrorMessage } from '../../../base/values/error-message.ts';
import { getCurrentConversationId } from '../../../state/conversations/current-conversation.ts';
import { writeHostLog } from '../../../state/conversations/host-log.ts';
import { followRuntime } from '../../../state/conversations/runtime-gate.ts';
import { getRuntimeView, subscribeRuntimeView } from '../../../state/conversations/runtime-view.ts';
import { hasArrived } from '../../../state/conversations/turn-requests.ts';
import { subscribeEventBus } from '../../../state/events/event-bus.ts';
import { COMMAND_QUEUE_MAX_FILES, COMMAND_QUEUE_MAX_ITEMS, type QueuedCommand } from '../queue-state.ts';
import { createCommandQueue } from './queue.ts';
import { listStoredQueueIds, openQueueStorage } from './storage.ts';

export type Executor = (item: QueuedCommand) => Promise<unknown>;

const queues = new Map<string, ReturnType<typeof connectQueue>>();

subscribeRuntimeView(() => {
  for (const queue of queues.values()) queue.examine();
});

ipcBridge.conversation.turnCompleted.on(({ session_id, state }) => {
  if (state === 'error') queues.get(session_id)?.operations.holdAfterFailedTurn();
});

subscribeEventBus('conversation.deleted', (id) => {
  // Another window may delete the chat that is shown here. Its page takes the texts along.
  if (id !== getCurrentConversationId()) dropCommandQueue(id);
});

const listAllIds = () => [...new Set([...queues.keys(), ...listStoredQueueIds(openQueueStorage())])];
onSignOut(
  () => listAllIds().forEach(dropCommandQueue),
  () => listAllIds().some((id) => getCommandQueue(id).shown.get().items.length > 0),
);

/** One for each conversation, for the life of the window. */
export function getCommandQueue(conversationId: string) {
  const queue = queues.get(conversationId) ?? connectQueue(conversationId);
  queues.set(conversationId, queue);
  return queue;
}

function dropCommandQueue(conversationId: string): void {
  getCommandQueue(conversationId).operations.clear();
  queues.delete(conversationId);
}

function connectQueue(conversationId: string) {
  /**
   * That of the chat which was open last. When the chat is closed, it goes on serving what still waits, and is then let
   * go, since it holds all of the chat's messages.
   */
  let executor: Executor | undefined;
  let isGateOpen: boolean | undefined;
  let openViews = 0;
  let stopFollowing: (() => void) | undefined;

  const queue = createCommandQueue({
    conversationId,
    storage: openQueueStorage(),
    isFree() {
      const { hydrated, canSendMessage, isProcessing } = getRuntimeView(conversationId);
      return executor !== undefined && (isGateOpen ?? (hydrated && canSendMessage && !isProcessing));
    },
    async execute(item) {
      if (!executor) throw new Error('No chat has said how to send');
      await executor(item);
    },
    log: (event, data) => logCommandQueueEvent(conversationId, event, data),
    warn(reason) {
      const limits = { count: COMMAND_QUEUE_MAX_ITEMS, files: COMMAND_QUEUE_MAX_FILES };
      toast.warning(i18n.t(`conversation.commandQueue.${reason}`, limits));
    },
  });

  /** An open chat keeps the runtime view current. Without one the queue does, while it has something to send. */
  function followWhileUnseen(): void {
    if (openViews === 0 && queue.hasDue()) {
      stopFollowing ??= followRuntime(conversationId);
    } else {
      stopFollowing?.();
      stopFollowing = undefined;
    }
    if (openViews === 0 && queue.isIdle()) executor = undefined;
  }
  queue.shown.subscribe(followWhileUnseen);

  /** The answer for the head may have been lost, or was not awaited by a page that has been reloaded. */
  async function settleHead(): Promise<void> {
    const head = findUncertain();
    if (head && (await hasArrived(conversationId, head.id)) && findUncertain()?.id === head.id) {
      queue.operations.remove(head.id);
    }
  }

  function findUncertain(): QueuedCommand | undefined {
    const { items, isPaused } = queue.shown.get();
    return isPaused ? items[0] : undefined;
  }

  function countView(change: 1 | -1): void {
    openViews += change;
    followWhileUnseen();
    queue.examine();
  }

  return {
    ...queue,
    setExecutor(next: Executor): void {
      executor = next;
    },
    setGate(isOpen: boolean | undefined): void {
      isGateOpen = isOpen;
      queue.examine();
    },
    /** Until the returned function is called, a chat shows this queue. */
    open(): () => void {
      countView(1);
      void settleHead();
      const stopListening = ipcBridge.realtime.reconnected.on(() => void settleHead());
      return () => {
        stopListening();
        countView(-1);
      };
    },
  };
}

function logCommandQueueEvent(
  conversation_id: string,
  event: string,
  { error, ...details }: Record<string, unknown> = {},
) {
  const data = {
    conversation_id,
    ...details,
    ...(error !== undefined && { error: redactErrorText(getErrorMessage(error)) }),
  };
  console.info('[conversation-command-queue]', { event, ...data });
  writeHostLog({ level: 'info', tag: 'conversationCommandQueue', message: event, data });
}
