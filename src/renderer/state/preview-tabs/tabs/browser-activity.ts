/*
 * Turns the frames of an agent's response stream into an agentActive mark on the running browser
 * tabs. Each frame updates the shared list of open calls, and the tabs are marked while that list
 * holds a call or the frame itself shows one at work. The first such frame also brings a notice,
 * which a stored key keeps from coming back.
 */
import type { ResponseStreamEvent } from '../../../../common/records/stream.ts';
import { notice } from '../../../base/kit/feedback.ts';
import { i18n } from '../../../base/language/i18n.ts';
import { readStored, writeStored } from '../../../base/platform/local-storage.ts';
import { areBrowserToolCallsDone, followBrowserCalls, hasActiveBrowserToolCall } from '../browser-tool-calls.ts';
import { updateTab } from '../operations.ts';
import { listRunningPages } from '../running-pages.ts';

const FIRST_USE_KEY = 'orvel.preview.browser-agent-notice';
const NOTICE_SECONDS = 8;

let openCalls: readonly string[] = [];

/** Marks the browser tabs while an agent steers the in-app browser. */
export function noteBrowserActivity(frame: ResponseStreamEvent): void {
  const { type, data } = frame;
  const callsBefore = openCalls;
  openCalls = followBrowserCalls(openCalls, frame);
  const agentActive = openCalls.length > 0 || hasActiveBrowserToolCall(type, data);
  // Frames that leave the marks as they are stop here. When the last open call ends, the count
  // goes from 1 to 0, so that frame passes and clears the marks.
  if (!agentActive && openCalls.length === callsBefore.length && !areBrowserToolCallsDone(type, data)) return;
  markBrowserTabs(agentActive);
  if (agentActive) notifyBrowserAgentFirstUse();
}

/** After a gap in the frames, which may have held the ends of the calls. */
export function forgetBrowserActivity(): void {
  openCalls = [];
  markBrowserTabs(false);
}

function markBrowserTabs(agentActive: boolean): void {
  for (const { id, metadata } of listRunningPages()) {
    if (Boolean(metadata?.agentActive) !== agentActive) updateTab(id, { metadata: { agentActive } });
  }
}

function notifyBrowserAgentFirstUse(): void {
  if (readStored(FIRST_USE_KEY)) return;
  // Stored before the notice opens, so the following frames of the same call return above.
  writeStored(FIRST_USE_KEY, 'shown');
  notice.info({
    key: FIRST_USE_KEY,
    title: i18n.t('preview.browser.agentFirstUseTitle'),
    description: i18n.t('preview.browser.agentFirstUseContent'),
    duration: NOTICE_SECONDS,
  });
}
