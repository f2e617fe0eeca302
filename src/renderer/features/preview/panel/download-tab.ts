/*
 * Gives the person a copy of a tab's file or of its text. `downloadTab` turns away a tab with
 * neither renderable content nor a path, and answers a failure in `download` with a toast.
 * `download` tries the file reference, then the path, then the content held in the tab; unsaved
 * changes make it skip the first two.
 */
import { toast } from '../../../base/kit/feedback.ts';
import { i18n } from '../../../base/language/i18n.ts';
import { downloadBlob, downloadTextFile } from '../../../base/platform/download.ts';
import { downloadFileFromBase64, downloadFileFromStream } from '../../../state/files/file-download.ts';
import { BINARY_PREVIEW_TYPES, getFileExtension } from '../../../state/preview-tabs/file-types.ts';
import type { PreviewTab } from '../../../state/preview-tabs/tab.ts';
import { getNamedFile, hasNoRenderableContent } from './tab-rules.ts';

const EXTENSIONS_BY_TYPE: Record<string, string> = { markdown: 'md', html: 'html', diff: 'diff' };
/**
 * Accepts full names as well as extensions: `typescript` and `ts` both give `ts`. A language not
 * listed ends up as `txt`.
 */
const EXTENSIONS_BY_LANGUAGE = new Map([
  ...Object.entries({ javascript: 'js', typescript: 'ts', python: 'py', 'c++': 'cpp' }),
  ...['js', 'ts', 'py', 'java', 'cpp', 'c', 'html', 'css', 'json'].map((name) => [name, name] as const),
]);

export async function downloadTab(tab: PreviewTab): Promise<void> {
  if (hasNoRenderableContent(tab) && !tab.metadata?.file_path) {
    const reason = tab.content_type === 'unsupported' ? 'unsupported' : 'oversized';
    return toast.error(i18n.t(`preview.${reason}.downloadUnavailable`));
  }
  try {
    await download(tab);
  } catch (error) {
    console.error('[PreviewPanel] Failed to download file:', error);
    toast.error(i18n.t('messages.downloadFailed'));
  }
}

async function download(tab: PreviewTab): Promise<void> {
  const { content, content_type: type, metadata: { file_name, file_path, workspace, language = '' } = {} } = tab;
  const name = file_name || `${type}-${Date.now()}`;
  const file = getNamedFile(tab);
  // What the person sees is what they get, also when it is not saved yet.
  if (!tab.isDirty) {
    // The reference also reaches a file beside the workspace, and one too large to travel as text.
    const isFileNeeded = file_path || BINARY_PREVIEW_TYPES.includes(type) || !content;
    // A clean code tab with text and a reference but no `file_path` passes both of these lines and
    // is written from its content below.
    if (file && isFileNeeded) return downloadFileFromStream(file, name);
    if (file_path) return downloadFileFromBase64(file_path, name, workspace);
  }
  // For these types the content cannot stand in for the file. The error reaches the catch in
  // `downloadTab`.
  if (BINARY_PREVIEW_TYPES.includes(type) || (type === 'image' && !content)) throw new Error('The tab has no file');

  // `notes.md` keeps its name, while `notes` in a markdown tab becomes `notes.md`.
  const named = (extension: string) => (getFileExtension(name) ? name : `${name}.${extension}`);
  if (type === 'image') {
    const image = await (await fetch(content)).blob();
    // The extension is the first word after the slash: `image/svg+xml` gives `svg`, and a blob
    // without a type gives `png`.
    return downloadBlob(image, named(/\/(\w+)/.exec(image.type)?.[1] ?? 'png'));
  }
  const extension = (type === 'code' ? EXTENSIONS_BY_LANGUAGE.get(language) : EXTENSIONS_BY_TYPE[type]) ?? 'txt';
  const subtype = type === 'markdown' || type === 'html' ? type : 'plain';
  downloadTextFile(content, named(extension), `text/${subtype};charset=utf-8`);
}
