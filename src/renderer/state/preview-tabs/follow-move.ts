import { parseExplorerKey, remapExplorerKey, toExplorerKey } from '../../../common/explorer-keys.ts';
import type { ExplorerFileRef } from '../../../common/records/explorer.ts';
import { getLastSegment } from '../files/file-names.ts';
import { makeProjectFileRef } from '../files/file-ref.ts';
import { getFileExtension } from './file-types.ts';
import { previewStore } from './store.ts';
import { changeTab } from './tabs/change.ts';

/** The person has given a file or folder another place. What they type into its tabs goes there from now on. */
export function followMove(from: ExplorerFileRef, to: ExplorerFileRef): void {
  for (const { id, metadata } of previewStore.get().tabs) {
    if (metadata?.fileRef?.kind !== 'project') continue;
    const key = toExplorerKey(metadata.fileRef);
    const newKey = remapExplorerKey(key, toExplorerKey(from), toExplorerKey(to));
    if (newKey === key) continue;
    const { pe_id, relative_path } = parseExplorerKey(newKey);
    const name = getLastSegment(relative_path);
    const place = { fileRef: makeProjectFileRef(pe_id, relative_path), file_path: undefined, file_name: name };
    changeTab(id, () => ({
      title: name,
      metadata: { ...metadata, ...place, title: name, language: getFileExtension(name) },
    }));
  }
}
