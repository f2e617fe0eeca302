import { ChevronDown } from 'lucide-react';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { Assistant } from '../../../../common/records/assistant.ts';
import type { ModelProvider } from '../../../../common/records/provider.ts';
import { Field } from '../../../base/forms/Field.tsx';
import { KestSelect } from '../../../base/widgets/KestSelect.tsx';
import { GuidModelSelector, type GuidModels } from '../../../features/agent-options/GuidModelSelector.tsx';
import { WorkspaceFolderPicker } from '../../../features/workspace-picker/WorkspaceFolderPicker.tsx';
import { buildModelInfoFromNames } from '../../../state/agents/agent-runtime-catalog.ts';
import { isKestrixAssistant, toAssistantDisplayInfo } from '../../../state/agents/assistant-identity.ts';
import { AssistantAvatar } from '../../../state/assistants/AssistantAvatar.tsx';
import styles from './editor.module.css';
import { resolveProviderModel, type TaskForm } from './task-form.ts';

interface FieldsProps {
  form: TaskForm;
  /** Those that the built-in engine can use. */
  providers: ModelProvider[];
  onChange(changes: Partial<TaskForm>): void;
}

export function AssistantField(props: FieldsProps & { assistants: Assistant[]; isEditable: boolean; error?: string }) {
  const { form, providers, assistants, isEditable, error, onChange } = props;
  const { t, i18n } = useTranslation();
  const options = assistants.map((assistant) => {
    const obstacle =
      isKestrixAssistant(assistant) && providers.length === 0 ? t('cron.page.form.kestrixNoProvider') : undefined;
    const label = (
      <span className={styles.assistant}>
        <AssistantAvatar assistant={assistant} shape="bare" size={16} />
        {toAssistantDisplayInfo(assistant, i18n.language).name}
        {obstacle && <span className={styles.note}>{obstacle}</span>}
      </span>
    );
    return { value: assistant.id, label, title: obstacle, disabled: obstacle !== undefined };
  });
  const hint = isEditable ? undefined : t('cron.page.form.assistantLockedExistingConversation');

  return (
    <Field label={t('cron.page.form.assistant')} error={error} hint={hint}>
      {(control) => (
        <KestSelect<string>
          {...control}
          disabled={!isEditable}
          placeholder={t('cron.page.form.assistantPlaceholder')}
          value={form.assistantId}
          options={options}
          onChange={(assistantId) =>
            onChange({ assistantId, modelId: undefined, providerId: undefined, configOptions: undefined })
          }
        />
      )}
    </Field>
  );
}

export function AdvancedFields({ form, providers, assistant, onChange }: FieldsProps & { assistant?: Assistant }) {
  const { t } = useTranslation();
  const [isOpen, setOpen] = useState(
    Boolean(form.modelId || form.workspace || Object.keys(form.configOptions ?? {}).length),
  );
  const info = buildModelInfoFromNames(assistant?.models ?? []);
  const models: GuidModels | null = isKestrixAssistant(assistant)
    ? {
        kind: 'provider',
        providers,
        current: resolveProviderModel(form, providers),
        isLoading: false,
        onSelect: ({ id }, modelId) => onChange({ providerId: id, modelId }),
      }
    : info && { kind: 'agent', info, selectedId: form.modelId, onSelect: (modelId) => onChange({ modelId }) };

  return (
    <>
      <button type="button" className={styles.disclosure} aria-expanded={isOpen} onClick={() => setOpen(!isOpen)}>
        {t('cron.page.form.advancedSettings')}
        <ChevronDown aria-hidden />
      </button>
      {isOpen && (
        <div className={styles.columns}>
          {models && (
            <Field label={t('cron.page.form.model')}>
              {() => (
                <div className={styles.model}>
                  <GuidModelSelector models={models} thoughtLevelOption={null} onThoughtLevelSelect={() => {}} />
                </div>
              )}
            </Field>
          )}
          <Field label={t('cron.page.form.workspace')}>
            {() => (
              <WorkspaceFolderPicker
                value={form.workspace}
                onChange={(workspace) => onChange({ workspace })}
                placeholder={t('cron.page.form.selectFolder')}
                recentLabel={t('team.create.recentLabel')}
                chooseDifferentLabel={t('team.create.chooseDifferentFolder')}
              />
            )}
          </Field>
        </div>
      )}
    </>
  );
}
