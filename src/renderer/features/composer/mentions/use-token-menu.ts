import { type KeyboardEvent, useState } from 'react';
import { getMentionMenuAction, type MentionToken } from '../mention-tokens.ts';

/** The menu of the token at the caret. Dismissed, it stays closed until the token changes. */
export function useTokenMenu(token: MentionToken | undefined) {
  const key = token && keyOf(token);
  const [dismissedKey, setDismissedKey] = useState<string>();
  const [active, setActive] = useState({ key, index: 0 });
  if (active.key !== key) setActive({ key, index: 0 });
  const openToken = key === dismissedKey ? undefined : token;

  /** What the menu's view and the text's key handler need, once the items are known. */
  function over<Item>(items: readonly Item[], choose: (item: Item, token: MentionToken) => void) {
    const activeIndex = Math.max(0, Math.min(active.index, items.length - 1));
    const onHoverItem = (index: number) => index === active.index || setActive({ key, index });
    const onSelectItem = (item: Item | undefined) => openToken && item !== undefined && choose(item, openToken);

    /** True when the menu took the key. */
    function onKeyDown(event: KeyboardEvent): boolean {
      const action = openToken && !event.shiftKey ? getMentionMenuAction(event.key, items.length > 0) : undefined;
      if (!action) return false;
      event.preventDefault();
      if (action === 'dismiss') setDismissedKey(key);
      else if (action === 'accept') onSelectItem(items[activeIndex]);
      else onHoverItem((activeIndex + (action === 'down' ? 1 : items.length - 1)) % items.length);
      return true;
    }
    return { onKeyDown, menuProps: { items, activeIndex, onHoverItem, onSelectItem } };
  }

  return {
    openToken,
    over,
    dismiss: (inserted: MentionToken | undefined) => setDismissedKey(inserted && keyOf(inserted)),
  };
}

function keyOf({ start, rawQuery }: MentionToken): string {
  return `${start}:${rawQuery}`;
}
