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

/** Enter or Tab, pressed before there were candidates. It waits for them, also while the person writes on. */
interface HeldKey {
  key: string;
  token: MentionToken;
}

/** The menu of the token at the caret. Dismissed, it stays closed until the token changes. */
export function useTokenMenu(text: string, token: MentionToken | undefined) {
  const key = token && keyOf(token);
  const [dismissedKey, setDismissedKey] = useState<string>();
  const [held, setHeld] = useState<HeldKey>();
  const isGone = held && text.slice(held.token.start, held.token.end) !== held.token.token;
  if (isGone) setHeld(undefined);
  const heldToken = isGone ? undefined : held?.token;
  return {
    openToken: heldToken ?? (key === dismissedKey ? undefined : token),
    /** The person has written on behind the token. */
    isLeft: heldToken !== undefined && key !== keyOf(heldToken),
    held,
    setHeld,
    dismiss: (dismissed: MentionToken | undefined) => setDismissedKey(dismissed && keyOf(dismissed)),
  };
}

/** What the menu's view and the text's key handler need, once there are candidates for the open token. */
export function useMenuChoice<Item>(
  { openToken, isLeft, held, setHeld, dismiss }: ReturnType<typeof useTokenMenu>,
  { items, isSearching, hasFailed, getId }: Candidates<Item>,
  { choose, submit }: { choose(item: Item, token: MentionToken): void; submit(): void },
) {
  const key = openToken && keyOf(openToken);
  /** By its name: a place in the list may be another item's by the time that Enter is pressed. */
  const [active, setActive] = useState<{ key?: string; id?: string }>({ key });
  if (active.key !== key) setActive({ key });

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
    else if (held?.key === 'Enter' && !isLeft && !hasFailed && hasSendKey()) submit();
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
    if (isHeld) setHeld({ token: openToken, key: event.key });
    else if (action === 'dismiss') {
      setHeld(undefined);
      dismiss(openToken);
    } else if (action === 'accept') onSelectItem(items[activeIndex]);
    else onHoverItem((activeIndex + (action === 'down' ? 1 : items.length - 1)) % items.length);
    return true;
  }

  return { onKeyDown, menuProps: { items, activeIndex, onHoverItem, onSelectItem } };
}

function keyOf({ start, rawQuery }: MentionToken): string {
  return `${start}:${rawQuery}`;
}
