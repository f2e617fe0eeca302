/*
 * Makes one browser page into a view: what happens in the page becomes reports to the view's
 * listeners, and calls on the view become commands to the page. Helpers for navigation, frames,
 * screen, input and stuck pages share one session. The code here joins them and keeps the state
 * that lies between them, such as the title, the pending address and whether the person has
 * touched the document. A page that detaches, crashes or cannot be freed closes its view.
 */
import { setTimeout as delay } from 'node:timers/promises';
import { type Connection, ignoreIfGone } from '../browser/connection.ts';
import { Emitter } from '../emitter.ts';
import type { EmbeddedView, ViewEvents, ViewReport } from '../types.ts';
import { attachDebugger } from './debugger.ts';
import { watchFrames } from './frames.ts';
import { dispatchInput } from './input.ts';
import { followNavigation } from './navigation.ts';
import { createScreen } from './screen.ts';
import { watchForStuckPage } from './stuck-page.ts';

/** What the browser itself does before it leaves a page, without leaving it. */
const ASK_PAGE = `(() => {
  const event = document.createEvent('BeforeUnloadEvent');
  event.initEvent('beforeunload', false, true);
  dispatchEvent(event);
  return event.defaultPrevented || event.returnValue !== '';
})()`;
const ASK_LIMIT_MS = 1_000;

/**
 * Counts on across restarts of the browser, so a later view does not get the id of an earlier one.
 */
let lastId = 0;

/** Makes a view of a blank page. `dispose` removes that page, however the view ends. */
export async function attachView(connection: Connection, targetId: string, dispose: () => Promise<void>) {
  const page = await connection.attach(targetId);
  const events = new Emitter<ViewEvents>();
  let title = '';
  let pendingUrl: string | undefined;
  let closing: Promise<void> | undefined;
  let downloadsSinceInput = 0;
  let hasInput = false;

  function report(entry: ViewReport): void {
    if (entry.type === 'title') title = entry.value;
    events.emit('report', entry);
  }

  // Listeners hear of the end at once, while the promise waits for the disposal. Later calls, such
  // as from the detach that the disposal causes, get the same promise, so `dispose` runs once.
  function close(): Promise<void> {
    if (closing) return closing;
    closing = dispose();
    events.emit('closed');
    return closing;
  }

  // The two last for different times: a new document clears `hasInput` but not the count, so a
  // page gains no fresh allowance of downloads by navigating.
  function noteInput(): void {
    downloadsSinceInput = 0;
    hasInput = true;
  }

  async function answerDialog(accept: boolean, promptText?: string): Promise<void> {
    await page.send('Page.handleJavaScriptDialog', { accept, promptText }).catch(ignoreIfGone);
  }

  page.on('detached', () => void close());
  page.on('Inspector.targetCrashed', () => void close());
  page.on('Page.frameNavigated', ({ frame }) => {
    if (frame.parentId) return;
    title = '';
    pendingUrl = undefined;
    hasInput = false;
  });
  let isAskedToStay = false;
  page.on('Page.javascriptDialogOpening', ({ type: kind, message, defaultPrompt: defaultText = '' }) => {
    isAskedToStay = kind === 'beforeunload';
    report({ type: 'dialog', kind, message, defaultText });
  });
  page.on('Page.javascriptDialogClosed', ({ result }) => {
    report({ type: 'dialog-closed' });
    // A refused `beforeunload` dialog means the person stays. `navigation` is assigned further
    // down, but with no await in between.
    if (isAskedToStay && !result) navigation.stay();
  });

  const screen = createScreen(page, (picture) => events.emit('frame', picture));
  const prepareToLeave = watchForStuckPage(page, targetId, () => void close());
  const navigation = followNavigation(page, targetId, report, prepareToLeave);
  const [frames] = await Promise.all([
    watchFrames(connection, page, navigation.tell, navigation.load),
    page.send('Emulation.setFocusEmulationEnabled', { enabled: true }),
  ]);

  const view = {
    on: (name, listener) => events.on(name, listener),
    id: ++lastId,
    targetId,
    get url() {
      return navigation.getUrl();
    },
    get pendingUrl() {
      return pendingUrl;
    },
    get title() {
      return title;
    },
    // Resolves once the navigation has been asked for, not when the page has come. Until the main
    // frame navigates, `url` and `pendingUrl` may differ.
    async load(source) {
      pendingUrl = source.url;
      events.emit('will-load');
      // Just after a navigation has begun, the browser refuses to start its frames.
      await screen.whenSettled();
      await navigation.load(source);
    },
    go: navigation.go,
    reload: navigation.reload,
    evaluate: (script) => page.evaluate(script),
    async holdsWork() {
      // The browser, too, listens only to a page that the person has touched.
      if (!hasInput) return false;
      // Only true counts as work: an answer of false, or none because the page is gone, does not.
      const answer = page.evaluate(ASK_PAGE).catch(ignoreIfGone);
      // A page that is too busy to say may hold work. The person can still leave it.
      return (await Promise.race([answer, delay(ASK_LIMIT_MS, true, { ref: false })])) === true;
    },
    setSize: screen.setSize,
    setShown: screen.setShown,
    sendInput(input) {
      if (input.kind === 'down' || input.kind === 'key-down') noteInput();
      return dispatchInput(page, input, screen.getZoom());
    },
    answerDialog,
    chooseFiles: frames.chooseFiles,
    attachDebugger: () => attachDebugger(connection, targetId, screen.restoreSize, noteInput),
    close,
    report,
    // The target id of a page is also the id of its main frame; `frames` is asked about the
    // others.
    hasFrame: (frameId: string) => frameId === targetId || frames.has(frameId),
    countDownload: () => ++downloadsSinceInput,
  } satisfies EmbeddedView & Record<'report' | 'hasFrame' | 'countDownload', unknown>;
  return view;
}
