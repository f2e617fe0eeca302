/*
 * Works out which agents can run an assistant and draws the select in which one is chosen. The
 * page body calls useAgentOptions and hands its result to the card, so the list is built once for
 * both the engine and the defaults. A choice goes through changeAgent, which also resets the
 * model, permission and thought level to auto, because they belong to the agent that was left.
 */
import { Bot } from 'lucide-react';
import { useEffect, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { useAuth } from '../../../base/auth/AuthProvider.tsx';
import { KestSelect } from '../../../base/widgets/KestSelect.tsx';
import { MODEL_SEARCH_THRESHOLD } from '../../../features/agent-options/model-menu.ts';
import { useManagedAgents } from '../../../state/agents/agent-runtime-catalog.ts';
import { resolveAgentAvatar, useAgentLogos } from '../../../state/agents/logos.ts';
import { AssistantAvatar } from '../../../state/assistants/AssistantAvatar.tsx';
import {
  buildRunnableAgentOptions,
  type RunnableAgentOption,
  searchAssistants,
} from '../../../state/assistants/assistant-helpers.ts';
import styles from './editor.module.css';
import { changeAgent } from './form.ts';
import { EditorFieldRow, EditorSectionCard, findPopupRoot } from './frame.tsx';
import type { AssistantEditorModel } from './use-assistant-editor.ts';

/** An account runs only its managed Codex, which a new assistant therefore starts with. */
export function useAgentOptions({ form, activeAssistant, preset }: AssistantEditorModel, localeKey: string) {
  const { commercial } = useAuth();
  // With commercial unset, all managed agents pass; with it set, just the built-in codex does.
  const agents = useManagedAgents().filter(
    ({ backend, agent_source }) => !commercial || (backend === 'codex' && agent_source === 'builtin'),
  );
  const options = buildRunnableAgentOptions(agents, localeKey, form.editAgent);
  // Applies only to a new assistant under commercial. A new form starts with the agent '', which
  // matches no option, so the first option is taken. An existing assistant keeps its agent even
  // when the list no longer has it.
  const needsChoice = commercial && !activeAssistant && !options.some(({ id }) => id === form.editAgent);
  const firstId = needsChoice ? options[0]?.id : undefined;
  // Presetting changes the form and so runs this again, but by then the agent is found among the
  // options, firstId is undefined and nothing more happens. With no options at all, nothing is
  // preset.
  useEffect(() => {
    if (firstId) preset(changeAgent(form, firstId));
  }, [firstId, form, preset]);
  return options;
}

interface AssistantEngineCardProps {
  editor: AssistantEditorModel;
  availableBackends: RunnableAgentOption[];
}

export function AssistantEngineCard({
  editor: { form, change, activeAssistant },
  availableBackends,
}: AssistantEngineCardProps) {
  const { t } = useTranslation();
  // The select's own filtering is turned off and searchAssistants filters by this text instead. It
  // is emptied when the popup closes, so the next opening starts from the full list.
  const [query, setQuery] = useState('');
  const isSearchable = availableBackends.length > MODEL_SEARCH_THRESHOLD;
  // Looked up in the full list and not in the search result, or the label of the current agent
  // would be lost while the typed text filters it out. If the agent is not in the list at all, the
  // select shows its bare id.
  const chosen = availableBackends.find(({ id }) => id === form.editAgent);
  return (
    <EditorSectionCard title={t('settings.assistantEngineSection')} legend="next">
      <EditorFieldRow
        label={t('settings.assistantMainAgent')}
        icon={Bot}
        hint={t('settings.assistantEngineAffectsDefaults')}
      >
        {(id) => (
          <KestSelect<string>
            id={id}
            value={form.editAgent || undefined}
            disabled={activeAssistant?.source === 'generated'}
            placeholder={t(isSearchable ? 'settings.assistantSearchAgent' : 'settings.assistantMainAgent')}
            options={searchAssistants(availableBackends, query).map((agent) => ({
              value: agent.id,
              label: <AgentLabel agent={agent} />,
            }))}
            labelRender={({ value }) => (chosen ? <AgentLabel agent={chosen} /> : value)}
            showSearch={isSearchable && { filterOption: false, searchValue: query, onSearch: setQuery }}
            notFoundContent={t('settings.assistantNoMatchingAgent')}
            getPopupContainer={findPopupRoot}
            onOpenChange={(isOpen) => isOpen || setQuery('')}
            onChange={(agentId) => change(changeAgent(form, agentId))}
          />
        )}
      </EditorFieldRow>
    </EditorSectionCard>
  );
}

/**
 * A 'fallback' result is passed on as no avatar, which leaves the substitute picture to
 * AssistantAvatar.
 */
function AgentLabel({ agent: { name, icon, runtimeKey, customAgentId, isExtension } }: { agent: RunnableAgentOption }) {
  const avatar = resolveAgentAvatar(useAgentLogos(), {
    icon,
    backend: runtimeKey,
    custom_agent_id: customAgentId,
    isExtension,
  });
  return (
    <span className={styles.agent}>
      <AssistantAvatar
        assistant={{ avatar: avatar.kind === 'fallback' ? undefined : avatar.value }}
        shape="bare"
        imageFit="contain"
        size={20}
      />
      {name}
      {isExtension && <span className={styles.extension}>ext</span>}
    </span>
  );
}
