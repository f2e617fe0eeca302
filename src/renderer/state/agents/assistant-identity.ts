/*
 * Finds assistants in a catalogue and turns them into the name, logo and backend that a view
 * shows. A catalogue record and the assistant stored with a conversation end in the same shape,
 * both with their avatar passed through `avatarToLogo`; only the catalogue record has its name
 * translated.
 */
import { normalizeLanguageCode, type SupportedLanguage } from '../../../common/language.ts';
import type { Assistant } from '../../../common/records/assistant.ts';
import type { ConversationAssistant } from '../../../common/records/conversation.ts';
import { avatarToLogo, type LogoFields } from './avatar.ts';

export const BUTLER_ASSISTANT_ID = 'kestui-assistant';

export interface AssistantDisplayInfo extends LogoFields {
  name: string;
  backend?: string;
  assistantId?: string;
}

export type AssistantProfile = Pick<Assistant, 'id' | 'name' | 'name_i18n' | 'avatar' | 'agent'>;
type WithAgent = Pick<Assistant, 'agent'> | null | undefined;

export function findButlerAssistant<Item extends { id: string }>(assistants: readonly Item[]): Item | undefined {
  return assistants.find(({ id }) => id.replace(/^builtin-/, '') === BUTLER_ASSISTANT_ID);
}

/** Stored ids may carry a prefix that the catalogue's do not. The first candidate that is found wins. */
export function findAssistantByIdVariant<Item extends { id: string }>(
  assistants: readonly Item[],
  candidateIds: readonly string[],
): Item | undefined {
  // The order of the candidates outranks the order of the list.
  for (const candidate of candidateIds) {
    const wanted = [candidate, candidate.replace('builtin-', '')];
    // A stored `ext-writer` or `builtin-writer` finds the entry `writer`, but a stored `writer`
    // does not find an entry `ext-writer`.
    const found = assistants.find(({ id }) => [id, `builtin-${id}`, `ext-${id}`].some((form) => wanted.includes(form)));
    if (found) return found;
  }
  return undefined;
}

export function getAssistantBackend(assistant: WithAgent): string {
  // An empty `acp_backend` gives way to the type as well, and without an agent the result is an
  // empty string.
  return assistant?.agent?.acp_backend || assistant?.agent?.type || '';
}

export function isKestrixAssistant(assistant: WithAgent): boolean {
  return assistant?.agent?.type === 'kestrix';
}

export function isBuiltinCodexAssistant(assistant: Pick<Assistant, 'agent' | 'source'>): boolean {
  // A generated assistant is left out even when its agent is builtin.
  const isBuiltin = assistant.agent?.source === 'builtin' && assistant.source !== 'generated';
  return isBuiltin && getAssistantBackend(assistant) === 'codex';
}

/** @public For any view that names a model by hand. */
export function getModelDisplayLabel(labels: { selectedLabel?: string; fallbackLabel: string }): string {
  return labels.selectedLabel || labels.fallbackLabel;
}

/** The locale under which an assistant keeps its texts for this language. */
export function toAssistantLocale(language: string): SupportedLanguage {
  // Checked before the cut to two letters, which would reduce `zh-TW` to `zh` and lose the region.
  return /^zh[-_]tw/i.test(language) ? 'zh-TW' : normalizeLanguageCode(language.slice(0, 2));
}

export function toAssistantDisplayInfo(assistant: AssistantProfile, language: string): AssistantDisplayInfo {
  const { id, name, name_i18n, avatar } = assistant;
  // Empty texts are passed over, down to the id, and an empty backend becomes undefined.
  return {
    name: name_i18n?.[toAssistantLocale(language)] || name_i18n?.[language] || name || id,
    ...avatarToLogo(avatar),
    backend: getAssistantBackend(assistant) || undefined,
    assistantId: id,
  };
}

export function toConversationAssistantDisplayInfo(assistant: ConversationAssistant): AssistantDisplayInfo {
  const { id, name, avatar, backend } = assistant;
  return { name, ...avatarToLogo(avatar), backend, assistantId: id };
}
