/*
 * Shows the dialog in which a task is created or edited, and saves the result. What the person
 * types is kept in `typed`, and each render passes it through `judgeForm`, whose `form` is what
 * the fields display and what gets saved. Changes flow back through `change` into `typed`. On
 * saving, the gaps are checked first, then the task is read afresh and merged with the edits, then
 * the agent config is built, and only then is the task stored.
 */
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { alwaysAsks } from '../../../../common/agent-modes.ts';
import { ipcBridge } from '../../../../common/api/ipc-bridge.ts';
import type { CronJob } from '../../../../common/records/cron.ts';
import { Field } from '../../../base/forms/Field.tsx';
import { FormDialog } from '../../../base/forms/FormDialog.tsx';
import { Input, Radio, Switch, toast } from '../../../base/kit/index.ts';
import { mergeChanges } from '../../../base/values/merge.ts';
import { useAgentObstacle } from '../../../state/agents/agent-obstacle.ts';
import { useManagedAgents } from '../../../state/agents/agent-runtime-catalog.ts';
import { useAssistantList } from '../../../state/assistants/assistant-list.ts';
import { usePresetAssistants } from '../../../state/assistants/preset-assistants.ts';
import { getTeamIdFromExtra } from '../../../state/conversations/team-id.ts';
import { formatConversationCreateError } from '../../../state/failures/word.ts';
import { useModelProviderList } from '../../../state/models/model-providers.ts';
import { describeCronSchedule } from '../../../state/schedules/wording.ts';
import { EXECUTION_MODES, useHomeConversation } from '../parts/task-facts.ts';
import { AdvancedFields, AssistantField } from './AssistantFields.tsx';
import styles from './editor.module.css';
import { ScheduleFields, TimeZoneField } from './ScheduleFields.tsx';
import {
  buildCronAgentConfig,
  judgeForm,
  openTaskForm,
  saveTask,
  selectUsableProviders,
  type TaskForm,
} from './task-form.ts';

