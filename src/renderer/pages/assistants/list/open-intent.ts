import { isRecord } from '../../../../common/values.ts';
import { firstText } from '../../../base/values/fields.ts';

const ASSISTANT_OPEN_INTENT_KEY = 'guid.openAssistantEditorIntent';

/** The assistant whose editor another page asked for. */
export function readOpenIntent(navigationState: unknown): string | undefined {
  const asked = (intent: unknown, field: string) =>
    isRecord(intent) && intent.openAssistantEditor === true ? firstText(intent[field]) : undefined;
  try {
    return (
      asked(navigationState, 'openAssistantId') ??
      asked(JSON.parse(sessionStorage.getItem(ASSISTANT_OPEN_INTENT_KEY) ?? 'null'), 'assistantId')
    );
  } catch (error) {
    console.error('[AssistantManagement] Failed to parse assistant open intent:', error);
    return undefined;
  }
}

export function clearOpenIntent(): void {
  try {
    sessionStorage.removeItem(ASSISTANT_OPEN_INTENT_KEY);
  } catch (error) {
    console.error('[AssistantManagement] Failed to clear assistant open intent:', error);
  }
}
