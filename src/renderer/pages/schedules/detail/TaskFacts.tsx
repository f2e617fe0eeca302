/*
 * Lists the facts of one scheduled task as a description list, with a control to switch the task
 * and one to delete its saved skill. The task arrives as a prop, while hooks supply its agent,
 * home conversation, usual choices and obstacle. These are combined during render into labelled
 * rows. The saved skill is fetched separately under its own cache key, so its row can come and go
 * without the rest.
 */
import { Info, Trash2 } from 'lucide-react';
import type { ReactNode } from 'react';
import { useTranslation } from 'react-i18next';
import useSWR from 'swr';
import { ipcBridge } from '../../../../common/api/ipc-bridge.ts';
import type { CronJob } from '../../../../common/records/cron.ts';
import { Popconfirm, Switch, toast } from '../../../base/kit/index.ts';
import { translateEffort } from '../../../base/menus/select-option.ts';
import { getErrorMessage } from '../../../base/values/error-message.ts';
import { findDirection } from '../../../base/values/text.ts';
import { IconButton } from '../../../base/widgets/IconButton.tsx';
import { AssistantAvatar } from '../../../state/assistants/AssistantAvatar.tsx';
import { describeCronSchedule } from '../../../state/schedules/wording.ts';
import { type CronJobActions, TaskSwitch } from '../parts/TaskState.tsx';
import {
  getExecutionModeKeys,
  useHomeConversation,
  useJobAgentMeta,
  useTaskObstacle,
  useUsualChoices,
} from '../parts/task-facts.ts';
import styles from './detail.module.css';

export function TaskFacts({ job, actions }: { job: CronJob; actions: CronJobActions }) {
  const { t } = useTranslation();
  const agent = useJobAgentMeta()(job);
  const mode = getExecutionModeKeys(job);
  const { data: home } = useHomeConversation(job);
  // A task without an agent config leaves the model and workspace undefined and the options an
  // empty object, so the list of levels below is empty too.
  const { model_id, workspace, config_options = {} } = job.metadata.agent_config ?? {};
  const levels = Object.values(config_options).map((level) => translateEffort(t, level));
  // An ongoing conversation has settings of its own, which the person may have changed since.
  const isOngoing = home && job.target.execution_mode !== 'new_conversation';
  const usual = useUsualChoices(agent.assistant?.id);
  const obstacle = useTaskObstacle(job, agent);
  // The keys are translation keys that become the row labels, and a row with an empty value is
  // left out. While the home conversation is not loaded, the task's own model is shown, or else
  // the usual one. Joining no levels gives an empty string, which is why `||` and not `??` leads
  // on to the usual level.
  const settings = {
    'cron.page.form.model': isOngoing
      ? (home.model?.use_model ?? home.extra.current_model_id)
      : (model_id ?? usual.model),
    'cron.page.form.workspace': workspace,
    'acp.config.reasoning_effort': isOngoing ? undefined : levels.join(', ') || usual.level,
  };

  return (
    <dl className={styles.facts}>
      <Fact label={t('cron.detail.instructions')}>
        <p className={styles.prompt} dir={findDirection(job.target.payload.text)}>
          {job.target.payload.text || '-'}
        </p>
      </Fact>
      {agent.name && (
        <Fact label={t('cron.detail.assistant')}>
          <AssistantAvatar assistant={agent} shape="circle" size={28} />
          <span className={styles.assistant}>{agent.name}</span>
          {obstacle && <p className={styles.warning}>{obstacle}</p>}
        </Fact>
      )}
      <Fact label={t('cron.detail.repeats')}>
        <TaskSwitch job={job} actions={actions} />
        <bdi>{describeCronSchedule(job, t)}</bdi>
      </Fact>
      <Fact label={t('cron.page.form.executionMode')}>
        <span>{t(mode.label)}</span>
        <Info size={14} className={styles.quiet} aria-hidden />
        <p className={styles.explanation}>{t(mode.description)}</p>
      </Fact>
      <Fact label={t('cron.page.form.queue')}>
        <Switch disabled aria-label={t('cron.page.form.queue')} checked={job.state.queue_enabled} />
        <p className={styles.quiet}>{t('cron.page.form.queueHint')}</p>
      </Fact>
      {Object.entries(settings).map(
        ([key, value]) =>
          value && (
            <Fact key={key} label={t(key)}>
              <bdi>{value}</bdi>
            </Fact>
          ),
      )}
      <SavedSkill job_id={job.id} />
    </dl>
  );
}

/** What later runs are told to follow. The person may have seen it only on the card that offered it. */
function SavedSkill({ job_id }: { job_id: string }) {
  const { t } = useTranslation();
  // The job id is part of the key, so each task has a cache entry of its own.
  const { data: skill, mutate } = useSWR(['cron-saved-skill', job_id], () =>
    ipcBridge.cron.readSkill.invoke({ job_id }),
  );
  // This also covers the time before the first answer, so the row appears only once there is text
  // to show.
  if (!skill) return null;

  // The skill is read again only after the deletion has been answered, since an earlier read could
  // bring the old text back. A failed deletion ends in a toast and skips that read, which leaves
  // the row in place.
  async function remove(): Promise<void> {
    try {
      await ipcBridge.cron.deleteSkill.invoke({ job_id });
      await mutate();
    } catch (error) {
      toast.error(getErrorMessage(error));
    }
  }

  return (
    <Fact label={t('settings.capabilitiesTab.skills')}>
      <details className={styles.skill}>
        <summary>{t('cron.skill.preview')}</summary>
        <p className={styles.prompt} dir="auto">
          {skill}
        </p>
      </details>
      <Popconfirm
        title={t('settings.skillsHub.deleteConfirmTitle')}
        okText={t('common.delete')}
        cancelText={t('common.cancel')}
        okButtonProps={{ danger: true }}
        onConfirm={remove}
      >
        <IconButton icon={Trash2} label={t('settings.skillsHub.deleteConfirmTitle')} size="small" isDanger />
      </Popconfirm>
    </Fact>
  );
}

/**
 * HTML allows a `div` inside a `dl` to group a term with its description, so each pair can be
 * styled as one row.
 */
function Fact({ label, children }: { label: string; children: ReactNode }) {
  return (
    <div>
      <dt className={styles.quiet}>{label}</dt>
      <dd className={styles.line}>{children}</dd>
    </div>
  );
}
