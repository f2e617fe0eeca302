import { mutate } from 'swr';
import { ipcBridge } from '../../../../common/api/ipc-bridge.ts';
import type { Assistant } from '../../../../common/records/assistant.ts';
import { toastFailure } from '../../../base/forms/feedback.ts';
import { mergeChanges } from '../../../base/values/merge.ts';
import { moveAssistant } from '../../../state/assistants/assistant-helpers.ts';
import { ASSISTANTS_KEY, assistantDetailKey, switchAssistant } from '../../../state/assistants/assistant-list.ts';
import {
  changeAssistantOrder,
  reorderAssistantIds,
  sortAssistantsByOrder,
} from '../../../state/assistants/assistant-order.ts';

export interface OrderedAssistants {
  assistants: Assistant[];
  assistantOrder: string[];
  localeKey: string;
}

export function reportFailure(logLine: string, error: unknown): void {
  console.error(logLine, error);
  toastFailure('common.failed')(error);
}

export async function refreshAssistant(id: string, localeKey: string): Promise<void> {
  await Promise.all([mutate(ASSISTANTS_KEY), mutate(assistantDetailKey(id, localeKey))]);
}

export async function reorderEnabledAssistants(list: OrderedAssistants, movedId: string, targetId: string) {
  if (movedId === targetId) return;
  try {
    await changeAssistantOrder((order) =>
      moveAssistant(sortAssistantsByOrder(list.assistants, order), movedId, targetId).map(({ id }) => id),
    );
  } catch (error) {
    reportFailure('Failed to reorder enabled assistants:', error);
  }
}

export async function handleToggleEnabled(list: OrderedAssistants, id: string, enabled: boolean): Promise<void> {
  const { assistants, assistantOrder, localeKey } = list;
  const before = sortAssistantsByOrder(assistants, assistantOrder).map((one) => one.id);
  const reorder = (order: string[]) => reorderAssistantIds(assistants, order, id, enabled);
  let isOrderSaved = false;
  try {
    await switchAssistant(id, enabled, async () => {
      await changeAssistantOrder(reorder);
      isOrderSaved = true;
      await ipcBridge.assistants.setState.invoke({ id, enabled });
    });
  } catch (error) {
    reportFailure('Failed to toggle assistant:', error);
    if (isOrderSaved) {
      await changeAssistantOrder((order) => mergeChanges(reorder(assistantOrder), before, order)).catch(
        (failure: unknown) => console.error('Failed to restore assistant order after toggle failure:', failure),
      );
    }
  }
  await refreshAssistant(id, localeKey);
}
