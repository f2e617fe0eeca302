import { makeLocalFileRef } from '../../state/files/file-ref.ts';
import type { SelectedFile } from '../../state/files/selected-file.ts';

export const FILE_MENTION_LIMIT = 8;

/** Higher is better; below zero is no match. */
export function scoreFileMention(item: SelectedFile, query: string): number {
  const wanted = toKey(query);
  if (!wanted) return 0;
  const name = toKey(item.name || getPath(item));
  const path = toKey(getPath(item));
  if (name === wanted) return 400;
  if (name.replace(/\.[^.]+$/, '') === wanted) return 350;
  if (name.startsWith(wanted)) return 300;
  if (name.includes(wanted)) return 200;
  if (path.startsWith(wanted)) return 100;
  return path.includes(wanted) ? 50 : -1;
}

export function rankFileMentions(items: readonly SelectedFile[], query: string, limit = FILE_MENTION_LIMIT) {
  if (!query.trim()) return [];
  return items
    .map((item) => ({ item, score: scoreFileMention(item, query) }))
    .filter(({ score }) => score >= 0)
    .sort((a, b) => b.score - a.score || getPath(a.item).localeCompare(getPath(b.item)))
    .slice(0, limit)
    .map(({ item }) => item);
}

export function toFileMentionItem(file: { fullPath: string; name: string; relativePath: string }): SelectedFile {
  const { fullPath: path, name, relativePath } = file;
  return { path, name, isFile: true, ...(relativePath && { relativePath }), chatRef: makeLocalFileRef(path) };
}

function getPath({ relativePath, path, name }: SelectedFile): string {
  return relativePath || path || name;
}

function toKey(text: string): string {
  return text.trim().toLowerCase();
}
