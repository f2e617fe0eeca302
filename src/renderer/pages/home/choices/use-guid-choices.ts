import { useEffect } from 'react';
import { useTranslation } from 'react-i18next';
import type { Assistant, AssistantDetail } from '../../../../common/records/assistant.ts';
import { useAuth } from '../../../base/auth/AuthProvider.tsx';
import { translateLevels } from '../../../base/menus/select-option.ts';
import { toggled } from '../../../base/values/toggled.ts';
import type { GuidModels } from '../../../features/agent-options/GuidModelSelector.tsx';
import {
  buildModelInfoFromNames,
  parseRuntimeModelInfo,
  parseRuntimeModeOptions,
  parseRuntimeThoughtLevel,
  useManagedAgentsQuery,
} from '../../../state/agents/agent-runtime-catalog.ts';
import { getAssistantBackend, isKestrixAssistant } from '../../../state/agents/assistant-identity.ts';
import { useMcpServerCatalog } from '../../../state/mcp/catalog.ts';
import { useModelProviderList } from '../../../state/models/model-providers.ts';
import { AUTO_EFFORT, buildReasoningEffortOption } from '../../../state/models/reasoning-effort.ts';
import { useAvailableSkills } from '../../../state/skills/available-skills.ts';
import { changeChat, type NewChat } from '../new-chats.ts';
import { MANAGED_CODEX_MODES, MANAGED_CODEX_THOUGHT_LEVEL, selectManagedProviders } from './managed-codex.ts';
import { type HandChoices, resolveAssistantDefaults, resolveChoices } from './resolve-choices.ts';

export type GuidChoices = ReturnType<typeof useGuidChoices>;

/** Everything that can be chosen for a new conversation with this assistant, and what is chosen. */
export function useGuidChoices(chat: NewChat, assistant: Assistant | undefined, detail: AssistantDetail | undefined) {
  const { t } = useTranslation();
  const { data: agents, isLoading: isLoadingAgents } = useManagedAgentsQuery();
  const agent = agents?.find(({ id }) => id === assistant?.agent_id);
  const { commercial } = useAuth();
  const isManagedCodex = commercial && getAssistantBackend(assistant) === 'codex';
  const { providers: allProviders, isLoading: isLoadingModels } = useModelProviderList();
  const providers = commercial ? selectManagedProviders(allProviders) : allProviders;
  const { skills, isLoading: isLoadingSkills } = useAvailableSkills();
  const { mcpServers, isLoading: isLoadingServers } = useMcpServerCatalog();
  const { id: chatId, choices: stored } = chat;
  const { effort = AUTO_EFFORT } = stored;

  // Another assistant starts from its own defaults.
  const assistantId = assistant?.id;
  const storedId = stored.assistantId;
  const hand: HandChoices = storedId === assistantId ? stored : {};
  useEffect(() => {
    if (!assistantId || storedId === assistantId) return;
    changeChat(chatId, ({ choices }) => ({ choices: { assistantId, effort: choices.effort } }));
  }, [chatId, assistantId, storedId]);
  const choose = (change: HandChoices) => changeChat(chatId, ({ choices }) => ({ choices: { ...choices, ...change } }));

  const modelInfo = parseRuntimeModelInfo(agent) ?? buildModelInfoFromNames(assistant?.models ?? []);
  const modes = isManagedCodex ? MANAGED_CODEX_MODES : parseRuntimeModeOptions(agent);
  const thoughtLevel = parseRuntimeThoughtLevel(agent) ?? (isManagedCodex ? MANAGED_CODEX_THOUGHT_LEVEL : null);
  const offers = { providers, modelInfo, modes, thoughtLevel };
  const isKestrix = isKestrixAssistant(assistant);

  const chosen = resolveChoices(offers, resolveAssistantDefaults(detail), hand);
  const level = isKestrix ? buildReasoningEffortOption(chosen.providerModel, effort) : chosen.thoughtLevel;
  const models: GuidModels =
    isKestrix || isManagedCodex
      ? {
          kind: 'provider',
          providers,
          isLoading: isLoadingModels,
          current: chosen.providerModel,
          onSelect: ({ id }, use_model) => choose({ providerModel: { id, use_model } }),
        }
      : {
          kind: 'agent',
          info: modelInfo,
          selectedId: chosen.agentModel,
          onSelect: (agentModel) => choose({ agentModel }),
        };
  const mcpIds = chosen.mcpIds.filter((id) => mcpServers.some((server) => server.id === id));

  const lacksRuntime = !isManagedCodex || assistant?.agent_status === 'missing';
  const lacksModel = models.kind === 'provider' && !models.current;
  const lack = lacksRuntime ? 'runtime' : lacksModel ? 'model' : undefined;

  return {
    models,
    thoughtLevel: translateLevels(t, level),
    mode: chosen.mode,
    skillNames: chosen.skillNames,
    mcpIds,
    agent,
    /** The key of the text that says why the account cannot start a conversation. */
    managedRefusal: commercial && lack ? `conversation.managedError.${lack}.body` : undefined,
    isLoadingModels,
    /** While this loads, something that was chosen, or is the assistant's own, may be missing here. */
    isLoading: isLoadingModels || isLoadingAgents || isLoadingServers || isLoadingSkills,
    backend: getAssistantBackend(assistant),
    setThoughtLevel: (value: string) => choose(isKestrix ? { effort: value } : { thoughtLevel: value }),
    modes: modes.options,
    setMode: (mode: string) => choose({ mode }),
    skills,
    setSkillNames: (skillNames: string[]) => choose({ skillNames }),
    mcpServers,
    toggleMcpServer: (id: string) => choose({ mcpIds: toggled(mcpIds, id) }),
  };
}
