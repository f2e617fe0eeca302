import { useMemo } from 'react';
import type { WriteFileDiff } from '../../../state/messages/display-item.ts';
import { joinByPath, parseUnifiedDiff } from '../../diff/unified-diff.ts';
import { FileChangesPanel, type PanelPlace } from './FileChangesPanel.tsx';

/** Changes that come as unified diffs. */
export function FileChangesList({ changes, ...place }: PanelPlace & { changes: readonly WriteFileDiff[] }) {
  const files = useMemo(
    () => joinByPath(changes.map(({ file_diff = '', file_name }) => parseUnifiedDiff(file_diff, file_name))),
    [changes],
  );
  return <FileChangesPanel files={files} {...place} />;
}
