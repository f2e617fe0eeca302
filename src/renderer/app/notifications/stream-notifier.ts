import type { ResponseStreamEvent } from '../../../common/records/stream.ts';
import { i18n } from '../../base/language/i18n.ts';
import { getListedConversationName } from '../../state/conversations/conversation-list.ts';
import { CONFIRMATION_STREAM_TYPES } from '../../state/conversations/stream-frames.ts';

const NAME_MAX_LENGTH = 20;
const BODY_KEYS = { confirmation: 'bodyConfirmation', turnCompleted: 'bodyTurnCompleted' };

export interface TurnNews {
  kind: keyof typeof BODY_KEYS | 'turnFailed';
  conversationId: string;
}

export interface NotificationChannel {
  shouldShow(news: TurnNews): boolean;
  show(body: string, news: TurnNews): void;
}

/** Gives the listener for the stream that tells once of each turn that has ended, well or not, and each request. */
export function createStreamNotifier(channel: NotificationChannel): (frame: ResponseStreamEvent) => void {
  const notifiedRequests = new Set<string>();
  let notifiedTurnId: string | undefined;

  function notify(news: TurnNews): boolean {
    if (!channel.shouldShow(news)) return false;
    channel.show(describeNews(news), news);
    return true;
  }

  return ({ type, conversation_id: conversationId, msg_id, turn_id }) => {
    if (type === 'finish' || type === 'error') {
      const isRepeat = Boolean(turn_id) && turn_id === notifiedTurnId;
      const kind = type === 'error' ? 'turnFailed' : 'turnCompleted';
      if (!isRepeat && notify({ kind, conversationId })) notifiedTurnId = turn_id;
    } else if (CONFIRMATION_STREAM_TYPES.has(type)) {
      const key = `${conversationId}:${msg_id}`;
      if (!notifiedRequests.has(key) && notify({ kind: 'confirmation', conversationId }) && msg_id)
        notifiedRequests.add(key);
    }
  };
}

export function truncateNotificationName(name: string): string {
  const characters = [...name];
  return characters.length > NAME_MAX_LENGTH ? `${characters.slice(0, NAME_MAX_LENGTH).join('')}…` : name;
}

function describeNews({ kind, conversationId }: TurnNews): string {
  const name = getListedConversationName(conversationId);
  if (kind === 'turnFailed') {
    const text = i18n.t('conversation.agentError.fallbackTitle');
    return name ? `${truncateNotificationName(name)}: ${text}` : text;
  }
  const key = `settings.browserNotification.${BODY_KEYS[kind]}`;
  return name ? i18n.t(`${key}Named`, { name: truncateNotificationName(name) }) : i18n.t(key);
}
