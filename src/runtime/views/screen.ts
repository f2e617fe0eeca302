import { ignoreIfGone, type Session } from '../browser/connection.ts';
import type { EmbeddedView } from '../types.ts';
import { createSerialQueue, pollUntil } from '../waiting.ts';
import { followPace } from './pace.ts';

/** The smaller pictures of a moving page take a quarter less work each, and at rest a sharp one follows. */
const JPEG_QUALITY = { moving: 50, resting: 80 };
const START_PATIENCE_MS = 3_000;

/** The size of a page, and its frames. */
export function createScreen(page: Session, onFrame: (picture: Uint8Array) => void) {
  const enqueue = createSerialQueue();
  let size: Parameters<EmbeddedView['setSize']>[0] = { width: 800, height: 600, zoom: 1 };

  let quality = JPEG_QUALITY.resting;
  let isShown = false;
  /** Each start is answered with a frame, though the page has not changed. */
  let isStartFrame = false;

  const pace = followPace((isMoving) => {
    quality = isMoving ? JPEG_QUALITY.moving : JPEG_QUALITY.resting;
    restartFrames();
  });
  page.on('detached', () => {
    isShown = false;
    pace.reset();
  });

  function restartFrames(): void {
    void enqueue(async () => {
      if (!isShown) return;
      await page.send('Page.stopScreencast').catch(ignoreIfGone);
      // In its turn again, so that a load that waits for it can go first.
      if (!(await pollUntil(startFrames, START_PATIENCE_MS))) restartFrames();
    });
  }

  page.on('Page.screencastFrame', ({ data, sessionId }) => {
    void page.send('Page.screencastFrameAck', { sessionId }).catch(ignoreIfGone);
    onFrame(Buffer.from(data, 'base64'));
    if (!isStartFrame) pace.noteFrame();
    isStartFrame = false;
  });

  async function applySize(): Promise<void> {
    const toPage = (length: number) => Math.max(1, Math.round(length / size.zoom));
    // Sharper frames than at scale 1 were measured at a quarter of the rate.
    const metrics = { width: toPage(size.width), height: toPage(size.height), deviceScaleFactor: 1, mobile: false };
    await page.send('Emulation.setDeviceMetricsOverride', metrics).catch(ignoreIfGone);
  }

  async function startFrames(): Promise<boolean> {
    isStartFrame = true;
    const format = { format: 'jpeg', quality } as const;
    return (await page.send('Page.startScreencast', format).catch(ignoreIfGone)) !== undefined;
  }

  return {
    getZoom: () => size.zoom,
    whenSettled: () => enqueue(async () => {}),
    setSize(next: typeof size): Promise<void> {
      size = next;
      return applySize();
    },
    /** After somebody else has changed it. The browser skips an override that it believes to be in force. */
    async restoreSize(): Promise<void> {
      await Promise.all([page.send('Emulation.clearDeviceMetricsOverride').catch(ignoreIfGone), applySize()]);
    },
    setShown: (next: boolean) =>
      enqueue(async () => {
        isShown = next;
        pace.reset();
        quality = JPEG_QUALITY.resting;
        // Between two documents the command is refused.
        if (isShown) await pollUntil(startFrames, START_PATIENCE_MS);
        else await page.send('Page.stopScreencast').catch(ignoreIfGone);
      }),
  };
}
