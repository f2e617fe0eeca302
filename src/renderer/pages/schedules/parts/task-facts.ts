import { useTranslation } from 'react-i18next';
import useSWR from 'swr';
import type { Assistant, AssistantDefault } from '../../../../common/records/assistant.ts';
import type { CronJob } from '../../../../common/records/cron.ts';
import { translateEffort } from '../../../base/menus/select-option.ts';
import { useStore } from '../../../base/react/store.ts';
import { useAgentObstacle } from '../../../state/agents/agent-obstacle.ts';
import { useManagedAgents } from '../../../state/agents/agent-runtime-catalog.ts';
import { toAssistantDisplayInfo } from '../../../state/agents/assistant-identity.ts';
import { resolveAgentLogo, useAgentLogos } from '../../../state/agents/logos.ts';
import { useAssistantDetail, useAssistantList } from '../../../state/assistants/assistant-list.ts';
import { conversationCacheKey, getConversationOrNull } from '../../../state/conversations/conversation-cache.ts';
import { getListedConversation } from '../../../state/conversations/conversation-list.ts';
import { conversationMarks } from '../../../state/conversations/conversation-marks.ts';
import { isProviderLost, useProvidersQuery } from '../../../state/models/model-providers.ts';
import { getCronJobIdFromExtra } from '../../../state/schedules/jobs.ts';

export const AWAITING_ANSWER = 'conversation.taskSurface.activity.waitingInput';

export const EXECUTION_MODES = {
  new_conversation: { label: 'cron.page.form.newConversation', description: 'cron.detail.executionModeDescriptionNew' },
  existing: {
    label: 'cron.page.form.existingConversation',
    description: 'cron.detail.executionModeDescriptionExisting',
  },
};

export function getExecutionModeKeys({ target }: CronJob) {
  return EXECUTION_MODES[target.execution_mode || 'existing'];
}

/** The conversation that a task belongs to; null when it is gone. */
export function useHomeConversation(job: CronJob | undefined) {
  const id = job?.metadata.conversation_id;
  return useSWR(id ? conversationCacheKey(id) : null, () => getConversationOrNull(id ?? ''), {
    shouldRetryOnError: false,
  });
}

/** What will keep the next run from working, as far as it is known before. */
export function useTaskObstacle(job: CronJob, { assistant, isLost }: JobAgentMeta): string | undefined {
  const { t } = useTranslation();
  const obstacle = useAgentObstacle(assistant);
  const { data: providers } = useProvidersQuery();
  const isOngoing = job.target.execution_mode !== 'new_conversation';
  // An ongoing conversation goes on without the assistant with which it began, and with its own model.
  const home = useHomeConversation(isOngoing ? job : undefined);
  const configured = job.metadata.agent_config?.model;
  const [providerId, model] = isOngoing
    ? [home.data?.model?.id, home.data?.model?.use_model]
    : [configured?.provider_id, configured?.model];
  const isModelLost = providerId && isProviderLost(providers, providerId);
  const agents = useManagedAgents();
  const agentId = home.data?.extra.agent_id;
  if (agentId && agents.length > 0 && !agents.some(({ id }) => id === agentId)) {
    return t('conversation.agentError.codes.USER_AGENT_NOT_INSTALLED.title');
  }
  if (!isLost) return obstacle ?? (isModelLost ? t('conversation.welcome.modelGone', { model }) : undefined);
  return home.data || home.isLoading ? undefined : t('conversation.agentError.codes.TEAM_ASSISTANT_NOT_FOUND.title');
}

/**
 * What a run takes when its task names no model or thought level: what the assistant fixes, else what the person has chosen
 * last with it, in any chat.
 */
export function useUsualChoices(assistantId: string | undefined): { model?: string; level?: string } {
  const { t, i18n } = useTranslation();
  const { detail } = useAssistantDetail(assistantId, i18n.language);
  if (!detail) return {};
  const { defaults } = detail;
  const { last_model_id, last_thought_level_value } = detail.preferences;
  const describe = (choice: AssistantDefault<string> | undefined, last: string | undefined) =>
    choice?.mode === 'fixed' ? choice.value : last && t('cron.page.form.lastChosen', { choice: last });
  return {
    model: describe(defaults.model, last_model_id),
    level: describe(defaults.thought_level, last_thought_level_value && translateEffort(t, last_thought_level_value)),
  };
}

/** Whether a run of the task stands still until the person answers. */
export function useIsAwaitingAnswer({ id, target, metadata, state }: CronJob): boolean {
  return useStore(conversationMarks, ({ waitingConfirmationConversationIds }) => {
    const isHome = (conversationId: string) => conversationId === metadata.conversation_id;
    const isOwn = (conversationId: string) =>
      target.execution_mode === 'new_conversation'
        ? !isHome(conversationId) && getCronJobIdFromExtra(getListedConversation(conversationId)?.extra) === id
        : isHome(conversationId);
    return state.last_status === 'running' && [...waitingConfirmationConversationIds].some(isOwn);
  });
}

export interface JobAgentMeta {
  name?: string;
  /** The assistant; nothing when it has been deleted, or its agent is gone. */
  assistant?: Assistant;
  isLost?: boolean;
  /** An address or an emoji. */
  avatar?: string;
}

/** Gives the function that tells who runs a task. */
export function useJobAgentMeta(): (job: CronJob) => JobAgentMeta {
  const { i18n } = useTranslation();
  // An assistant that is switched off is only kept out of the menus; its tasks run on.
  const { assistants, isLoading } = useAssistantList();
  const logos = useAgentLogos();

  return function getJobAgentMeta({ metadata: { agent_config, agent_type = '' } }) {
    const backend = agent_type.replace(/^(cli:)?(preset:)?/, '');
    const name = agent_config?.name || backend;
    if (!agent_config?.assistant_id) return backend ? { name, avatar: resolveAgentLogo(logos, { backend }) } : {};
    const assistant = assistants.find(({ id }) => id === agent_config.assistant_id);
    return assistant
      ? { name: toAssistantDisplayInfo(assistant, i18n.language).name, avatar: assistant.avatar, assistant }
      : { name, isLost: !isLoading };
  };
}
