import { isRecord } from '../../../common/values.ts';
import { firstText } from '../values/fields.ts';

/** What other pages may ask of the home page, as the state of their navigation. It acts once. */
export interface GuidRouteState {
  /** Pick the remembered or the default assistant anew. */
  resetAssistant?: boolean;
  selectedAssistantId?: string;
  prefillPrompt?: string;
  /** The person has written a part of the prompt, which must not be lost. */
  hasOwnWords?: boolean;
  /** Paths of uploaded files that come with the prompt. */
  prefillFiles?: string[];
  /** Append the prompt to what the composer holds. */
  preservePrefillDraft?: boolean;
  workspace?: string;
}

export function parseGuidRouteState(state: unknown): GuidRouteState {
  if (!isRecord(state)) return {};
  return {
    resetAssistant: state.resetAssistant === true,
    selectedAssistantId: firstText(state.selectedAssistantId),
    prefillPrompt: firstText(state.prefillPrompt),
    hasOwnWords: state.hasOwnWords === true,
    prefillFiles: Array.isArray(state.prefillFiles) ? state.prefillFiles.flatMap((path) => firstText(path) ?? []) : [],
    preservePrefillDraft: state.preservePrefillDraft === true,
    workspace: firstText(state.workspace),
  };
}
