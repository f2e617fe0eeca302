import { mutate } from 'swr';
import { ipcBridge } from '../../../../common/api/ipc-bridge.ts';
import type { Assistant } from '../../../../common/records/assistant.ts';
import { toast } from '../../../base/kit/feedback.ts';
import { i18n } from '../../../base/language/i18n.ts';
import { moveAssistant } from '../../../state/assistants/assistant-helpers.ts';
import { ASSISTANTS_KEY, assistantDetailKey } from '../../../state/assistants/assistant-list.ts';
import {
  reorderAssistantIds,
  setAssistantOrder,
  sortAssistantsByOrder,
} from '../../../state/assistants/assistant-order.ts';

export interface OrderedAssistants {
  assistants: Assistant[];
  assistantOrder: string[];
  localeKey: string;
}

export function reportFailure(logLine: string, error: unknown): void {
  console.error(logLine, error);
  toast.error(i18n.t('common.failed'));
}

export async function refreshAssistant(id: string, localeKey: string): Promise<void> {
  await Promise.all([mutate(ASSISTANTS_KEY), mutate(assistantDetailKey(id, localeKey))]);
}

export async function reorderEnabledAssistants(list: OrderedAssistants, movedId: string, targetId: string) {
  const current = sortAssistantsByOrder(list.assistants, list.assistantOrder);
  const moved = moveAssistant(current, movedId, targetId);
  if (moved === current) return;
  try {
    await setAssistantOrder(moved.map(({ id }) => id));
  } catch (error) {
    reportFailure('Failed to reorder enabled assistants:', error);
  }
}

export async function handleToggleEnabled(list: OrderedAssistants, id: string, enabled: boolean): Promise<void> {
  const { assistants, assistantOrder, localeKey } = list;
  const previousOrder = sortAssistantsByOrder(assistants, assistantOrder).map((one) => one.id);
  let isOrderSaved = false;
  showEnabled(id, enabled);
  try {
    await setAssistantOrder(reorderAssistantIds(assistants, assistantOrder, id, enabled));
    isOrderSaved = true;
    await ipcBridge.assistants.setState.invoke({ id, enabled });
  } catch (error) {
    reportFailure('Failed to toggle assistant:', error);
    // The backend may be out of reach, and then no refresh would put the switch back.
    showEnabled(id, !enabled);
    if (isOrderSaved) {
      await setAssistantOrder(previousOrder).catch((failure: unknown) =>
        console.error('Failed to restore assistant order after toggle failure:', failure),
      );
    }
  }
  await refreshAssistant(id, localeKey);
}

function showEnabled(id: string, enabled: boolean): void {
  const change = (all?: Assistant[]) => all?.map((one) => (one.id === id ? { ...one, enabled } : one));
  void mutate(ASSISTANTS_KEY, change, { revalidate: false });
}
