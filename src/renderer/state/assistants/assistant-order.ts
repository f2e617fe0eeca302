import { useMemo } from 'react';
import type { Assistant } from '../../../common/records/assistant.ts';
import { changeClientSetting, useClientSetting } from '../settings/client-setting.ts';

const ORDER_SETTING = 'assistants.enabledOrder';
const SOURCE_RANKS: Record<string, number> = { generated: 0, user: 1, builtin: 2 };

type Sortable = Pick<Assistant, 'id' | 'enabled' | 'source' | 'sort_order'>;

/** The ids in the order in which the person put them. */
export function useAssistantOrder(): string[] {
  const stored = useClientSetting(ORDER_SETTING);
  return useMemo(() => toIds(stored), [stored]);
}

export async function changeAssistantOrder(change: (order: string[]) => string[]): Promise<void> {
  await changeClientSetting(ORDER_SETTING, (stored) => change(toIds(stored)));
}

function toIds(stored: unknown): string[] {
  return Array.isArray(stored) ? stored.flatMap((id: unknown) => (typeof id === 'string' && id.trim()) || []) : [];
}

/** The order after one was switched: an assistant that is enabled again goes to the end. */
export function reorderAssistantIds(
  assistants: readonly Sortable[],
  order: readonly string[],
  id: string,
  isEnabled: boolean,
): string[] {
  const others = sortAssistantsByOrder(assistants, order).flatMap((one) => (one.id === id ? [] : one.id));
  return isEnabled ? [...others, id] : others;
}

/** The enabled assistants: first those of the saved order, then the others by their source. */
export function sortAssistantsByOrder<Item extends Sortable>(assistants: readonly Item[], order: readonly string[]) {
  const place = ({ id }: Item) => (order.includes(id) ? order.indexOf(id) : order.length);
  const rank = ({ source }: Item) => SOURCE_RANKS[source] ?? 1;
  return assistants
    .filter(({ enabled }) => enabled !== false)
    .sort(
      (a, b) => place(a) - place(b) || rank(a) - rank(b) || a.sort_order - b.sort_order || a.id.localeCompare(b.id),
    );
}
