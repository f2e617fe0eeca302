import { useMemo } from 'react';
import { useAssistantList } from './assistant-list.ts';
import { sortAssistantsByOrder, useAssistantOrder } from './assistant-order.ts';

/** The enabled assistants, in the person's order. */
export function usePresetAssistants() {
  const { assistants, isLoading, retry } = useAssistantList();
  const order = useAssistantOrder();
  const presetAssistants = useMemo(() => sortAssistantsByOrder(assistants, order), [assistants, order]);
  return { presetAssistants, isLoading, refresh: retry };
}
