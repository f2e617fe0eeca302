import { clamp } from '../../../base/values/clamp.ts';

const MARGIN = 16;
const GAP = 8;
const DEFAULT_HEADER_BOTTOM = 60;

/** Between the chat's header and the composer, as wide as the composer. */
export function placeSideQuestion(composer: Element | null) {
  const header = document.querySelector('.chat-layout-header')?.getBoundingClientRect();
  const anchor = composer?.getBoundingClientRect();
  const room = innerWidth - 2 * MARGIN;
  const top = (header?.bottom ?? DEFAULT_HEADER_BOTTOM) + GAP;
  const width = Math.max(320, Math.min(anchor?.width ?? room, 760, room));
  const column = header ?? anchor;
  const centre = column ? column.left + column.width / 2 : innerWidth / 2;
  const left = clamp(centre - width / 2, MARGIN, innerWidth - width - MARGIN);
  const bottom = anchor ? anchor.top - GAP : innerHeight - MARGIN;
  return { top, left, width, maxHeight: Math.max(180, bottom - top) };
}
