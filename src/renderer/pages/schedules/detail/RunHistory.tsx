/*
 * Lists a task's conversations and lets several of its runs be deleted together. `picked` carries
 * the batch mode: undefined outside it, an array inside it, even an empty one. The selection, the
 * controls and the kind of row all follow from `picked` and the fetched conversations. Deleting
 * asks first, then removes the runs, leaves the batch mode and fetches the list again.
 */
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { Link } from 'react-router';
import type { CronJob } from '../../../../common/records/cron.ts';
import { Section } from '../../../base/forms/Section.tsx';
import { Button, Checkbox, dialog } from '../../../base/kit/index.ts';
import { conversationPath } from '../../../base/navigation/navigation.ts';
import { useStore } from '../../../base/react/store.ts';
import { toggled } from '../../../base/values/toggled.ts';
import { EllipsisText } from '../../../base/widgets/EllipsisText.tsx';
import { Skeleton } from '../../../base/widgets/states.tsx';
import { getConversationActivityTime } from '../../../state/conversations/activity-time.ts';
import { conversationMarks } from '../../../state/conversations/conversation-marks.ts';
import { warnOfFiles } from '../../../state/conversations/deletion.ts';
import { useCronJobConversations } from '../../../state/schedules/run-conversations.ts';
import { formatCronTime } from '../../../state/schedules/wording.ts';
import { AWAITING_ANSWER } from '../parts/task-facts.ts';
import { deleteConversations } from './actions.ts';
import styles from './detail.module.css';

export function RunHistory({ job }: { job: CronJob }) {
  const { t, i18n } = useTranslation();
  const { conversations, isLoading, refetch } = useCronJobConversations(job.id);
  // Selects the ids of conversations waiting for a confirmation; their rows say so in place of a
  // time.
  const waitingIds = useStore(conversationMarks, (marks) => marks.waitingConfirmationConversationIds);
  /** Nothing outside batch mode. */
  const [picked, setPicked] = useState<string[]>();
  // The person's own chat, in which the task goes on, is no run to tidy away.
  const ids = conversations.flatMap(({ id, extra }) => (extra.is_cron_run ? id : []));
  // The controls disappear with the last run, so the batch mode has to end here or there would be
  // no button to leave it. Setting state while rendering is sound because the condition no longer
  // holds in the next pass.
  if (picked && ids.length === 0) setPicked(undefined);
  // Runs that have since gone are left out: with a and b picked and b and c in the list, b
  // remains. The count and the deletion thus concern runs still listed.
  const selected = picked?.filter((id) => ids.includes(id));
  // Shown when the history is empty. A disabled task or a missing time gives something falsy,
  // which is filtered out below together with its separator.
  const nextRun =
    job.enabled &&
    job.state.next_run_at_ms &&
    t('cron.nextRunAt', { time: formatCronTime(job.state.next_run_at_ms, i18n.language) });

  // Works on the ids given when the dialog opens, so a list that changes behind it does not change
  // what is deleted. One doomed run with a temporary workspace is enough for the warning about
  // files.
  function confirmDeletion(doomed: string[]): void {
    dialog.confirm({
      title: t('conversation.history.batchDelete'),
      content: warnOfFiles(
        t('conversation.history.batchDeleteConfirm', { count: doomed.length }),
        conversations.some(({ id, extra }) => doomed.includes(id) && extra.is_temporary_workspace),
      ),
      okText: t('conversation.history.confirmDelete'),
      cancelText: t('conversation.history.cancelDelete'),
      okButtonProps: { danger: true },
      async onOk() {
        // The order matters: if the deletion fails, the lines below do not run and the selection
        // is kept.
        await deleteConversations(doomed);
        setPicked(undefined);
        await refetch();
      },
    });
  }

  // Tests whether `selected` exists, not its length, since an empty array is truthy: the batch
  // mode starts with nothing picked and its delete button disabled.
  const controls = (
    <div className={styles.line}>
      <Button size="small" type="text" onClick={() => setPicked(selected ? undefined : [])}>
        {t(selected ? 'conversation.history.cancelDelete' : 'conversation.history.batchManage')}
      </Button>
      {selected && (
        <Button size="small" danger disabled={selected.length === 0} onClick={() => confirmDeletion(selected)}>
          {t('conversation.history.batchDelete')}
        </Button>
      )}
    </div>
  );

  // Comparing lengths is enough for "select all", because `selected` is drawn from `ids`: 3 of 3
  // is checked, 2 of 3 is not. Ticking it takes the runs alone, not the person's own chat.
  return (
    <Section title={t('cron.detail.history')} action={ids.length > 0 && controls}>
      {isLoading && <Skeleton />}
      {!isLoading && conversations.length === 0 && (
        <p className={styles.quiet}>{[t('cron.detail.noHistory'), nextRun].filter(Boolean).join(' · ')}</p>
      )}
      {selected && (
        <Checkbox
          className={styles.run}
          checked={selected.length === ids.length}
          onChange={({ target }) => setPicked(target.checked ? ids : [])}
        >
          {t('conversation.history.selectAll')}
          <span className={styles.time}>{t('conversation.history.selectedCount', { count: selected.length })}</span>
        </Checkbox>
      )}
      {conversations.map((run) => {
        // Shared by both kinds of row below. A conversation without a name shows its id.
        const content = (
          <>
            <EllipsisText>{run.name || run.id}</EllipsisText>
            <span className={styles.time}>
              {waitingIds.has(run.id)
                ? t(AWAITING_ANSWER)
                : formatCronTime(getConversationActivityTime(run), i18n.language)}
            </span>
          </>
        );
        // In batch mode a conversation that is no run stays a link, so it cannot be picked.
        // Toggling starts from `selected`, which also clears vanished runs out of `picked`.
        return selected && ids.includes(run.id) ? (
          <Checkbox
            key={run.id}
            className={styles.run}
            checked={selected.includes(run.id)}
            onChange={() => setPicked(toggled(selected, run.id))}
          >
            {content}
          </Checkbox>
        ) : (
          <Link key={run.id} className={styles.run} to={conversationPath(run.id)}>
            {content}
          </Link>
        );
      })}
    </Section>
  );
}
