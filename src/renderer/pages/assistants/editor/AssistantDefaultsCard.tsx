import { Brain, Cpu, Plug, ShieldCheck, Zap } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import { Link } from 'react-router';
import { brandDisplayText } from '../../../../common/backend-client/brand.ts';
import type { ManagedAgent } from '../../../../common/records/agent.ts';
import { isManagedProviderId } from '../../../../common/records/model.ts';
import { useAuth } from '../../../base/auth/AuthProvider.tsx';
import type { SelectChoice } from '../../../base/menus/select-option.ts';
import { describeMode } from '../../../features/agent-options/permission-modes.ts';
import {
  parseRuntimeModelInfo,
  parseRuntimeModeOptions,
  parseRuntimeThoughtLevel,
  useManagedAgents,
} from '../../../state/agents/agent-runtime-catalog.ts';
import { useModelProviderList } from '../../../state/models/model-providers.ts';
import { listAutoSkills } from '../../../state/skills/available-skills.ts';
import { DefaultListSelect, DefaultSelect } from './default-selects.tsx';
import { AUTO_CHOICE, chooseSkills, listChosenSkills } from './form.ts';
import { EditorFieldRow, EditorSectionCard } from './frame.tsx';
import type { AssistantEditorModel } from './use-assistant-editor.ts';

export function AssistantDefaultsCard({ editor, runtimeKey }: { editor: AssistantEditorModel; runtimeKey?: string }) {
  const { t } = useTranslation();
  const { form, change, availableSkills, availableMcpServers } = editor;
  const agent = useManagedAgents().find(({ id }) => id === form.editAgent);
  const models = useModelOptions(agent, runtimeKey);
  const permissions = parseRuntimeModeOptions(agent).options.map((mode) => describeMode(mode, runtimeKey, t));
  const levels = parseRuntimeThoughtLevel(agent)?.options;
  const builtinAutoSkills = listAutoSkills(availableSkills);
  const skillNames = new Set([...form.pendingSkills, ...availableSkills].map(({ name }) => name));
  return (
    <EditorSectionCard title={t('settings.assistantDefaultConfigSection')} legend="next">
      <EditorFieldRow
        label={t('settings.assistantDefaultModelLabel')}
        icon={Cpu}
        hint={t('settings.assistantDefaultConfigHint')}
      >
        {(id) => (
          <DefaultSelect
            id={id}
            isSearchable
            options={models}
            choice={form.defaultModel}
            onChange={(defaultModel) => change({ defaultModel })}
          />
        )}
      </EditorFieldRow>
      <EditorFieldRow label={t('settings.assistantDefaultPermissionLabel')} icon={ShieldCheck}>
        {(id) => (
          <DefaultSelect
            id={id}
            options={permissions}
            choice={form.defaultPermission}
            onChange={(defaultPermission) => change({ defaultPermission })}
          />
        )}
      </EditorFieldRow>
      {levels && (
        <EditorFieldRow label={t('settings.assistantDefaultThoughtLevelLabel')} icon={Brain}>
          {(id) => (
            <DefaultSelect
              id={id}
              options={levels}
              choice={
                levels.some(({ value }) => value === form.defaultThoughtLevel.value)
                  ? form.defaultThoughtLevel
                  : AUTO_CHOICE
              }
              onChange={(defaultThoughtLevel) => change({ defaultThoughtLevel })}
            />
          )}
        </EditorFieldRow>
      )}
      <EditorFieldRow
        label={t('settings.assistantDefaultSkillsLabel')}
        icon={Zap}
        hint={<Link to="/settings/skills">{t('settings.skillsHub.manageInHub')}</Link>}
      >
        {(id) => (
          <DefaultListSelect
            id={id}
            placeholder={t('settings.assistantDefaultSkillsLabel')}
            options={[...skillNames].map((name) => ({ value: name, label: name }))}
            choice={{ mode: form.defaultSkillsMode, value: listChosenSkills(form, builtinAutoSkills) }}
            onChange={(choice) => change(chooseSkills(choice, builtinAutoSkills))}
          />
        )}
      </EditorFieldRow>
      <EditorFieldRow
        label={t('settings.assistantDefaultMcpLabel')}
        icon={Plug}
        hint={<Link to="/settings/tools">{t('settings.assistantOpenMcpSettings')}</Link>}
      >
        {(id) => (
          <DefaultListSelect
            id={id}
            placeholder={t('settings.assistantSelectDefaultMcp')}
            options={availableMcpServers.map((server) => ({ value: server.id, label: brandDisplayText(server.name) }))}
            choice={{ mode: form.defaultMcpMode, value: form.selectedMcpIds }}
            onChange={({ mode, value }) => change({ defaultMcpMode: mode, selectedMcpIds: value })}
          />
        )}
      </EditorFieldRow>
    </EditorSectionCard>
  );
}

function useModelOptions(agent: ManagedAgent | undefined, runtimeKey: string | undefined): SelectChoice[] {
  const { commercial } = useAuth();
  const { providers, getAvailableModels } = useModelProviderList();
  if (runtimeKey !== 'kestrix' && !(commercial && runtimeKey === 'codex')) {
    return parseRuntimeModelInfo(agent)?.available_models.map(({ id, ...texts }) => ({ value: id, ...texts })) ?? [];
  }
  const options = providers
    .filter(({ id }) => !commercial || isManagedProviderId(id))
    .flatMap((provider) =>
      getAvailableModels(provider)
        .filter((model) => !commercial || provider.model_settings?.[model]?.openai_api_mode === 'responses')
        .map((model) => ({ value: model, label: `${provider.name || provider.id} · ${model}` })),
    );
  // The stored default names no provider, and the first one that offers the model serves it.
  return options.filter(({ value }, index) => options.findIndex((one) => one.value === value) === index);
}
