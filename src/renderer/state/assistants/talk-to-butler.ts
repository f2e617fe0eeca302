import { mutate } from 'swr';
import { ipcBridge } from '../../../common/api/ipc-bridge.ts';
import { leaveFocus } from '../../base/keyboard/focus.ts';
import { toast } from '../../base/kit/feedback.ts';
import { i18n } from '../../base/language/i18n.ts';
import { globalNavigate, HOME_PATH } from '../../base/navigation/navigation.ts';
import type { GuidRouteState } from '../../base/navigation/route-state.ts';
import { findButlerAssistant } from '../agents/assistant-identity.ts';
import { ASSISTANTS_KEY } from './assistant-list.ts';

export function useTalkToButler(): typeof talkToButler {
  return talkToButler;
}

interface Request {
  prompt: string;
  files?: string[];
  /** The person has written a part of the prompt. */
  hasOwnWords?: boolean;
}

/** Opens the home page with the butler chosen and the prompt filled in. Without a butler the prompt still arrives. */
async function talkToButler({ prompt, files, hasOwnWords }: Request): Promise<void> {
  let selectedAssistantId: string | undefined;
  leaveFocus();
  try {
    const butler = findButlerAssistant(await ipcBridge.assistants.list.invoke());
    selectedAssistantId = butler?.id;
    if (butler?.enabled === false) {
      await ipcBridge.assistants.setState.invoke({ id: butler.id, enabled: true });
      await mutate(ASSISTANTS_KEY);
      toast.success(i18n.t('settings.talkToButler.enabledToast'));
    }
  } catch (error) {
    console.error('[talkToButler] failed to resolve/enable butler:', error);
  }
  const state: GuidRouteState = { selectedAssistantId, prefillPrompt: prompt, hasOwnWords, prefillFiles: files };
  globalNavigate(HOME_PATH, { state });
}