/** Creates a task, or changes `editJob`. Open while it is mounted; a run meanwhile does not disturb what is typed. */
export function CronJobEditorModal({ editJob, onClose }: { editJob?: CronJob; onClose(): void }) {
  const { t } = useTranslation();
  // The initializer runs once per mount, so this stays the form as first opened, even if a new
  // `editJob` arrives in the meantime. The merge on saving needs it as the common starting point.
  const [opened] = useState(() => openTaskForm(editJob));
  const [typed, setForm] = useState(opened);
  // Gaps are computed from the first render on, but their messages stay hidden until a save is
  // tried, so a new form does not open full of errors.
  const [wasSubmitted, setSubmitted] = useState(false);
  const { assistants: all, isLoading } = useAssistantList();
  const { presetAssistants } = usePresetAssistants();
  // A task runs on with an assistant that was switched off since.
  const switchedOff = all.filter(({ id, enabled }) => id === opened.assistantId && enabled === false);
  // The assistant that the task had when opened is added if it is switched off. Others that are
  // switched off are not added from the full list.
  const assistants = [...presetAssistants, ...switchedOff];
  const providers = selectUsableProviders(useModelProviderList().providers);
  const home = useHomeKind(editJob);
  // While the list is loading, undefined is passed instead of a list that may be incomplete, so an
  // assistant not yet loaded can be told apart from one that is lost.
  const judged = judgeForm(typed, { job: editJob, home, assistants: isLoading ? undefined : assistants });
  const { form, assistant, isAssistantEditable, isAssistantLost, hasFullAccess, gaps } = judged;
  const lostText = t('conversation.agentError.codes.TEAM_ASSISTANT_NOT_FOUND.title');
  const obstacle = useAgentObstacle(assistant);
  const agent = useManagedAgents().find(({ id }) => id === assistant?.agent_id);
  // As long as the agent is not found in the list, it counts as one that does not always ask.
  const mayAsk = agent !== undefined && alwaysAsks(agent);
  const errorOf = (key: string | undefined) => (wasSubmitted && key ? t(key) : undefined);
  // Builds on the latest state and not on the rendered one, so two changes made before the next
  // render are both kept.
  const change = (changes: Partial<TaskForm>) => setForm((former) => ({ ...former, ...changes }));

  // Has three outcomes for the dialog: false when gaps remain and nothing was sent, true once the
  // task is stored, and an exception with a readable message when a step fails.
  async function save(): Promise<boolean> {
    setSubmitted(true);
    if (Object.values(gaps).some(Boolean)) return false;
    try {
      // For a new task there is nothing to read, so `job` stays undefined and the form is used as
      // it is.
      const job = editJob && (await ipcBridge.cron.getJob.invoke({ job_id: editJob.id }));
      // The merge gets three versions: the form as opened, the form as it stands now, and the task
      // as just read. With the first as the base, the person's edits can be told apart from what
      // changed elsewhere while the dialog was open.
      const merged = job ? mergeChanges(opened, form, openTaskForm(job)) : form;
      // Asked now: without the agent's own name for it, a task would not run with the permissions that it needs.
      const changed = isAssistantEditable
        ? buildCronAgentConfig(merged, {
            assistants,
            agents: await ipcBridge.acpConversation.getManagedAgents.invoke(),
            providers,
          })
        : undefined;
      // When the assistant is locked, `changed` is undefined, as no agent config was built.
      await saveTask(merged, changed, job);
    } catch (cause) {
      // The original error is kept as the cause, since the new message is worded for the person.
      throw new Error(formatConversationCreateError(cause, t), { cause });
    }
    toast.success(t(editJob ? 'cron.page.updateSuccess' : 'cron.page.createSuccess'));
    return true;
  }

  // The time zone field depends on `opened` and not on `form`. Choosing the person's own zone sets
  // the form's value to undefined, and the field must remain so that the foreign zone can be
  // chosen again. The execution mode is locked for a team's task and also while the home
  // conversation is still being looked up. A lost assistant without a stored name is shown by its
  // id.
  return (
    <FormDialog
      title={t(editJob ? 'cron.page.editTask' : 'cron.page.createTask')}
      saveText={t('cron.page.save')}
      failureTitle={t('common.saveFailed')}
      onSave={save}
      onClosed={onClose}
    >
      <Field label={t('cron.page.form.name')} error={errorOf(gaps.name)}>
        {(control) => (
          <Input
            {...control}
            dir={form.name ? 'auto' : undefined}
            placeholder={t('cron.page.form.namePlaceholder')}
            value={form.name}
            onChange={({ target }) => change({ name: target.value })}
          />
        )}
      </Field>
      <AssistantField
        {...{ form, providers, assistants }}
        warning={obstacle}
        lostName={isAssistantLost ? editJob?.metadata.agent_config?.name || form.assistantId : undefined}
        isEditable={isAssistantEditable}
        error={isAssistantLost && isAssistantEditable ? lostText : errorOf(gaps.assistant)}
        onChange={change}
      />
      {hasFullAccess && assistant && (
        <Field
          label={t('agentMode.permission')}
          hint={t(mayAsk ? 'cron.page.form.mayAsk' : 'agentMode.permissionMenu.kestrixFull')}
        >
          {({ id }) => <output id={id}>{t(`agentMode.permissionMenu.${mayAsk ? 'request' : 'full'}`)}</output>}
        </Field>
      )}
      <Field label={t('cron.page.form.executionMode')} hint={t(EXECUTION_MODES[form.executionMode].description)}>
        {({ id }) => (
          <Radio.Group
            id={id}
            disabled={home !== 'standalone'}
            value={form.executionMode}
            options={Object.entries(EXECUTION_MODES).map(([value, { label }]) => ({ value, label: t(label) }))}
            onChange={({ target }) => change({ executionMode: target.value })}
          />
        )}
      </Field>
      {home === 'team' && <p className={styles.note}>{t('cron.page.form.teamTaskExecutionModeLockedReason')}</p>}
      <Field label={t('cron.page.form.prompt')} error={errorOf(gaps.prompt)}>
        {(control) => (
          <Input.TextArea
            {...control}
            dir={form.prompt ? 'auto' : undefined}
            autoSize={{ minRows: 3, maxRows: 8 }}
            placeholder={t('cron.page.form.promptPlaceholder')}
            value={form.prompt}
            onChange={({ target }) => change({ prompt: target.value })}
          />
        )}
      </Field>
      <Field
        label={t('cron.page.form.queue')}
        hint={t('cron.page.form.queueHint')}
        aside={
          <Switch
            aria-label={t('cron.page.form.queue')}
            checked={form.isQueueProtected}
            onChange={(isQueueProtected) => change({ isQueueProtected })}
          />
        }
      >
        {() => null}
      </Field>
      <ScheduleFields
        value={form.schedule}
        keptWording={editJob && describeCronSchedule(editJob, t)}
        expressionError={errorOf(gaps.expression)}
        onChange={(schedule) => change({ schedule })}
      >
        {opened.timeZone && (
          <TimeZoneField
            foreign={opened.timeZone}
            value={form.timeZone}
            onChange={(timeZone) => change({ timeZone })}
          />
        )}
      </ScheduleFields>
      {isAssistantEditable && <AdvancedFields {...{ form, providers }} assistant={assistant} onChange={change} />}
    </FormDialog>
  );
}

/**
 * Once loading has ended, having no conversation counts as standalone, which is also what leaves
 * the mode open to choice for a new task.
 */
function useHomeKind(job: CronJob | undefined): 'standalone' | 'checking' | 'team' {
  const { data, isLoading } = useHomeConversation(job);
  if (isLoading) return 'checking';
  return getTeamIdFromExtra(data?.extra) ? 'team' : 'standalone';
}
