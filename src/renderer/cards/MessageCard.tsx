import type { DisplayFlags, DisplayItem } from '../messages/display-item.ts';

export interface MessageCardProps extends DisplayFlags {
  item: DisplayItem;
  conversationId: string;
  /** The row that a jump has led to, when this item holds it. */
  highlightedMessageId?: string;
  /** To be called when the user unfolds something, so that the list stops following the stream. */
  onInspect(): void;
}

/**
 * Draws one item of the message list. The list gives it a row with the column's width, the DOM id, the spacing and
 * the highlight; the row is a flex line that puts the user's cards at its end. State that must outlast scrolling
 * belongs in `createKeptState`.
 */
export function MessageCard({ item }: MessageCardProps) {
  return <p style={{ whiteSpace: 'pre-wrap' }}>{item.type === 'text' ? item.content.content : item.type}</p>;
}
