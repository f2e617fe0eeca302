import { Archive, Folder, Trash2, Users } from 'lucide-react';
import { useDeferredValue, useState, useTransition } from 'react';
import { useTranslation } from 'react-i18next';
import type { CronJob } from '../../../common/records/cron.ts';
import { Button, Checkbox, dialog } from '../../base/kit/index.ts';
import { formatDateTime } from '../../base/language/format.ts';
import { useArmed } from '../../base/react/armed.ts';
import { EllipsisText } from '../../base/widgets/EllipsisText.tsx';
import { IconButton } from '../../base/widgets/IconButton.tsx';
import { EmptyState, FailedState, LoadingState } from '../../base/widgets/states.tsx';
import { ConversationAvatar } from '../../features/history/ConversationAvatar.tsx';
import { SettingsPageHeader } from '../../features/settings-frame/SettingsPageHeader.tsx';
import { SettingsPageWrapper } from '../../features/settings-frame/SettingsPageWrapper.tsx';
import { warnOfFiles } from '../../state/conversations/deletion.ts';
import { useAllCronJobs } from '../../state/schedules/job-lists.ts';
import styles from './ArchivedItemsPage.module.css';
import type { ArchivedBlock, ArchivedRow } from './blocks.ts';
import { useArchive } from './use-archive.ts';

const TIME_FORMAT = { year: 'numeric', month: 'long', day: 'numeric', hour: '2-digit', minute: '2-digit' } as const;
const FIRST_SCREEN_BLOCKS = 6;

type CheckboxState = { checked: boolean; indeterminate: boolean; onChange(): void };

interface Handlers {
  archive: ReturnType<typeof useArchive>;
  /** Adds to the question what else goes with these rows. */
  tellLosses(question: string, rows: readonly ArchivedRow[]): string;
  /** Only while selecting: the checkbox that stands for these rows. */
  checkboxOf?(rows: readonly ArchivedRow[]): CheckboxState;
}

export function ArchivedItemsPage() {
  const { t } = useTranslation();
  const archive = useArchive();
  const { jobs } = useAllCronJobs();
  const { blocks } = archive;
  const shownBlocks = useDeferredValue(blocks.length > 0, false) ? blocks : blocks.slice(0, FIRST_SCREEN_BLOCKS);
  const allRows = blocks.flatMap(({ rows }) => rows);
  const [ticked, setTicked] = useState<ReadonlySet<string>>();
  const selected = ticked && new Set(allRows.map(({ key }) => key).filter((key) => ticked.has(key)));

  function checkboxOf(rows: readonly ArchivedRow[]): CheckboxState {
    const count = rows.filter(({ key }) => selected?.has(key)).length;
    const checked = count === rows.length;
    return {
      checked,
      indeterminate: count > 0 && !checked,
      onChange() {
        const next = new Set(selected);
        for (const { key } of rows) checked ? next.delete(key) : next.add(key);
        setTicked(next);
      },
    };
  }

  function tellLosses(question: string, rows: readonly ArchivedRow[]): string {
    const emptied = rows.filter(mayKeepFiles);
    const ids = new Set(emptied.map(({ item_id }) => item_id));
    const goesOn = ({ target, metadata }: CronJob) =>
      target.execution_mode === 'existing' && ids.has(metadata.conversation_id ?? '');
    return warnOfFiles(question, emptied.length > 0, jobs.filter(goesOn));
  }

  function askToDeleteSelected(keys: ReadonlySet<string>): void {
    dialog.confirm({
      title: t('settings.archived.deleteSelectedConfirmTitle'),
      content: tellLosses(
        t('settings.archived.deleteSelectedConfirmContent', { count: keys.size }),
        allRows.filter(({ key }) => keys.has(key)),
      ),
      okText: t('settings.archived.deleteSelected'),
      cancelText: t('common.cancel'),
      okButtonProps: { danger: true },
      onOk: async () => (await archive.deleteSelected(keys)) && setTicked(undefined),
    });
  }

  const actions = selected ? (
    <>
      <span className={styles.note}>{t('settings.archived.selectedCount', { count: selected.size })}</span>
      <Checkbox {...checkboxOf(allRows)}>{t('settings.archived.selectAll')}</Checkbox>
      <Button onClick={() => setTicked(undefined)}>{t('settings.archived.cancelSelect')}</Button>
      <Button danger disabled={selected.size === 0} onClick={() => askToDeleteSelected(selected)}>
        {t('settings.archived.deleteSelected')}
      </Button>
    </>
  ) : (
    <Button onClick={() => setTicked(new Set())}>{t('settings.archived.multiSelect')}</Button>
  );

  return (
    <SettingsPageWrapper>
      <SettingsPageHeader title={t('settings.archived.navLabel')} actions={allRows.length > 0 && actions} />
      {!archive.isLoaded &&
        (archive.error ? (
          <FailedState title={t('common.failed')} error={archive.error} onRetry={archive.reload} />
        ) : (
          <LoadingState />
        ))}
      {archive.isLoaded && allRows.length === 0 && <EmptyState icon={Archive} text={t('settings.archived.empty')} />}
      {shownBlocks.map((block, place) => (
        <Block key={block.key} {...{ block, place, archive, tellLosses }} checkboxOf={selected && checkboxOf} />
      ))}
    </SettingsPageWrapper>
  );
}

