import { clsx } from 'clsx';
import { useMemo, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { Select } from '../../../base/kit/index.ts';
import { DiffView } from '../../diff/DiffView.tsx';
import { diffTexts } from '../../diff/unified-diff.ts';
import card from '../parts/card.module.css';
import styles from './deliverable.module.css';
import { useArtifactVersionContent, type VersionContent, type VersionOfArtifact } from './use-version-content.ts';
import { VersionPreview } from './VersionPreview.tsx';
import { listVersionOptions, pickVersion } from './versions.ts';

/** Two texts as their differences; anything else side by side. */
export function VersionComparison({ artifact, version }: VersionOfArtifact) {
  const { t } = useTranslation();
  const { payload } = artifact;
  const [leftId, setLeftId] = useState(
    payload.versions.find(({ version_id }) => version_id !== version.version_id)?.version_id ?? version.version_id,
  );
  const [rightId, setRightId] = useState(version.version_id);
  const left = { artifact, version: pickVersion(payload, leftId) ?? version };
  const right = { artifact, version: pickVersion(payload, rightId) ?? version };
  const leftContent = useArtifactVersionContent(left);
  const rightContent = useArtifactVersionContent(right);
  const [before, after] = [leftContent, rightContent].map(textOf);
  const changes = useMemo(
    () => (before === undefined || after === undefined ? [] : diffTexts('', before, after, Infinity).lines),
    [before, after],
  );
  const options = listVersionOptions(payload, t);

  return (
    <div className={clsx(card.stack, styles.form)}>
      <div className={styles.pair}>
        <Select
          aria-label={t('conversation.taskSurface.compareLeft')}
          options={options}
          value={leftId}
          onChange={setLeftId}
        />
        <Select
          aria-label={t('conversation.taskSurface.compareRight')}
          options={options}
          value={rightId}
          onChange={setRightId}
        />
      </div>
      {changes.length > 0 ? (
        <div className={card.frame}>
          <DiffView lines={changes.filter(({ kind }) => kind !== 'hunk')} />
        </div>
      ) : (
        <div className={styles.pair}>
          <VersionPreview {...left} content={leftContent} />
          <VersionPreview {...right} content={rightContent} />
        </div>
      )}
    </div>
  );
}

function textOf(content: VersionContent): string | undefined {
  return content.phase === 'loaded' ? content.text : undefined;
}
