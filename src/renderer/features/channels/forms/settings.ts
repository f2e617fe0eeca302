import { useTranslation } from 'react-i18next';
import useSWR from 'swr';
import { ipcBridge } from '../../../../common/api/ipc-bridge.ts';
import { resolveChannelAssistant, resolveChannelModel } from '../../../../common/channel-assistant.ts';
import type { Assistant } from '../../../../common/records/assistant.ts';
import type { ChannelPlatformSettings } from '../../../../common/records/channel.ts';
import type { ModelProvider } from '../../../../common/records/provider.ts';
import { toast } from '../../../base/kit/index.ts';
import { i18n } from '../../../base/language/i18n.ts';
import { useAgentObstacle } from '../../../state/agents/agent-obstacle.ts';
import { isKestrixAssistant } from '../../../state/agents/assistant-identity.ts';
import { useAssistantList } from '../../../state/assistants/assistant-list.ts';
import { useModelProviderList } from '../../../state/models/model-providers.ts';

const { channel } = ipcBridge;

/** Who answers on a platform, and with which model. What is shown is what the backend has saved. */
export function useChannelSettings(platform: string) {
  const { assistants, isLoading } = useAssistantList();
  const { providers, getAvailableModels, isReady } = useModelProviderList();
  const { data: settings, mutate } = useSWR(
    ['channel-settings', platform],
    () => channel.getPlatformSettings.invoke({ platform }),
    {
      onError: (error) => console.error(`[ChannelSettings] Failed to load the settings of ${platform}:`, error),
    },
  );
  const resolved = settings && !isLoading ? resolveChannelAssistant(settings.assistant, assistants) : undefined;
  const saved = settings?.default_model ?? null;
  const { model, hasBrokenSavedModel } = resolveChannelModel(saved, settings && isReady ? providers : []);

  async function save(
    request: Promise<void>,
    changes: Partial<ChannelPlatformSettings>,
    successKey: string,
    failureKey: string,
  ) {
    try {
      await request;
      await mutate((former) => former && { ...former, ...changes }, { revalidate: !settings });
      toast.success(i18n.t(successKey));
    } catch (error) {
      console.error(`[ChannelSettings] Failed to save the settings of ${platform}:`, error);
      toast.error(i18n.t(failureKey));
    }
  }

  function handleSelectModel({ id }: ModelProvider, use_model: string): void {
    const changes = { default_model: { id, use_model } };
    const request = channel.setDefaultModelSetting.invoke({ platform, ...changes });
    void save(request, changes, 'settings.assistant.modelSwitched', 'settings.assistant.modelSaveFailed');
  }

  function selectAssistant(chosen: Assistant): void {
    if (chosen.id === resolved?.assistant?.id) return;
    const changes = { assistant: { assistant_id: chosen.id } };
    void save(
      channel.setAssistantSetting.invoke({ platform, ...changes }),
      changes,
      'settings.assistant.agentSwitched',
      'common.saveFailed',
    );
    const [provider] = providers;
    const first = provider && getAvailableModels(provider)[0];
    if (isKestrixAssistant(chosen) && !model && provider && first) handleSelectModel(provider, first);
  }

  return {
    ...resolved,
    assistants,
    providers,
    model: model?.use_model,
    /** The saved one, when it is no longer on offer. */
    brokenModel: isReady && hasBrokenSavedModel ? saved?.use_model : undefined,
    lacksModel: isReady && settings !== undefined && !model,
    getAvailableModels,
    selectAssistant,
    handleSelectModel,
  };
}

/** Why a bot that is connected answers nobody. */
export function useChannelFault(platform: string): string | undefined {
  const { t } = useTranslation();
  const { assistant, hasBrokenSavedAssistant, brokenModel, lacksModel } = useChannelSettings(platform);
  const obstacle = useAgentObstacle(assistant);
  if (hasBrokenSavedAssistant) return t('conversation.agentError.codes.TEAM_ASSISTANT_NOT_FOUND.title');
  if (obstacle) return obstacle;
  if (!isKestrixAssistant(assistant)) return undefined;
  if (brokenModel) return t('conversation.welcome.modelGone', { model: brokenModel });
  return lacksModel ? t('settings.noAvailableModels') : undefined;
}
