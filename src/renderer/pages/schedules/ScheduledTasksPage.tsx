/*
 * Lists the scheduled tasks, with a search and two ways to a new task: through a chat, or by hand
 * in the editor. The jobs and the actions on them come from one hook, and the rows receive these
 * actions. `renderList` chooses between loading, failure, emptiness and rows, while the header and
 * the banner stay whatever it chooses.
 */
import { CalendarClock, SearchX } from 'lucide-react';
import { useDeferredValue, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { useNavigate } from 'react-router';
import type { CronJob } from '../../../common/records/cron.ts';
import { HOME_PATH } from '../../base/navigation/navigation.ts';
import { useIsMobile } from '../../base/viewport/layout-context.ts';
import { KestSearchInput } from '../../base/widgets/KestSearchInput.tsx';
import { Page } from '../../base/widgets/Page.tsx';
import { EmptyState, FailedState, LoadingState } from '../../base/widgets/states.tsx';
import { SettingsPageHeader } from '../../features/settings-frame/SettingsPageHeader.tsx';
import { TalkToButlerButton } from '../../features/settings-frame/TalkToButlerButton.tsx';
import { useAllCronJobs } from '../../state/schedules/job-lists.ts';
import { describeCronSchedule } from '../../state/schedules/wording.ts';
import { CronJobEditorModal } from './editor/CronJobEditorModal.tsx';
import { KeepAwakeBanner } from './list/KeepAwakeBanner.tsx';
import styles from './list/list.module.css';
import { TaskRow } from './list/TaskRow.tsx';
import { getExecutionModeKeys, useJobAgentMeta } from './parts/task-facts.ts';

export function ScheduledTasksPage() {
  const { t } = useTranslation();
  const navigate = useNavigate();
  const isMobile = useIsMobile();
  // What is not named here lands in `actions` and so reaches the rows, including anything the hook
  // may return in addition later.
  const { jobs, loading, error, refetch, ...actions } = useAllCronJobs();
  const getJobAgentMeta = useJobAgentMeta();
  const [search, setSearch] = useState('');
  // The editor is mounted only while this is true, so closing it discards its state and the next
  // opening begins anew.
  const [isCreating, setCreating] = useState(false);
  // Deferred, so that typing stays fluid while a long list is filtered a little later. Blanks
  // alone give an empty query, which filters nothing.
  const query = useDeferredValue(search).trim().toLowerCase();

  // Expects a query in lower case. The fields are searched as one text, so a query may span two
  // neighbours: the name "Report" and the description "weekly" are found by "report w".
  function matches(job: CronJob): boolean {
    const { conversation_title, agent_type, agent_config } = job.metadata;
    const stored = [job.name, job.description, job.target.payload.text, conversation_title, agent_type];
    // These are the words as the rows' language has them, so a search works for translated labels
    // and for the schedule in plain words.
    const shown = [getJobAgentMeta(job).name, t(getExecutionModeKeys(job).label), describeCronSchedule(job, t)];
    const texts = [...stored, agent_config?.name, agent_config?.workspace, ...shown];
    // Empty fields are dropped first; they would leave two spaces in the joined text, and a query
    // across the gap would miss.
    return texts.filter(Boolean).join(' ').toLowerCase().includes(query);
  }

  function renderList() {
    if (loading) return <LoadingState />;
    // An error takes the page only when there is nothing to show; jobs already at hand stay
    // visible. It must be tested before emptiness, or a failed load would look like having no
    // tasks.
    if (jobs.length === 0 && error) return <FailedState error={error} onRetry={refetch} />;
    if (jobs.length === 0) return <EmptyState icon={CalendarClock} text={t('cron.noTasks')} />;
    const found = query ? jobs.filter(matches) : jobs;
    // Here tasks do exist but none matches, hence a text of its own.
    if (found.length === 0) return <EmptyState icon={SearchX} text={t('cron.page.noSearchResults')} />;
    return (
      <ul className={styles.list}>
        {found.map((job) => (
          <TaskRow key={job.id} job={job} actions={actions} />
        ))}
      </ul>
    );
  }

  return (
    <Page>
      <SettingsPageHeader
        sticky={false}
        title={t('cron.scheduledTasks')}
        description={t('cron.page.description')}
        actions={
          <>
            {!isMobile && (
              <div className={styles.search}>
                <KestSearchInput value={search} onChange={setSearch} placeholder={t('cron.page.searchPlaceholder')} />
              </div>
            )}
            <TalkToButlerButton
              label={t('cron.page.newTask')}
              chatLabel={t('cron.page.createViaChat')}
              onChat={() => navigate(HOME_PATH, { state: { prefillPrompt: t('cron.status.defaultPrompt') } })}
              manualLabel={t('cron.page.createManually')}
              onManual={() => setCreating(true)}
            />
          </>
        }
      />
      <KeepAwakeBanner />
      {renderList()}
      {isCreating && <CronJobEditorModal onClose={() => setCreating(false)} />}
    </Page>
  );
}
