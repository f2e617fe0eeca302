import { ipcBridge } from '../../../../common/api/ipc-bridge.ts';
import type { MediaProfile } from '../../../../common/records/media.ts';
import { authStore } from '../../../base/auth/session.ts';
import { toast } from '../../../base/kit/feedback.ts';
import { i18n } from '../../../base/language/i18n.ts';
import { unwrapBridgeResult } from '../../../base/transport/bridge-result.ts';
import { getErrorMessage } from '../../../base/values/error-message.ts';
import { findManagedError } from '../../../state/messages/managed-errors.ts';
import { editText } from '../../composer/edit-text.ts';
import { buildMediaRequest, changeMediaDraft, getMediaDraft, getMediaOptions } from '../draft.ts';

const TEXTS_OF_CODES: Record<string, string> = {
  PROMPT_NO_MODEL: 'optimizationNoModel',
  PROMPT_TIMEOUT: 'optimizationTimeout',
  PROMPT_REFERENCE: 'optimizationReferenceError',
  PROMPT_RESPONSE: 'optimizationResponseError',
};

/** Replaces the draft's prompt, unless the person has changed something or left while the model was writing. */
export async function optimizeDraft(
  draftKey: string,
  profile: MediaProfile,
  getText: () => HTMLTextAreaElement | null,
): Promise<void> {
  const { kind } = profile;
  const readRequest = () => buildMediaRequest(profile, getMediaDraft(draftKey), getMediaOptions(kind));
  const asked = readRequest();
  try {
    const answer = await ipcBridge.mediaStudio.optimizePrompt.invoke({ ...asked, kind, language: i18n.language });
    const { prompt, model, referencesIgnored } = unwrapBridgeResult(answer);
    const text = getText();
    if (!text || JSON.stringify(readRequest()) !== JSON.stringify(asked))
      return toast.info(i18n.t('settings.media.optimizationStale'));
    // The person's own words come back with Undo.
    editText(text, { text: prompt, caret: prompt.length }, (next) => changeMediaDraft(draftKey, { prompt: next }));
    toast.success(i18n.t('settings.media.optimized', { model }));
    if (referencesIgnored > 0) toast.info(i18n.t('settings.media.optimizationReferencesSkipped'));
  } catch (error) {
    toast.error(describeMediaFailure(error));
  }
}

/** The optimiser fails with codes, also when it prepares a generation with skills. So do an account's models. */
export function describeMediaFailure(error: unknown): string {
  const text = getErrorMessage(error);
  const managed = authStore.get().commercial && findManagedError(text);
  if (managed) return i18n.t(`conversation.managedError.${managed.kind}.title`);
  if (!text.startsWith('PROMPT_')) return text;
  const key = TEXTS_OF_CODES[text];
  const detail = text.replace('PROMPT_HTTP_', 'HTTP ');
  return key ? i18n.t(`settings.media.${key}`) : `${i18n.t('settings.media.optimizationFailed')} (${detail})`;
}
