import { clsx } from 'clsx';
import { useMemo } from 'react';
import type { FileChange } from '../../../../common/records/tool-call.ts';
import { EllipsisText } from '../../../base/widgets/EllipsisText.tsx';
import { DiffCounts, DiffView } from '../../diff/DiffView.tsx';
import { parseUnifiedDiff } from '../../diff/unified-diff.ts';
import card from '../parts/card.module.css';
import styles from './requests.module.css';

/** A change that waits for approval. It cannot be folded, and has no preview, which would show the file as it still is. */
export function ProposedChange({ file_name, file_diff }: FileChange) {
  const file = useMemo(() => parseUnifiedDiff(file_diff, file_name), [file_diff, file_name]);
  return (
    <div className={clsx(card.frame, styles.change)}>
      <div className={clsx(card.line, styles.changedFile)} title={file_name}>
        <EllipsisText>{file.file_name}</EllipsisText>
        <DiffCounts {...file} />
      </div>
      <DiffView lines={file.lines} />
    </div>
  );
}
