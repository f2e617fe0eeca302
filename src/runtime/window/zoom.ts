import { ignoreIfGone, type Session } from '../browser/connection.ts';
import type { Emitter } from '../emitter.ts';
import type { WindowEvents } from '../types.ts';
import { createSerialQueue } from '../waiting.ts';

const TOLERANCE = 0.001;

/** Answers the function that sets a window's zoom, and keeps that zoom across loads. */
export function createZoom(
  page: Session,
  setTrueZoom: (factor: number) => Promise<boolean>,
  events: Emitter<WindowEvents>,
): (factor: number) => Promise<void> {
  const enqueue = createSerialQueue();
  let wanted: number | undefined;

  async function apply(): Promise<void> {
    if (wanted === undefined) return;
    const { zoom = 1 } = (await page.send('Page.getLayoutMetrics')).cssVisualViewport;
    if (Math.abs(zoom - wanted) < TOLERANCE) {
      await page.evaluate("document.documentElement?.style.removeProperty('zoom')");
    } else if (!(await setTrueZoom(wanted))) {
      // Second best: viewport units and media queries do not follow it.
      await page.evaluate(`document.documentElement?.style.setProperty('zoom', ${wanted / zoom})`);
    }
  }

  events.on('ready-to-show', () => void enqueue(apply).catch(ignoreIfGone));
  return (factor) => {
    wanted = factor;
    return enqueue(apply);
  };
}
