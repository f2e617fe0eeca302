import type { TipErrorInfo } from '../../../../common/records/tip.ts';
import { findDiskFailure } from '../../../base/errors.ts';
import type { SessionContext } from '../context.ts';
import { endUnfinished, errorRowId, toErrorTip } from '../transcript/row-changes.ts';
import { createRowWriter } from '../transcript/row-writer.ts';
import { interruptionOf } from './outcome.ts';

const ROOM_CHECK_MS = 5_000;

interface Parts extends Pick<SessionContext, 'sendFrame'> {
  messages: Pick<
    SessionContext['messages'],
    'timeOfNext' | 'insert' | 'update' | 'append' | 'settle' | 'find' | 'listTurn'
  >;
  store: Pick<SessionContext['store'], 'closeTurn'>;
  artifacts: Pick<SessionContext['artifacts'], 'endSlots'>;
}

/** Closes the turns that were running when the backend was killed. */
export function markInterruptedTurns(
  context: Pick<SessionContext, 'artifacts' | 'conversations' | 'messages' | 'sendFrame' | 'store'>,
): void {
  for (const { conversation_id, turn_id } of context.store.listOpenTurns()) {
    endCutTurn(context, conversation_id, turn_id, interruptionOf(context.conversations.find(conversation_id)));
  }
}

/**
 * Writes down that a conversation's turns are over. A turn whose last rows found no room on the disk gets them as soon
 * as there is some: else a reload would show half a reply and not a word of the failure.
 */
export function createTurnCloser(context: Parts, conversationId: string) {
  let waiting: (() => void) | undefined;
  let timer: NodeJS.Timeout | undefined;

  /** To be called before the next turn's first row. Throws while the disk takes nothing. */
  function catchUp(): void {
    waiting?.();
    waiting = undefined;
    clearTimeout(timer);
  }

  function attempt(): void {
    try {
      catchUp();
    } catch (error) {
      if (findDiskFailure(error)) timer = setTimeout(attempt, ROOM_CHECK_MS).unref();
      else console.error('[sessions] A turn could not be closed:', error);
    }
  }

  return {
    catchUp,
    /** With the failure that kept rows of the turn from being written. */
    close(turnId: string, failure: TipErrorInfo | undefined): void {
      waiting = () =>
        failure ? endCutTurn(context, conversationId, turnId, failure) : closeTurn(context, conversationId);
      attempt();
    },
  };
}

/** Leaves no row that looks alive, and says what cut the turn off. This may itself be cut off, and is then repeated. */
function endCutTurn(context: Parts, conversationId: string, turnId: string, cause: TipErrorInfo): void {
  const { messages } = context;
  for (const row of messages.listTurn(conversationId, turnId)) {
    const change = endUnfinished(row);
    if (change) messages.update(conversationId, row.id, change);
  }
  const tip = { id: errorRowId(turnId), type: 'tips', content: toErrorTip(cause) };
  if (!messages.find(conversationId, tip.id)) createRowWriter(context, conversationId, turnId).insert(tip);
  closeTurn(context, conversationId);
}

function closeTurn({ artifacts, store }: Parts, conversationId: string): void {
  artifacts.endSlots(conversationId);
  store.closeTurn(conversationId);
}
