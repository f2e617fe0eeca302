/*
 * Shows the scheduled task named in the address, with its past runs and its facts, and lets it be
 * edited, started or deleted. `TaskDetailPage` fetches the job and keeps the editor's state, while
 * `TaskHead` has the buttons and asks for the editor through `onEdit`. Starting leads to the run's
 * conversation and deleting to the list of tasks; a failure of either is told in a toast, and the
 * page stays.
 */
import { CalendarX, Pencil, Play, Trash2 } from 'lucide-react';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { useNavigate, useParams } from 'react-router';
import { ipcBridge } from '../../../common/api/ipc-bridge.ts';
import type { CronJob } from '../../../common/records/cron.ts';
import { Button, Popconfirm, Tooltip, toast } from '../../base/kit/index.ts';
import { conversationPath, navigateFromHere } from '../../base/navigation/navigation.ts';
import { getErrorMessage } from '../../base/values/error-message.ts';
import { BackButton } from '../../base/widgets/BackButton.tsx';
import { IconButton } from '../../base/widgets/IconButton.tsx';
import { Page, PageHeading } from '../../base/widgets/Page.tsx';
import { EmptyState, FailedState, LoadingState } from '../../base/widgets/states.tsx';
import { warnOfFiles } from '../../state/conversations/deletion.ts';
import { getAgentErrorMessage } from '../../state/failures/word.ts';
import { useCronJob } from '../../state/schedules/job-lists.ts';
import { isCronJobFailing, SCHEDULED_PATH } from '../../state/schedules/jobs.ts';
import { useCronJobConversations } from '../../state/schedules/run-conversations.ts';
import { formatCronTime } from '../../state/schedules/wording.ts';
import { runNow } from './detail/actions.ts';
import styles from './detail/detail.module.css';
import { RunHistory } from './detail/RunHistory.tsx';
import { TaskFacts } from './detail/TaskFacts.tsx';
import { CronJobEditorModal } from './editor/CronJobEditorModal.tsx';
import { CronStatusTag } from './parts/TaskState.tsx';

/**
 * A job at hand is shown even if there is also an error; without a job, the error comes before
 * "not found". The editor stands beside that choice, not within it, so it stays mounted when the
 * job disappears. It then works on `edited`, the job as it was when the button was pressed, and on
 * the current job otherwise. Comparing the ids hides it once the address names another task.
 */
export function TaskDetailPage() {
  const { t } = useTranslation();
  const navigate = useNavigate();
  const { job_id } = useParams();
  const { job, loading, error, refetch, ...actions } = useCronJob(job_id);
  // The form outlives the task, so that nobody's words go when an agent or another window deletes it.
  const [edited, setEdited] = useState<CronJob>();
  if (loading) return <LoadingState />;

  return (
    <Page>
      <BackButton isAboveTitle onClick={() => void navigate(SCHEDULED_PATH)}>
        {t('cron.detail.backToAll')}
      </BackButton>
      {job ? (
        <>
          <TaskHead job={job} onEdit={() => setEdited(job)} />
          <div className={styles.columns}>
            <RunHistory job={job} />
            <TaskFacts job={job} actions={actions} />
          </div>
        </>
      ) : error ? (
        <FailedState error={error} onRetry={refetch} />
      ) : (
        <EmptyState icon={CalendarX} text={t('cron.detail.notFound')} />
      )}
      {edited?.id === job_id && <CronJobEditorModal editJob={job ?? edited} onClose={() => setEdited(undefined)} />}
    </Page>
  );
}

/**
 * Apart from the job itself it needs the job's conversations, because the question before deletion
 * depends on them.
 */
function TaskHead({ job, onEdit }: { job: CronJob; onEdit(): void }) {
  const { t, i18n } = useTranslation();
  const [isStarting, setStarting] = useState(false);
  // With at least one conversation and no cron run among them, `keepsChats` is true and the
  // question names the task alone. Without conversations, or with a single cron run among them,
  // the question that mentions conversations is asked.
  const { conversations } = useCronJobConversations(job.id);
  // The person's own chat, in which a task goes on, outlives it.
  const keepsChats = conversations.length > 0 && !conversations.some(({ extra }) => extra.is_cron_run);
  // The time may be missing or 0. The choice below ends in null for both, where `&&` would print
  // the 0.
  const { last_error, next_run_at_ms } = job.state;
  // Is the tooltip's content, or else something falsy: false for a job that is not failing, an
  // empty string for an error of blanks. `failure || undefined` makes these one case. Trimming
  // serves the test only; the error is shown as stored.
  const failure = isCronJobFailing(job) && last_error?.trim() && (
    <>
      <strong>{t('cron.lastError')}</strong>
      <p className={styles.prompt} dir="auto">
        {last_error}
      </p>
    </>
  );

  function run(): void {
    // Obtained at the click, before the request, and not when the answer comes, by which time the
    // person may be elsewhere.
    const navigate = navigateFromHere();
    setStarting(true);
    // Gives the id of a conversation, which is then opened. The button stops loading after success
    // and failure alike.
    runNow(job)
      .then((id) => navigate(conversationPath(id)))
      .catch((error: unknown) => toast.error(getAgentErrorMessage(error, t)))
      .finally(() => setStarting(false));
  }

  // A failed request is caught here, so the promise handed to `onConfirm` does not reject. The
  // success toast and the move to the list wait for the bridge, so a task that could not be
  // deleted stays on screen.
  async function remove(): Promise<void> {
    const navigate = navigateFromHere();
    try {
      await ipcBridge.cron.removeJob.invoke({ job_id: job.id });
      toast.success(t('cron.deleteSuccess'));
      navigate(SCHEDULED_PATH);
    } catch (error) {
      toast.error(getErrorMessage(error));
    }
  }

  // The question about conversations also gets a flag for `warnOfFiles`, which is true if the
  // agent's configuration is missing or names no workspace.
  const buttons = (
    <>
      <IconButton icon={Pencil} label={t('common.edit')} onClick={onEdit} />
      <Popconfirm
        title={
          keepsChats
            ? t('settings.archived.deleteConfirmContent', { name: job.name })
            : warnOfFiles(t('cron.confirmDeleteWithConversations'), !job.metadata.agent_config?.workspace)
        }
        placement="bottom"
        styles={{ root: { maxWidth: 'min(340px, 100vw - 16px)' } }}
        okText={t('common.delete')}
        cancelText={t('common.cancel')}
        okButtonProps={{ danger: true }}
        onConfirm={remove}
      >
        <IconButton icon={Trash2} label={t('common.delete')} isDanger />
      </Popconfirm>
      <Button type="primary" icon={<Play size={14} />} loading={isStarting} onClick={run}>
        {t('cron.detail.runNow')}
      </Button>
    </>
  );

  // The name stands in `bdi`, so that one written from right to left does not reorder the text
  // around it.
  return (
    <div className={styles.head}>
      <PageHeading title={<bdi>{job.name}</bdi>} description={job.description?.trim()} actions={buttons} />
      <div className={styles.line}>
        <Tooltip title={failure || undefined}>
          <span>
            <CronStatusTag job={job} />
          </span>
        </Tooltip>
        {next_run_at_ms ? (
          <span className={styles.quiet}>
            {t('cron.nextRunAt', { time: formatCronTime(next_run_at_ms, i18n.language) })}
          </span>
        ) : null}
      </div>
    </div>
  );
}
