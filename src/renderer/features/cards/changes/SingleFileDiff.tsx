import { useMemo } from 'react';
import { asText } from '../../../base/values/fields.ts';
import { diffTexts } from '../../diff/unified-diff.ts';
import { FileChangesPanel, type PanelPlace } from './FileChangesPanel.tsx';

/** A change that comes as the text before and after. Whatever is no text counts as empty. */
export function SingleFileDiff(props: PanelPlace & { path: unknown; oldText: unknown; newText: unknown }) {
  const { path, oldText, newText, ...place } = props;
  const files = useMemo(
    () => [diffTexts(asText(path) ?? '', asText(oldText) ?? '', asText(newText) ?? '')],
    [path, oldText, newText],
  );
  return <FileChangesPanel files={files} {...place} />;
}
