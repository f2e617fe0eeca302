import { type KeyboardEvent, useEffect, useEffectEvent, useState } from 'react';
import { hasSendKey } from '../../../base/viewport/send-key.ts';
import { getMentionMenuAction, type MentionToken } from '../mention-tokens.ts';

export interface Candidates<Item> {
  items: readonly Item[];
  isSearching: boolean;
  /** The search came to nothing, so nobody knows what there is. */
  hasFailed: boolean;
  getId(item: Item): string;
}

/** The menu of the token at the caret. Dismissed, it stays closed until the token changes. */
export function useTokenMenu(token: MentionToken | undefined) {
  const key = token && keyOf(token);
  const [dismissedKey, setDismissedKey] = useState<string>();
  return {
    openToken: key === dismissedKey ? undefined : token,
    dismiss: (dismissed: MentionToken | undefined) => setDismissedKey(dismissed && keyOf(dismissed)),
  };
}

/** What the menu's view and the text's key handler need, once there are candidates for the open token. */
export function useMenuChoice<Item>(
  { openToken, dismiss }: ReturnType<typeof useTokenMenu>,
  { items, isSearching, hasFailed, getId }: Candidates<Item>,
  { choose, submit }: { choose(item: Item, token: MentionToken): void; submit(): void },
) {
  const key = openToken && keyOf(openToken);
  /** By its name: a place in the list may be another item's by the time that Enter is pressed. */
  const [active, setActive] = useState<{ key?: string; id?: string }>({ key });
  /** Enter or Tab, pressed before the items had come. It waits for them. */
  const [held, setHeld] = useState<{ token?: string; key: string }>();
  if (active.key !== key) setActive({ key });
  if (held && held.token !== key) setHeld(undefined);

  const activeIndex = Math.max(
    0,
    items.findIndex((item) => getId(item) === active.id),
  );
  const onHoverItem = (index: number) => {
    const item = items[index];
    if (item !== undefined && getId(item) !== active.id) setActive({ key, id: getId(item) });
  };
  const onSelectItem = (item: Item | undefined) => openToken && item !== undefined && choose(item, openToken);

  const answerHeldKey = useEffectEvent(() => {
    setHeld(undefined);
    if (items.length > 0) onSelectItem(items[activeIndex]);
    // After a failure the message waits: it may name something that it would leave without.
    else if (held?.key === 'Enter' && !hasFailed && hasSendKey()) submit();
  });
  const isAnswered = held !== undefined && !isSearching;
  useEffect(() => {
    if (isAnswered) answerHeldKey();
  }, [isAnswered]);

  /** True when the menu took the key. */
  function onKeyDown(event: KeyboardEvent): boolean {
    if (!openToken || event.shiftKey) return false;
    const isHeld = /^(Enter|Tab)$/.test(event.key) && items.length === 0 && isSearching;
    const action = getMentionMenuAction(event.key, items.length > 0);
    if (!action && !isHeld) return false;
    event.preventDefault();
    if (isHeld) setHeld({ token: key, key: event.key });
    else if (action === 'dismiss') dismiss(openToken);
    else if (action === 'accept') onSelectItem(items[activeIndex]);
    else onHoverItem((activeIndex + (action === 'down' ? 1 : items.length - 1)) % items.length);
    return true;
  }

  return { onKeyDown, menuProps: { items, activeIndex, onHoverItem, onSelectItem } };
}

function keyOf({ start, rawQuery }: MentionToken): string {
  return `${start}:${rawQuery}`;
}
