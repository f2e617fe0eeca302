import { useTranslation } from 'react-i18next';
import { useAuth } from '../../../base/auth/AuthProvider.tsx';
import { toAssistantLocale } from '../../../state/agents/assistant-identity.ts';
import { useAssistantDetail, useAssistantList } from '../../../state/assistants/assistant-list.ts';
import { hasMediaStudio } from '../../../state/media/profiles.ts';
import type { NewChat } from '../new-chats.ts';
import { getRememberedAssistantId, pickAssistant } from './assistant-choice.ts';
import { useGuidChoices } from './use-guid-choices.ts';

/** With whom a new chat begins, and how. */
export function useNewChat(chat: NewChat) {
  const { i18n } = useTranslation();
  const locale = toAssistantLocale(i18n.language);
  const { commercial } = useAuth();
  const { assistants, isLoading: isLoadingAssistants } = useAssistantList();
  const assistant = pickAssistant(assistants, chat.askedId, getRememberedAssistantId(), {
    commercial,
    hasStudio: hasMediaStudio() && !chat.isForWriter,
    shownId: chat.choices.assistantId,
  });
  const { detail, isCurrent, load } = useAssistantDetail(assistant?.id, locale);
  const choices = useGuidChoices(chat, assistant, detail);
  const isLoading = assistant ? !isCurrent || choices.isLoading : isLoadingAssistants;
  const isRefused = !assistant || choices.managedRefusal !== undefined;
  return {
    locale,
    assistants,
    assistant,
    detail,
    choices,
    /** Asks anew for what could not be learned. */
    load,
    /** Whether it is known to whom the message goes, and with which model and permissions; refused when to nobody. */
    recipient: isLoading ? ('loading' as const) : isRefused ? ('refused' as const) : ('known' as const),
  };
}
