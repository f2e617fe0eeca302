import { dispatchPageEvent, type PageEventDetails } from '../../base/platform/page-events.ts';

export const CHAT_MESSAGE_JUMP_EVENT = 'kestui-chat-message-jump';
export const CHAT_SEARCH_PANEL_OPEN_EVENT = 'kestui-chat-search-panel-open';

/** Asks the open conversation's list to show a message. From another page, navigate with the state `targetMessageId`. */
export function dispatchChatMessageJump(detail: PageEventDetails[typeof CHAT_MESSAGE_JUMP_EVENT]): void {
  dispatchPageEvent(CHAT_MESSAGE_JUMP_EVENT, detail);
}

export function dispatchChatSearchPanelOpen(detail: PageEventDetails[typeof CHAT_SEARCH_PANEL_OPEN_EVENT]): void {
  dispatchPageEvent(CHAT_SEARCH_PANEL_OPEN_EVENT, detail);
}
