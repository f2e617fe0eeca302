import { useEffect, useEffectEvent } from 'react';
import type { MessagePosition } from '../../../common/records/message.ts';
import { type SelectedFileItem, toSelectedFileItems } from '../files/selected-file.ts';

type Selection = [items: SelectedFileItem[], conversationId?: string];

/** What views that do not contain each other tell each other, with the arguments of each event. */
export interface WindowEvents {
  'acp.selected.file': Selection;
  'acp.selected.file.append': Selection;
  'acp.selected.file.clear': [];
  'acp.workspace.refresh': [];
  'kestrix.selected.file': Selection;
  'kestrix.selected.file.append': Selection;
  'kestrix.selected.file.clear': [];
  'kestrix.workspace.refresh': [];
  'codex.selected.file.append': Selection;
  /** Appended to the composer's text. */
  'sendbox.fill': [text: string];
  'sendbox.focus': [conversationId?: string];
  'sendbox.mention.session': [session: { id: string; name: string }, conversationId?: string];
  'sendbox.reply': [quote: { messageId: string; content: string; position?: MessagePosition }, conversationId?: string];
  'sendbox.reply.clear': [];
  /** By the person, just now; not by a queue. */
  'chat.message.sent': [conversationId: string];
  'chat.history.refresh': [];
  'conversation.deleted': [conversationId: string];
  'preview.open': [tab: { content: string; contentType: string; metadata?: Record<string, unknown> }];
}

type EventName = keyof WindowEvents;
type Listener<Name extends EventName> = (...args: WindowEvents[Name]) => void;
type Listeners<Names extends EventName> = { [Name in Names]?: Listener<Name>[] };

const listeners: Listeners<EventName> = {};

export const eventBus = {
  emit<Name extends EventName>(name: Name, ...args: WindowEvents[Name]): void {
    for (const listener of listeners[name] ?? []) listener(...args);
  },
  on<Name extends EventName>(name: Name, listener: Listener<Name>): void {
    const table: Listeners<Name> = listeners;
    table[name] = [...(table[name] ?? []), listener];
  },
  off<Name extends EventName>(name: Name, listener: Listener<Name>): void {
    const table: Listeners<Name> = listeners;
    table[name] = table[name]?.filter((other) => other !== listener);
  },
};

export function subscribeEventBus<Name extends EventName>(name: Name, listener: Listener<Name>): () => void {
  eventBus.on(name, listener);
  return () => eventBus.off(name, listener);
}

/** Listens while the view is mounted, always with the listener of its latest render. */
export function useEventBusListener<Name extends EventName>(name: Name, listener: Listener<Name>): void {
  const onEvent = useEffectEvent(listener);
  useEffect(() => subscribeEventBus(name, (...args) => onEvent(...args)), [name]);
}

/** An event that names no conversation is meant for every one. */
export function isForConversation(eventConversationId: string | undefined, ownId: string | undefined): boolean {
  return !eventConversationId || eventConversationId === ownId;
}

export function appendFileToSendBox(path: string, conversationId?: string): void {
  if (!path) return;
  const items = toSelectedFileItems([path]);
  // The sender does not know which kind of chat is open; only that one listens.
  for (const family of ['acp', 'codex', 'kestrix'] as const) {
    eventBus.emit(`${family}.selected.file.append`, items, conversationId);
  }
  eventBus.emit('sendbox.focus', conversationId);
}
