/*
 * Turns the browser's signals about one page into the window's events. Errors and crashes are
 * announced by the browser, while a hang is inferred from a probe that is still unanswered when
 * the timer next fires. The probe's state is shared by the timer, the crash and the finished load,
 * so that one trouble isn't reported twice.
 */
import type { Protocol } from 'devtools-protocol';
import { ignoreIfGone, type Session } from '../browser/connection.ts';
import type { Emitter } from '../emitter.ts';
import type { WindowEvents } from '../types.ts';

const PROBE_INTERVAL_MS = 5_000;
const REASONS: Record<string, string> = { 'failed to launch': 'launch-failed', abnormal: 'abnormal-exit' };

/** Tells of a page's errors, of its death and of its hanging, until the window closes. */
export function watchHealth(browser: Session, page: Session, targetId: string, events: Emitter<WindowEvents>): void {
  function reportError(message: string, place: { url?: string; lineNumber: number } | undefined): void {
    // The protocol counts lines from 0 and people from 1, which leaves 0 to mean that the place is
    // unknown.
    events.emit('console-error', { message, source: place?.url ?? '', line: place ? place.lineNumber + 1 : 0 });
  }
  page.on('Runtime.consoleAPICalled', ({ type, args, stackTrace }) => {
    if (type === 'error') reportError(args.map(describe).join(' '), stackTrace?.callFrames[0]);
  });
  page.on('Runtime.exceptionThrown', ({ exceptionDetails: details }) => {
    reportError(details.exception ? `${details.text} ${describe(details.exception)}` : details.text, details);
  });

  // No event tells of a hang, so the page is asked something trivial now and then.
  let probe: 'answered' | 'waiting' | 'excused' = 'answered';
  const timer = setInterval(async () => {
    if (probe === 'waiting') {
      // One report per hang: later rounds do nothing until the page answers after all or a load
      // finishes.
      probe = 'excused';
      events.emit('unresponsive');
    } else if (probe === 'answered') {
      probe = 'waiting';
      await page.evaluate('0').catch(ignoreIfGone);
      probe = 'answered';
    }
  }, PROBE_INTERVAL_MS).unref();
  events.on('load-finished', () => {
    probe = 'answered';
  });

  const stopListening = browser.on('Target.targetCrashed', (crash) => {
    if (crash.targetId !== targetId) return;
    // A dead page can't answer, and its silence must not be reported as a hang too.
    probe = 'excused';
    events.emit('page-gone', { reason: REASONS[crash.status] ?? crash.status, exitCode: crash.errorCode });
  });
  events.on('closed', () => {
    clearInterval(timer);
    stopListening();
  });
}

function describe(value: Protocol.Runtime.RemoteObject): string {
  // Objects and errors come with a description, but a string has only its value.
  return value.description ?? String(value.value);
}
