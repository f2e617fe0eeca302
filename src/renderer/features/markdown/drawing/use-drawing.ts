import { useEffect, useEffectEvent, useState } from 'react';
import { draw } from './draw.ts';
import type { Order } from './order.ts';

interface Drawing {
  key: string;
  source: string;
  /** Null when there is none: the source is wrong, or would take too long. */
  markup: string | null;
}

const REMEMBERED_CHARS = 5_000_000;

/** A row that scrolls back into view has its height at once, and nothing is tried in vain twice. */
const drawings = new Map<string, Drawing>();
let rememberedChars = 0;

/**
 * What was drawn last, or nothing. While a text grows that may be an earlier version, so that nothing flickers: the
 * new one takes its place a moment later.
 */
export function useDrawing(order: Order | undefined): (Drawing & { isCurrent: boolean }) | undefined {
  const key = order && JSON.stringify(order);
  const [latest, setLatest] = useState<Drawing>();

  const begin = useEffectEvent((isWanted: () => boolean) => {
    if (!order || key === undefined || latest?.key === key) return;
    const isMissing = () => isWanted() && !drawings.has(key);
    if (!isMissing()) return setLatest(drawings.get(key));
    void draw(order, isMissing).then((markup) => {
      if (markup !== undefined) {
        // The many versions of a growing text would push out all others.
        if (latest) forget(latest.key);
        remember({ key, source: order.source, markup });
      }
      // What only failed to arrive is not remembered, and so tried again by the next view.
      if (isWanted()) setLatest(drawings.get(key) ?? { key, source: order.source, markup: null });
    });
  });
  useEffect(() => {
    let isWanted = true;
    begin(() => isWanted);
    return () => {
      isWanted = false;
    };
  }, [key]);

  const drawing = key === undefined ? undefined : (drawings.get(key) ?? latest);
  return drawing && { ...drawing, isCurrent: drawing.key === key };
}

function remember(drawing: Drawing): void {
  forget(drawing.key);
  drawings.set(drawing.key, drawing);
  rememberedChars += countChars(drawing);
  for (const oldest of drawings.keys()) {
    if (rememberedChars <= REMEMBERED_CHARS) break;
    forget(oldest);
  }
}

function forget(key: string): void {
  const drawing = drawings.get(key);
  if (drawing) rememberedChars -= countChars(drawing);
  drawings.delete(key);
}

function countChars({ key, markup }: Drawing): number {
  return 2 * key.length + (markup?.length ?? 0);
}
