import { useEffect } from 'react';
import { useTranslation } from 'react-i18next';
import type { Assistant, AssistantDetail } from '../../../../common/records/assistant.ts';
import { fieldsOf, textOf, textsOf, withoutAbsent } from '../../../../common/values.ts';
import { useAuth } from '../../../base/auth/AuthProvider.tsx';
import { onSignOut } from '../../../base/auth/session.ts';
import { translateLevels } from '../../../base/menus/select-option.ts';
import { createWrittenStore } from '../../../base/platform/written-store.ts';
import { useStore } from '../../../base/react/store.ts';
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
import { MANAGED_CODEX_MODES, MANAGED_CODEX_THOUGHT_LEVEL, selectManagedProviders } from './managed-codex.ts';
import { type HandChoices, resolveAssistantDefaults, resolveChoices } from './resolve-choices.ts';

export interface GuidHandChoices extends HandChoices {
  /** The assistant that they are for. */
  assistantId?: string;
  effort?: string;
}

/** They outlive the page together with the draft: it must not leave with more rights than were chosen for it. */
export const handChoicesStore = createWrittenStore('orvel.home-choices', readLeftChoices);
onSignOut(() => handChoicesStore.set({}));

export function readLeftChoices(value: unknown): GuidHandChoices {
  const left = fieldsOf(value);
  const { id, use_model } = fieldsOf(left.providerModel);
  return withoutAbsent({
    assistantId: textOf(left.assistantId),
    effort: textOf(left.effort),
    providerModel: typeof id === 'string' && typeof use_model === 'string' ? { id, use_model } : undefined,
    agentModel: textOf(left.agentModel),
    mode: textOf(left.mode),
    thoughtLevel: textOf(left.thoughtLevel),
    mcpIds: left.mcpIds ? textsOf(left.mcpIds) : undefined,
    skillNames: left.skillNames ? textsOf(left.skillNames) : undefined,
  });
}

export type GuidChoices = ReturnType<typeof useGuidChoices>;

/** Everything that can be chosen for a new conversation with this assistant, and what is chosen. */
export function useGuidChoices(assistant: Assistant | undefined, detail: AssistantDetail | undefined) {
  const { t } = useTranslation();
  const { data: agents, isLoading: isLoadingAgents } = useManagedAgentsQuery();
  const agent = agents?.find(({ id }) => id === assistant?.agent_id);
  const { commercial } = useAuth();
  const isManagedCodex = commercial && getAssistantBackend(assistant) === 'codex';
  const { providers: allProviders, isLoading: isLoadingModels } = useModelProviderList();
  const providers = commercial ? selectManagedProviders(allProviders) : allProviders;
  const { skills, isLoading: isLoadingSkills } = useAvailableSkills();
  const { mcpServers, isLoading: isLoadingServers } = useMcpServerCatalog();
  const stored = useStore(handChoicesStore);
  const { effort = AUTO_EFFORT } = stored;

  // Another assistant starts from its own defaults. A new chat with the same one has emptied the store, too.
  const assistantId = assistant?.id;
  const storedId = stored.assistantId;
  const hand: GuidHandChoices = storedId === assistantId ? stored : {};
  useEffect(() => {
    if (!assistantId || storedId === assistantId) return;
    handChoicesStore.update((former) => ({ assistantId, effort: former.effort }));
  }, [assistantId, storedId]);
  const choose = (change: GuidHandChoices) => handChoicesStore.update((former) => ({ ...former, ...change }));

  const modelInfo = parseRuntimeModelInfo(agent) ?? buildModelInfoFromNames(assistant?.models ?? []);
  const modes = isManagedCodex ? MANAGED_CODEX_MODES : parseRuntimeModeOptions(agent);
  const thoughtLevel = parseRuntimeThoughtLevel(agent) ?? (isManagedCodex ? MANAGED_CODEX_THOUGHT_LEVEL : null);
  const offers = { providers, modelInfo, modes, thoughtLevel };
  const isKestrix = isKestrixAssistant(assistant);

  function resolve(loaded: AssistantDetail | undefined) {
    const chosen = resolveChoices(offers, resolveAssistantDefaults(loaded), hand);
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
    return {
      models,
      thoughtLevel: translateLevels(t, level),
      mode: chosen.mode,
      skillNames: chosen.skillNames,
      mcpIds: chosen.mcpIds.filter((id) => mcpServers.some((server) => server.id === id)),
    };
  }
  const chosen = resolve(detail);

  const lacksRuntime = !isManagedCodex || assistant?.agent_status === 'missing';
  const lacksModel = chosen.models.kind === 'provider' && !chosen.models.current;
  const lack = lacksRuntime ? 'runtime' : lacksModel ? 'model' : undefined;

  return {
    ...chosen,
    /** The same choices with other defaults of the assistant, for a message that leaves before the page shows them. */
    resolve,
    agent,
    /** The key of the text that says why the account cannot start a conversation. */
    managedRefusal: commercial && lack ? `conversation.managedError.${lack}.body` : undefined,
    isLoadingModels,
    /** Until then something that was chosen, or is the assistant's own, may be missing here. */
    isLoading: isLoadingModels || isLoadingAgents || isLoadingServers || isLoadingSkills,
    backend: getAssistantBackend(assistant),
    setThoughtLevel: (value: string) => choose(isKestrix ? { effort: value } : { thoughtLevel: value }),
    modes: modes.options,
    setMode: (mode: string) => choose({ mode }),
    skills,
    setSkillNames: (skillNames: string[]) => choose({ skillNames }),
    mcpServers,
    toggleMcpServer: (id: string) => choose({ mcpIds: toggled(chosen.mcpIds, id) }),
  };
}
