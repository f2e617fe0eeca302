import { ipcBridge } from '../../../common/api/ipc-bridge.ts';
import type { ResponseStreamEvent } from '../../../common/records/stream.ts';
import type { TeamRun } from '../../../common/records/team.ts';
import { i18n } from '../../base/language/i18n.ts';
import {
  getListedConversation,
  getListedConversationName,
  isTeamConversation,
} from '../../state/conversations/conversation-list.ts';
import { CONFIRMATION_STREAM_TYPES } from '../../state/conversations/stream-frames.ts';
import { isActiveRun } from '../../state/teams/team-events.ts';

const NAME_MAX_LENGTH = 20;
const BODY_KEYS = { confirmation: 'bodyConfirmation', turnCompleted: 'bodyTurnCompleted' };

export interface TurnNews {
  kind: keyof typeof BODY_KEYS;
  conversationId: string;
}

export interface NotificationChannel {
  shouldShow(news: TurnNews): boolean;
  show(body: string, news: TurnNews): void;
}

/** Gives the listener for the stream that tells once of each finished turn and each request. */
export function createStreamNotifier(channel: NotificationChannel): (frame: ResponseStreamEvent) => void {
  const notifiedRequests = new Set<string>();
  let notifiedTurnId: string | undefined;

  function notify(news: TurnNews): boolean {
    if (!channel.shouldShow(news)) return false;
    channel.show(describeNews(news, getListedConversationName(news.conversationId)), news);
    return true;
  }

  return ({ type, conversation_id: conversationId, msg_id, turn_id }) => {
    if (type === 'finish') {
      const conversation = getListedConversation(conversationId);
      if (conversation && isTeamConversation(conversation)) return;
      const isRepeat = Boolean(turn_id) && turn_id === notifiedTurnId;
      if (!isRepeat && notify({ kind: 'turnCompleted', conversationId })) notifiedTurnId = turn_id;
    } else if (CONFIRMATION_STREAM_TYPES.has(type)) {
      const key = `${conversationId}:${msg_id}`;
      if (!notifiedRequests.has(key) && notify({ kind: 'confirmation', conversationId }) && msg_id)
        notifiedRequests.add(key);
    }
  };
}

/** A team's members end many turns before they are done together, so the user is told of the whole run only. */
export function createRunNotifier(channel: NotificationChannel): (run: TeamRun) => Promise<void> {
  return async (run) => {
    if (isActiveRun(run)) return;
    const team = await ipcBridge.team.get.invoke({ id: run.team_id });
    const leader = team?.assistants.find(({ role }) => role === 'leader');
    if (!team || !leader) return;
    const news: TurnNews = { kind: 'turnCompleted', conversationId: leader.conversation_id };
    if (channel.shouldShow(news)) channel.show(describeNews(news, team.name.trim()), news);
  };
}

export function truncateNotificationName(name: string): string {
  const characters = [...name];
  return characters.length > NAME_MAX_LENGTH ? `${characters.slice(0, NAME_MAX_LENGTH).join('')}…` : name;
}

function describeNews({ kind }: TurnNews, name: string | undefined): string {
  const key = `settings.browserNotification.${BODY_KEYS[kind]}`;
  return name ? i18n.t(`${key}Named`, { name: truncateNotificationName(name) }) : i18n.t(key);
}
