/*
 * Connects a window to the backend's state and answers what its page asks of the host. A change of
 * that state goes two ways: it is pushed to the page that is open, and built into a new start
 * script for the page that comes next. The main window awaits the returned promise before its
 * first load, so that the first page finds its facts.
 */
import {
  BACKEND_STARTUP_STATE_CHANNEL,
  CAPTURE_SCREENSHOT_CHANNEL,
  type FeedbackScreenshot,
  RECOVER_DATABASE_CHANNEL,
  REPORT_ERROR_CHANNEL,
} from '../../../common/host-interface.ts';
import { isRecord } from '../../../common/values.ts';
import type { AppWindow } from '../../../runtime/index.ts';
import type { BackendState } from '../../backend/process/state.ts';
import { logFailure } from '../../base/log/failures.ts';
import { installation } from '../../base/platform/installation.ts';
import { captureWindowEvent, hasCollector } from '../../services/reporting/sentry.ts';
import { buildStartScript, type PageFacts } from './start-script.ts';

/** The host's side of what the start script gives a page. Resolves when the next page would get it. */
export function attachHostInterface(window: AppWindow, backend: BackendState, getFacts: () => PageFacts) {
  // The facts are fetched anew at each renewal, since a script holds the values of the moment it
  // was built.
  const renewStartScript = () =>
    window.setStartScript(
      buildStartScript({
        ...getFacts(),
        reportsErrors: hasCollector(),
        appVersion: installation.version,
        timeLocale: process.env.LC_ALL || process.env.LC_TIME,
      }),
    );
  const pushStartupState = () => window.send(BACKEND_STARTUP_STATE_CHANNEL, backend.getFailure());

  window.handle(CAPTURE_SCREENSHOT_CHANNEL, () => handleFeedbackCaptureScreenshot(window));
  window.handle(REPORT_ERROR_CHANNEL, (event) => isRecord(event) && captureWindowEvent(event));
  window.handle(RECOVER_DATABASE_CHANNEL, async () => {
    await backend.recoverCorruptedDatabase();
    // The new script has to be in place before the reload, or the page could start with the
    // failure known before the recovery.
    await renewStartScript();
    window.reload().catch(logFailure('[Orvel Rure] Reload after database recovery failed:'));
  });

  const stopFollowing = backend.onChange(() => {
    pushStartupState();
    renewStartScript().catch(logFailure('[Orvel Rure] Failed to renew the start script:'));
  });
  // Otherwise the backend's state would go on notifying a window that is closed.
  window.on('closed', stopFollowing);
  // A push is lost while one page gives way to the next.
  window.on('load-finished', pushStartupState);
  return renewStartScript();
}

export async function handleFeedbackCaptureScreenshot(
  window: Pick<AppWindow, 'isClosed' | 'captureScreenshot'>,
): Promise<FeedbackScreenshot | null> {
  if (window.isClosed) return null;
  try {
    const picture = await window.captureScreenshot();
    if (picture.length === 0) return null;
    // Colons cannot stand in Windows file names, so a time such as 12:30:05.250Z becomes
    // 12-30-05-250Z.
    return { filename: `screenshot-${new Date().toISOString().replace(/[:.]/g, '-')}.png`, data: [...picture] };
  } catch (error) {
    console.error('[feedbackBridge] Failed to capture screenshot:', error);
    return null;
  }
}
