import { ipcBridge } from '../../../../common/api/ipc-bridge.ts';
import { MAX_REFERENCES, type MediaProfile } from '../../../../common/records/media.ts';
import { toast } from '../../../base/kit/feedback.ts';
import { i18n } from '../../../base/language/i18n.ts';
import { isDesktopApp } from '../../../base/platform/platform.ts';
import { unwrapBridgeResult } from '../../../base/transport/bridge-result.ts';
import { makeLocalFileRef } from '../../../state/files/file-ref.ts';
import { buildFileStreamUrl } from '../../../state/files/file-stream.ts';
import { changeMediaDraft, getMediaDraft } from '../draft.ts';

export const toFileAddress = (path: string) => buildFileStreamUrl(makeLocalFileRef(path));

/** The studio names its copies by their content, and checks any other file when it generates. */
export function getReferenceKind(path: string): 'image' | 'video' | 'audio' {
  if (/\.(mp4|webm|mov|m4v)$/i.test(path)) return 'video';
  return /\.(mp3|wav|m4a|ogg)$/i.test(path) ? 'audio' : 'image';
}

export function takesReference(profile: MediaProfile, path: string): boolean {
  const { supportsReferenceImage: image, supportsReferenceVideo: video, supportsReferenceAudio: audio } = profile;
  return { image, video, audio }[getReferenceKind(path)];
}

/** What a prompt calls each picture, by its path. */
export function nameReferences(files: readonly string[]): Map<string, string> {
  const pictures = files.filter((path) => getReferenceKind(path) === 'image');
  return new Map(pictures.map((path, index) => [path, i18n.t('settings.media.referenceImage', { index: index + 1 })]));
}

/** For files that the studio holds already. */
export function addReferences(draftKey: string, paths: readonly string[]): void {
  const files = [...new Set([...getMediaDraft(draftKey).files, ...paths])];
  if (files.length > MAX_REFERENCES) toast.warning(i18n.t('settings.media.referenceLimit'), { key: 'reference-limit' });
  changeMediaDraft(draftKey, { files: files.slice(0, MAX_REFERENCES) });
}

/** Answers the studio's copies of the files that are fit, and tells of the others. */
export async function importReferences(paths: readonly string[]): Promise<string[]> {
  const outcomes = await Promise.allSettled(paths.map(importReference));
  const copies = outcomes.flatMap((outcome) => (outcome.status === 'fulfilled' ? outcome.value : []));
  if (copies.length < paths.length) toast.error(i18n.t('settings.media.assetsFailed'), { key: 'reference-failed' });
  return copies;
}

async function importReference(path: string): Promise<string[]> {
  // A browser may not import. Its upload serves as it is.
  const copies = isDesktopApp()
    ? unwrapBridgeResult(await ipcBridge.mediaStudio.importAssets.invoke({ paths: [path] }))
    : [{ path }];
  const paths = copies.map((copy) => copy.path);
  // The host reads only a picture's head. Here it can be decoded whole.
  const decode = (copy: string) => Object.assign(new Image(), { src: toFileAddress(copy) }).decode();
  await Promise.all(paths.filter((copy) => getReferenceKind(copy) === 'image').map(decode));
  return paths;
}
