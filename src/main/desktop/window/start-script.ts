/*
 * Builds the script text that gives a page its facts and its way to the host. The source of
 * installHostInterface is joined with its arguments, written as JSON. Once it runs in the page, it
 * puts the facts on the global object, follows the backend's failure and passes the page's calls
 * on to the host's channels.
 */
import {
  ADAPTER_BRIDGE_EVENT_KEY,
  BACKEND_STARTUP_STATE_CHANNEL,
  CAPTURE_SCREENSHOT_CHANNEL,
  RECOVER_DATABASE_CHANNEL,
  REPORT_ERROR_CHANNEL,
  TRAY_EVENTS,
} from '../../../common/host-interface.ts';
import type { BackendStartupFailureInfo } from '../../../common/records/startup-failure.ts';
import type { StartScriptHost } from '../../../runtime/index.ts';

const CHANNELS = {
  bridge: ADAPTER_BRIDGE_EVENT_KEY,
  screenshot: CAPTURE_SCREENSHOT_CHANNEL,
  report: REPORT_ERROR_CHANNEL,
  recovery: RECOVER_DATABASE_CHANNEL,
  startupState: BACKEND_STARTUP_STATE_CHANNEL,
  tray: TRAY_EVENTS,
};

/** What a page must know before its first script, when it cannot wait for an answer. */
export interface PageFacts {
  backendPort: number;
  language: string;
  reportsErrors?: boolean;
  appVersion?: string;
  timeLocale?: string | undefined;
  /**
   * Null means that the backend has not failed; setFailure tests for exactly that value.
   */
  failure: BackendStartupFailureInfo | null;
}

export function buildStartScript(facts: PageFacts): string {
  // A function in a template turns into its source text. JSON.stringify leaves out undefined
  // fields, so an unset timeLocale is simply missing in the page.
  return `(${installHostInterface})(window, host, ${JSON.stringify(CHANNELS)}, ${JSON.stringify(facts)});`;
}

/** Runs in the page, where it arrives as text: it can use nothing of this module. */
function installHostInterface(page: EventTarget, host: StartScriptHost, channels: typeof CHANNELS, facts: PageFacts) {
  const subscribers = new Set<(failure: unknown) => void>();
  let failure: unknown;

  function setFailure(next: unknown): void {
    failure = next;
    Object.assign(page, { __backendStartupFailed: next !== null, __backendStartupFailure: next });
  }

  setFailure(facts.failure);
  host.on(channels.startupState, (next) => {
    // The state is pushed after a load too, so what the facts already told may arrive again. The
    // JSON text is compared because objects delivered separately are never identical.
    if (JSON.stringify(next) === JSON.stringify(failure)) return;
    setFailure(next);
    // Going through a copy lets a subscriber add or remove others during the round without
    // changing who is called in it.
    for (const subscriber of [...subscribers]) subscriber(next);
  });
  for (const name of channels.tray) host.on(name, (detail) => page.dispatchEvent(new CustomEvent(name, { detail })));

  Object.assign(page, {
    __backendPort: facts.backendPort,
    __initialLanguage: facts.language,
    __backendStartupBridge: {
      getState: () => failure,
      // A new subscriber is not called with the present state; getState answers that.
      subscribe(subscriber: (failure: unknown) => void) {
        subscribers.add(subscriber);
        return () => void subscribers.delete(subscriber);
      },
    },
    hostAPI: {
      hasNativeFrame: true,
      appVersion: facts.appVersion,
      timeLocale: facts.timeLocale,
      // The bridge has a single channel, so the event's name travels inside the JSON text, beside
      // the data.
      emit: (name: string, data: unknown) => host.invoke(channels.bridge, JSON.stringify({ name, data })),
      on: (callback: (message: { value: unknown }) => void) => host.on(channels.bridge, (value) => callback({ value })),
      getPathForFile: (file: unknown) => host.getPathForFile(file),
      captureFeedbackScreenshot: () => host.invoke(channels.screenshot),
      reportError: facts.reportsErrors ? (event: object) => host.invoke(channels.report, event) : undefined,
      recoverCorruptedDatabase: () => host.invoke(channels.recovery),
    },
  });
}
