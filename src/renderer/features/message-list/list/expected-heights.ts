import { type DisplayItem, displayItemKey, isMessageItem } from '../../../state/messages/display-item.ts';
import { isTextMessage } from '../../../state/messages/rows.ts';

/** Rather too low: a view that is not filled gets more items before it is painted. */
const PX_PER_CHAR = 0.2;
const LONG_TEXT_CHARS = 500;

/** The heights of long texts, so that opening a conversation draws hardly more than the end that is in view. */
export function expectHeights(items: readonly DisplayItem[]): Map<string, number> {
  const heights = new Map<string, number>();
  for (const item of items) {
    if (!isMessageItem(item) || !isTextMessage(item)) continue;
    const { length } = item.content.content;
    if (length > LONG_TEXT_CHARS) heights.set(displayItemKey(item), length * PX_PER_CHAR);
  }
  return heights;
}
