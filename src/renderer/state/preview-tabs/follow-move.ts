/*
 * Keeps open tabs pointing at their files while a file or folder is moved or renamed. The tabs
 * concerned are brought to rest first, then the move runs, then their references are rewritten,
 * and only then do their waiting saves and reloads go on.
 */
import { isKeyWithin, parseExplorerKey, remapExplorerKey, toExplorerKey } from '../../../common/explorer-keys.ts';
import type { ExplorerFileRef } from '../../../common/records/explorer.ts';
import { getLastSegment } from '../files/file-names.ts';
import { makeProjectFileRef } from '../files/file-ref.ts';
import { withFilesAtRest } from './disk.ts';
import { getFileExtension } from './file-types.ts';
import { previewStore } from './store.ts';
import type { PreviewTab } from './tab.ts';
import { changeTab } from './tabs/change.ts';

/** Gives a file or folder another place. What is typed into its tabs, or saved meanwhile, goes there from now on. */
export async function moveWithTabs(
  from: ExplorerFileRef,
  move: () => Promise<ExplorerFileRef>,
): Promise<ExplorerFileRef> {
  // Tabs with no file reference, or one of another kind than 'project', have no explorer key to
  // compare.
  const isMoved = ({ metadata }: PreviewTab) =>
    metadata?.fileRef?.kind === 'project' && isKeyWithin(toExplorerKey(metadata.fileRef), toExplorerKey(from));
  const tabIds = previewStore
    .get()
    .tabs.filter(isMoved)
    .map(({ id }) => id);
  return withFilesAtRest(tabIds, async () => {
    const to = await move();
    // Must happen before the tabs are released: a waiting save looks up its tab's fileRef when its
    // turn comes, and would otherwise write to the old place. If the move rejects, the tabs keep
    // their references and are released all the same.
    followMove(from, to);
    return to;
  });
}

function followMove(from: ExplorerFileRef, to: ExplorerFileRef): void {
  // Goes through the tabs as they are now, which includes those opened during the move.
  for (const { id, metadata } of previewStore.get().tabs) {
    if (metadata?.fileRef?.kind !== 'project') continue;
    const key = toExplorerKey(metadata.fileRef);
    // With folder a moved to b, a/x.md becomes b/x.md; a key outside a comes back unchanged, and
    // its tab is skipped.
    const newKey = remapExplorerKey(key, toExplorerKey(from), toExplorerKey(to));
    if (newKey === key) continue;
    const { pe_id, relative_path } = parseExplorerKey(newKey);
    const name = getLastSegment(relative_path);
    // The old file_path is cleared, since it would still name the former place.
    const place = { fileRef: makeProjectFileRef(pe_id, relative_path), file_path: undefined, file_name: name };
    changeTab(id, () => ({
      title: name,
      metadata: { ...metadata, ...place, title: name, language: getFileExtension(name) },
    }));
  }
}
