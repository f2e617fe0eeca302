import { clsx } from 'clsx';
import { useMemo } from 'react';
import { useTranslation } from 'react-i18next';
import { absoluteToRelativePath } from '../../../../common/api/workspace.ts';
import { showDirectionSigns } from '../../../../common/direction-signs.ts';
import type { ProposedFile } from '../../../../common/records/confirmation.ts';
import { useConversationContext } from '../../../state/conversations/conversation-context.ts';
import { DiffCounts, DiffView } from '../../diff/DiffView.tsx';
import { parseUnifiedDiff } from '../../diff/unified-diff.ts';
import card from '../parts/card.module.css';
import styles from './requests.module.css';

/** A change that waits for approval. It cannot be folded, and has no preview, which would show the file as it still is. */
export function ProposedChange({ file_name, file_diff, old_name, notes }: ProposedFile) {
  const { t } = useTranslation();
  const workspace = useConversationContext()?.workspace ?? '';
  const file = useMemo(() => parseUnifiedDiff(file_diff, file_name), [file_diff, file_name]);
  // The same name may stand in many folders, also outside the conversation's own.
  const names = [old_name, file_name].flatMap((path) => (path ? absoluteToRelativePath(path, workspace) : []));
  return (
    <div className={clsx(card.frame, styles.change)}>
      <div className={clsx(card.line, styles.changedFile)}>
        <bdi className={card.text}>{showDirectionSigns(names.join(' → '))}</bdi>
        <DiffCounts {...file} />
      </div>
      {notes?.map((note) => (
        <p key={note} className={clsx(card.secondary, styles.note)}>
          {t(`messages.permissionSummary.${note}`)}
        </p>
      ))}
      {file.lines.length > 0 && <DiffView lines={file.lines} />}
    </div>
  );
}
