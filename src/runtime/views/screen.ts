import { ignoreIfGone, type Session } from '../browser/connection.ts';
import type { EmbeddedView } from '../types.ts';
import { createSerialQueue, pollUntil } from '../waiting.ts';

const JPEG_QUALITY = 80;
const START_PATIENCE_MS = 3_000;

/** The size of a page, and its frames. */
export function createScreen(page: Session, onFrame: (picture: Uint8Array) => void) {
  const enqueue = createSerialQueue();
  let size: Parameters<EmbeddedView['setSize']>[0] = { width: 800, height: 600, zoom: 1 };

  page.on('Page.screencastFrame', ({ data, sessionId }) => {
    void page.send('Page.screencastFrameAck', { sessionId }).catch(ignoreIfGone);
    onFrame(Buffer.from(data, 'base64'));
  });

  async function applySize(): Promise<void> {
    const toPage = (length: number) => Math.max(1, Math.round(length / size.zoom));
    // Sharper frames than at scale 1 were measured at a quarter of the rate.
    const metrics = { width: toPage(size.width), height: toPage(size.height), deviceScaleFactor: 1, mobile: false };
    await page.send('Emulation.setDeviceMetricsOverride', metrics).catch(ignoreIfGone);
  }

  async function startFrames(): Promise<boolean> {
    const format = { format: 'jpeg', quality: JPEG_QUALITY } as const;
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
    setShown: (isShown: boolean) =>
      enqueue(async () => {
        // Between two documents the command is refused.
        if (isShown) await pollUntil(startFrames, START_PATIENCE_MS);
        else await page.send('Page.stopScreencast').catch(ignoreIfGone);
      }),
  };
}
