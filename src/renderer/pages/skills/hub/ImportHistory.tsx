/*
 * Lists past skill imports, one entry for each operation, with its source, outcome, time, imported
 * names and failures. The fetched records are grouped before they enter the SWR cache, so
 * rendering works on finished groups. Each failed record then gets a note of its own, whose texts
 * come from the helper that also knows the error codes. In languages written from right to left,
 * paths are wrapped before they reach those texts.
 */
import { CircleAlert, History } from 'lucide-react';
import { Fragment } from 'react';
import { useTranslation } from 'react-i18next';
import { useNavigate } from 'react-router';
import useSWR from 'swr';
import { ipcBridge } from '../../../../common/api/ipc-bridge.ts';
import type { SkillImportRecord } from '../../../../common/records/skill.ts';
import { Button } from '../../../base/kit/index.ts';
import { isRtlLanguage } from '../../../base/language/direction.ts';
import { formatDateTime } from '../../../base/language/format.ts';
import { Badge } from '../../../base/widgets/Badge.tsx';
import { EllipsisText } from '../../../base/widgets/EllipsisText.tsx';
import { PageHeading } from '../../../base/widgets/Page.tsx';
import { EmptyState, FailedState, Skeleton } from '../../../base/widgets/states.tsx';
import parts from '../parts/parts.module.css';
import { useSkillsPlace } from '../parts/place.ts';
import styles from './hub.module.css';
import { describeFailedImport, groupSkillImportHistory } from './import-history.ts';

export function ImportHistory() {
  const { t, i18n } = useTranslation();
  const navigate = useNavigate();
  const { basePath } = useSkillsPlace();
  // Grouping inside the fetcher means that the cache under this key holds groups, not raw records.
  // Other code using the same key would have to expect that shape.
  const load = async () => groupSkillImportHistory(await ipcBridge.fs.listSkillImportHistory.invoke());
  // SWR would otherwise reuse a request made within the last two seconds, and an import finished
  // just before this page opens could be absent. Groups from an earlier visit stay on screen
  // during the new request, and also if it fails: the skeleton and the error state both require
  // that there are no groups.
  const { data: groups, error, mutate } = useSWR('skills.import-history', load, { dedupingInterval: 0 });

  return (
    <>
      <PageHeading
        title={t('settings.skillsHub.importHistoryTitle')}
        description={t('settings.skillsHub.importHistoryDescription')}
        actions={<Button onClick={() => void navigate(basePath)}>{t('settings.skillsHub.backToSkills')}</Button>}
      />
      {!groups && !error && <Skeleton />}
      {!groups && error && (
        <FailedState title={t('settings.skillsHub.fetchError')} error={error} onRetry={() => void mutate()} />
      )}
      {groups?.length === 0 && <EmptyState icon={History} text={t('settings.skillsHub.importHistoryEmpty')} />}
      <ul className={parts.list}>
        {groups?.map(({ operationId, sourceLabel, createdAt, status, names, failures }) => (
          <li key={operationId} className={styles.operation} data-failed={failures.length > 0}>
            <div className={parts.line}>
              <EllipsisText className={parts.name}>{sourceLabel}</EllipsisText>
              <Badge tone={status === 'Success' ? 'success' : 'warning'}>
                {t(`settings.skillsHub.importHistoryStatus${status}`)}
              </Badge>
            </div>
            <p className={parts.hint}>
              {formatDateTime(createdAt, i18n.language)}
              {names.map((name, index) => (
                <Fragment key={name}>
                  {index === 0 ? ' · ' : ', '}
                  <bdi>{name}</bdi>
                </Fragment>
              ))}
            </p>
            {failures.map((record) => (
              <SkillImportFailureNote key={record.id} record={record} />
            ))}
          </li>
        ))}
      </ul>
    </>
  );
}

function SkillImportFailureNote({ record }: { record: SkillImportRecord }) {
  // The language decides both the translation and whether paths need wrapping.
  const { t, i18n } = useTranslation();
  // A sentence from right to left would put the first slash of a path behind it.
  const isolate = (path?: string) => (path && isRtlLanguage(i18n.language) ? `\u2068${path}\u2069` : path);
  // An absent or empty path passes through unchanged. It must not become a pair of bare marks,
  // since the helper tests paths for truth to decide which texts and detail lines it can give.
  const paths = { error_path: isolate(record.error_path), source_path: isolate(record.source_path) };
  // The wrapped paths come last in the spread and so replace the raw ones, while the record itself
  // stays untouched.
  const { repairHint, description, details } = describeFailedImport({ ...record, ...paths }, t);
  return (
    <div className={styles.failure}>
      <CircleAlert size={16} aria-hidden />
      <div className={parts.grow}>
        <strong>{repairHint}</strong>
        <p>{description}</p>
        {details.map((detail) => (
          <EllipsisText key={detail} className={parts.hint}>
            {detail}
          </EllipsisText>
        ))}
      </div>
    </div>
  );
}
