import { useMemo } from 'react';
import { useTranslation } from 'react-i18next';
import useSWR from 'swr';
import { ipcBridge } from '../../../common/api/ipc-bridge.ts';
import { useAgentLogos } from '../agents/logos.ts';
import { useAssistantList } from './assistant-list.ts';
import {
  type ConversationAssistantInfo,
  getAdapterId,
  getRemoteAgentId,
  type IdentifiedConversation,
  needsAssistantList,
  resolveConversationAssistant,
} from './conversation-assistant.ts';

const NO_INFO = { info: null, isLoading: false };

/** Asks only the sources that this conversation needs, since every row of the history calls it. */
export function useConversationAssistantInfo(
  conversation: IdentifiedConversation | null | undefined,
): ConversationAssistantInfo {
  const { language } = useTranslation().i18n;
  const logos = useAgentLogos();
  const list = useAssistantList({ isEnabled: Boolean(conversation && needsAssistantList(conversation)) });
  const assistants = list.isLoading ? undefined : list.assistants;

  // A source that cannot be read knows nothing, and the next one is asked.
  const adapters = useSWR(conversation && getAdapterId(conversation) ? 'extensions.acpAdapters' : null, () =>
    ipcBridge.extensions.getAcpAdapters.invoke().catch(() => []),
  ).data;
  const remoteId = (conversation && getRemoteAgentId(conversation)) ?? '';
  const remoteAgent = useSWR(remoteId ? `remote-agent.get.${remoteId}` : null, () =>
    ipcBridge.remoteAgent.get.invoke({ id: remoteId }).catch(() => null),
  ).data;

  return useMemo(
    () =>
      conversation
        ? resolveConversationAssistant(conversation, { language, logos, assistants, adapters, remoteAgent })
        : NO_INFO,
    [conversation, language, logos, assistants, adapters, remoteAgent],
  );
}
