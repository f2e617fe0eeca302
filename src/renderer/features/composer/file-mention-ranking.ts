import { rankSearchHits } from '../../state/explorer/search-hits.ts';
import { makeLocalFileRef } from '../../state/files/file-ref.ts';
import type { SelectedFile } from '../../state/files/selected-file.ts';

export const FILE_MENTION_LIMIT = 8;

export function rankFileMentions(items: readonly SelectedFile[], query: string, limit = FILE_MENTION_LIMIT) {
  if (!query.trim()) return [];
  const named = items.map((item) => ({ item, name: item.name, relative_path: item.relativePath || item.path }));
  return rankSearchHits(named, query)
    .slice(0, limit)
    .map(({ item }) => item);
}

export function toFileMentionItem(file: { fullPath: string; name: string; relativePath: string }): SelectedFile {
  const { fullPath: path, name, relativePath } = file;
  return { path, name, isFile: true, ...(relativePath && { relativePath }), chatRef: makeLocalFileRef(path) };
}