function Block({ block, place, ...handlers }: Handlers & { block: ArchivedBlock; place: number }) {
  const { t } = useTranslation();
  const [isLoading, startLoading] = useTransition();
  const { name = t('settings.archived.noProject'), rows } = block;
  return (
    <section className={styles.block} aria-label={name}>
      <header className={styles.heading}>
        {handlers.checkboxOf && <Checkbox aria-label={name} {...handlers.checkboxOf(rows)} />}
        <Folder size={16} className={styles.icon} aria-hidden />
        <h2>
          <EllipsisText dir="auto">{name}</EllipsisText>
        </h2>
        <span className={styles.note}>{t('settings.archived.chatCount', { count: rows.length })}</span>
      </header>
      <ul className={styles.rows}>
        {rows.map((row, index) => (
          <Row key={row.key} row={row} place={`${place}.${index}`} {...handlers} />
        ))}
      </ul>
      {block.continuations.length > 0 && (
        <Button
          type="text"
          block
          loading={isLoading}
          onClick={() => startLoading(() => handlers.archive.loadMore(block))}
        >
          {t('settings.archived.loadMore')}
        </Button>
      )}
    </section>
  );
}

function Row({ row, place, archive, tellLosses, checkboxOf }: Handlers & { row: ArchivedRow; place: string }) {
  const { t, i18n } = useTranslation();
  const arm = useArmed(place);
  const [isRestoring, startRestoring] = useTransition();
  const name = row.name || t('conversation.welcome.newConversation');

  function askToDelete(): void {
    dialog.confirm({
      title: t('settings.archived.deleteConfirmTitle'),
      content: tellLosses(t('settings.archived.deleteConfirmContent', { name }), [row]),
      okText: t('settings.archived.delete'),
      cancelText: t('common.cancel'),
      okButtonProps: { danger: true },
      onOk: () => archive.deleteOne(row),
    });
  }

  const face = (
    <span className={styles.face}>
      {row.conversation ? (
        <ConversationAvatar conversation={row.conversation} size={16} />
      ) : (
        <Users size={16} className={styles.icon} aria-hidden />
      )}
      <span className={styles.texts}>
        <EllipsisText>
          <bdi>{name}</bdi>
        </EllipsisText>
        {row.updatedAt ? (
          <span className={styles.note}>{formatDateTime(row.updatedAt, i18n.language, TIME_FORMAT)}</span>
        ) : null}
      </span>
    </span>
  );
  return (
    <li className={styles.row}>
      {checkboxOf ? (
        <Checkbox className={styles.choice} {...checkboxOf([row])}>
          {face}
        </Checkbox>
      ) : (
        <>
          {face}
          <IconButton icon={Trash2} label={t('settings.archived.delete')} isDanger onClick={askToDelete} />
          <Button size="small" loading={isRestoring} {...arm(() => startRestoring(() => archive.restore(row)))}>
            {t('settings.archived.restore')}
          </Button>
        </>
      )}
    </li>
  );
}

/** Whether a team has a project is not known here. */
function mayKeepFiles({ conversation }: ArchivedRow): boolean | undefined {
  return !conversation || conversation.extra.is_temporary_workspace;
}
