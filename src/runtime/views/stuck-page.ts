import { setTimeout as delay } from 'node:timers/promises';
import { ignoreIfGone, type Session } from '../browser/connection.ts';
import { pollUntil } from '../waiting.ts';

const PATIENCE_MS = 2_000;

/**
 * The next page of a site waits for the script of the one before, be it for ever. Answers a function to await before
 * leaving a page, which ends a script that does not yield.
 */
export function watchForStuckPage(page: Session, mainFrameId: string, giveUp: () => void): () => Promise<void> {
  // The blank page of a new view counts as on its way: its process may still be starting.
  let isNavigating = true;
  let freeing: Promise<void> | undefined;

  page.on('Page.frameStartedNavigating', ({ frameId }) => {
    isNavigating ||= frameId === mainFrameId;
  });
  page.on('Page.frameStoppedLoading', ({ frameId }) => {
    isNavigating &&= frameId !== mainFrameId;
  });
  page.on('Page.frameNavigated', ({ frame }) => {
    isNavigating &&= frame.id !== mainFrameId;
  });

  async function free(): Promise<void> {
    const answer = page
      .evaluate('0')
      .catch(ignoreIfGone)
      .then(() => true);
    const answersWithin = (limitMs: number) => Promise.race([answer, delay(limitMs, false, { ref: false })]);
    if (await answersWithin(PATIENCE_MS)) return;
    void page.send('Runtime.terminateExecution').catch(ignoreIfGone);
    let dismissed = 0;
    const isFree = await pollUntil(async () => {
      if (await page.send('Page.handleJavaScriptDialog', { accept: false }).catch(ignoreIfGone)) dismissed++;
      return answersWithin(0);
    }, PATIENCE_MS);
    // A script that goes from one dialog to the next never notices that it was ended.
    if (!isFree && dismissed > 1) giveUp();
  }

  return async () => {
    // During a navigation the browser holds commands back, so a slow server would look like a stuck page.
    if (isNavigating && !freeing) return;
    freeing ??= free().finally(() => {
      freeing = undefined;
    });
    await freeing;
  };
}
