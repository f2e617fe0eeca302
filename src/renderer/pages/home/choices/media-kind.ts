import type { MediaKind } from '../../../../common/records/media.ts';

/** An assistant whose id or name speaks of videos or pictures makes those, and does not chat. */
export function getMediaKind(assistant: { id: string; name: string } | undefined): MediaKind | undefined {
  const words = assistant ? `${assistant.id} ${assistant.name}` : '';
  if (/video|视频/i.test(words)) return 'video';
  return /image|图片|图像/i.test(words) ? 'image' : undefined;
}
