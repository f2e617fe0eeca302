/*
 * Renders the assistant select of the task form and the fold-out section with its model and
 * workspace. The form's values belong to the caller: both parts read `form` and report partial
 * changes through `onChange`, and only the open state of the section is kept here. For the model,
 * the kind of assistant decides which offers are built, and the same offers then tell whether the
 * chosen model still exists.
 */
import type { TFunction } from 'i18next';
import { ChevronDown } from 'lucide-react';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { ManagedAgent } from '../../../../common/records/agent.ts';
import type { Assistant } from '../../../../common/records/assistant.ts';
import type { ModelProvider } from '../../../../common/records/provider.ts';
import { Field } from '../../../base/forms/Field.tsx';
import { KestSelect } from '../../../base/widgets/KestSelect.tsx';
import { GuidModelSelector, type GuidModels } from '../../../features/agent-options/GuidModelSelector.tsx';
import { WorkspaceFolderPicker } from '../../../features/workspace-picker/WorkspaceFolderPicker.tsx';
import {
  buildModelInfoFromNames,
  parseRuntimeModelInfo,
  useManagedAgents,
} from '../../../state/agents/agent-runtime-catalog.ts';
import { isKestrixAssistant, toAssistantDisplayInfo } from '../../../state/agents/assistant-identity.ts';
import { AssistantAvatar } from '../../../state/assistants/AssistantAvatar.tsx';
import { useUsualChoices } from '../parts/task-facts.ts';
import styles from './editor.module.css';
import { resolveProviderModel, type TaskForm } from './task-form.ts';

interface FieldsProps {
  form: TaskForm;
  /** The providers that the built-in engine can use. */
  providers: ModelProvider[];
  /**
   * Receives only the fields that change. A key that is present with the value undefined clears
   * that field, while a key left out keeps it.
   */
  onChange(changes: Partial<TaskForm>): void;
}

interface AssistantFieldProps extends FieldsProps {
  assistants: Assistant[];
  /** The name of the chosen one, when it is no longer in the list. */
  lostName?: string;
  /** Why its agent does not answer at present. */
  warning?: string;
  /**
   * When false, the select is disabled and its hint explains the lock in place of any warning.
   */
  isEditable: boolean;
  error?: string;
}

export function AssistantField(props: AssistantFieldProps) {
  const { form, providers, assistants, lostName, warning, isEditable, error, onChange } = props;
  const { t, i18n } = useTranslation();
  const options = assistants.map((assistant) => {
    // Only assistants of the built-in engine depend on the provider list. With no provider they
    // stay visible but cannot be picked, and the reason is shown in the label and as the title.
    const obstacle =
      isKestrixAssistant(assistant) && providers.length === 0 ? t('cron.page.form.kestrixNoProvider') : undefined;
    // The plain name goes into the option beside the label, because the label is an element and
    // the search filters on `name`.
    const { name } = toAssistantDisplayInfo(assistant, i18n.language);
    const label = (
      <span className={styles.assistant}>
        <AssistantAvatar assistant={assistant} shape="bare" size={16} />
        {name}
        {obstacle && <span className={styles.note}>{obstacle}</span>}
      </span>
    );
    return { value: assistant.id, name, label, title: obstacle, disabled: obstacle !== undefined };
  });
  const hint = isEditable ? warning : t('cron.page.form.assistantLockedExistingConversation');

  // A lost assistant is put first as a disabled option, so the select can show its name for an id
  // that no other option has. Picking another assistant clears the model, provider and config
  // options, which were chosen for the former one. The workspace is not among the changes and
  // stays.
  return (
    <Field label={t('cron.page.form.assistant')} error={error} hint={hint}>
      {(control) => (
        <KestSelect<string>
          {...control}
          disabled={!isEditable}
          showSearch={{ optionFilterProp: 'name' }}
          placeholder={t('cron.page.form.assistantPlaceholder')}
          value={form.assistantId}
          options={lostName ? [{ value: form.assistantId, label: lostName, disabled: true }, ...options] : options}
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
  const agent = useManagedAgents().find(({ id }) => id === assistant?.agent_id);
  // Evaluated on the first render only. A form that already has a model, a workspace or a config
  // option starts unfolded, so that the choice is not hidden. Later edits neither open nor close
  // the section.
  const [isOpen, setOpen] = useState(
    Boolean(form.modelId || form.workspace || Object.keys(form.configOptions ?? {}).length),
  );
  const models = offerModels(form, { assistant, agent, providers, t, onChange });
  const usual = useUsualChoices(assistant?.id);
  // With no model chosen, or no offers at all, nothing counts as gone. If the form holds model "a"
  // and the agent offers "b" and "c", the field shows an error that names "a".
  const isModelGone = form.modelId !== undefined && models !== null && !isOffered(models, form.modelId);

  return (
    <>
      <button type="button" className={styles.disclosure} aria-expanded={isOpen} onClick={() => setOpen(!isOpen)}>
        {t('cron.page.form.advancedSettings')}
        <ChevronDown aria-hidden />
      </button>
      {isOpen && (
        <div className={styles.columns}>
          {models && (
            <Field
              label={t('cron.page.form.model')}
              error={isModelGone ? t('conversation.welcome.modelGone', { model: form.modelId }) : undefined}
              hint={models.kind === 'agent' && !form.modelId ? usual.model : undefined}
            >
              {() => (
                <div className={styles.model}>
                  <GuidModelSelector models={models} />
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

interface Offers extends Pick<FieldsProps, 'providers' | 'onChange'> {
  assistant: Assistant | undefined;
  agent: ManagedAgent | undefined;
  t: TFunction;
}

/** What the home page offers for this assistant. What is not chosen stays the assistant's own default. */
function offerModels(form: TaskForm, { assistant, agent, providers, t, onChange }: Offers): GuidModels | null {
  // Here a choice is a provider together with a model, so both are reported in one change and
  // cannot drift apart. The other branch reports the model alone.
  if (isKestrixAssistant(assistant)) {
    const current = resolveProviderModel(form, providers);
    const onSelect = ({ id }: ModelProvider, modelId: string) => onChange({ providerId: id, modelId });
    return { kind: 'provider', providers, current, isLoading: false, onSelect };
  }
  // What the agent itself reports comes first, and the assistant's list of model names is used
  // only when there is no such report. The label is replaced on a copy, so the object from the
  // catalog is not altered. If neither source yields anything, the result is null and the caller
  // leaves out the model field.
  const offered = parseRuntimeModelInfo(agent) ?? buildModelInfoFromNames(assistant?.models ?? []);
  const info = offered && { ...offered, current_model_label: t('common.defaultModel') };
  const onSelect = (modelId: string) => onChange({ modelId });
  return info && { kind: 'agent', info, selectedId: form.modelId, onSelect };
}

/**
 * For providers the lookup was already made when the offers were built, so an undefined `current`
 * means that the form's choice was not found. For agents the id is searched in the list, and
 * missing info counts as offered, which avoids an error without evidence.
 */
function isOffered(models: GuidModels, modelId: string): boolean {
  return models.kind === 'provider'
    ? models.current !== undefined
    : (models.info?.available_models.some(({ id }) => id === modelId) ?? true);
}
