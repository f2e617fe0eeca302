/*
 * Listens to a page and its frames and turns what happens there into reports: console lines,
 * uncaught errors, file choosers and the values that the watcher script sends. `runInFrames` is
 * given `prepare` for setting up a session and `hear` for messages from the script. The frame ids
 * and the latest file chooser are shared by all sessions, and the returned object answers from
 * them.
 */
import { createRequire } from 'node:module';
import type { Protocol } from 'devtools-protocol';
import { type Connection, ignoreIfGone, type Session } from '../browser/connection.ts';
import { runInFrames } from '../browser/frame-script.ts';
import type { ViewReport, ViewSource } from '../types.ts';

// Not imported, because the page's code is checked against the browser's types and ours against those of Node.js.
const requirePageScript = createRequire(import.meta.url);
/**
 * The function travels as its source text, so it can't use anything from the scope of its module.
 */
const WATCHER = String(requirePageScript('../page/watch-view.ts').watchView);
const ADAPTER = `(${requirePageScript('../page/adapt-page.ts').adaptPage})()`;
const WATCHED = ['title', 'favicon', 'cursor', 'copied'] as const;
/**
 * A kind that isn't listed, such as "log" or "info", counts as level 1.
 */
const LEVELS: Record<string, number> = { debug: 0, verbose: 0, warning: 2, error: 3, assert: 3 };

/** Hears every frame of a page. */
export async function watchFrames(
  connection: Connection,
  page: Session,
  report: (report: ViewReport) => void,
  load: (source: ViewSource) => Promise<void>,
) {
  const frameIds = new Set<string>();
  let chooser: { session: Session; backendNodeId: number | undefined } | undefined;

  function reportLine(kind: string, text: string, place?: { url?: string; lineNumber?: number }): void {
    // The protocol counts lines from 0 and reports count from 1, so 4 becomes 5. Without a place,
    // -1 becomes 0, which stands for no line.
    const line = (place?.lineNumber ?? -1) + 1;
    report({ type: 'console', text, level: LEVELS[kind] ?? 1, line, source: place?.url ?? '' });
  }

  function hear({ type: given, value }: Record<string, unknown>): void {
    // The message comes from within a page, so only the listed types pass and the value is made a
    // string.
    const type = WATCHED.find((name) => name === given);
    if (type) report({ type, value: String(value) });
  }

  function prepare(session: Session): Promise<unknown> {
    session.on('Page.frameAttached', ({ frameId }) => frameIds.add(frameId));
    // A frame that moves to another process is detached with the reason "swap". It lives on under
    // the same id, which therefore has to stay.
    session.on('Page.frameDetached', ({ frameId, reason }) => reason === 'remove' && frameIds.delete(frameId));
    session.on('Runtime.consoleAPICalled', ({ type, args, stackTrace }) =>
      reportLine(type, args.map(describe).join(' '), stackTrace?.callFrames[0]),
    );
    session.on('Runtime.exceptionThrown', ({ exceptionDetails: details }) => {
      // The description of an error holds its stack too. Only the first line is kept: "Uncaught"
      // and "Error: no" become "Uncaught Error: no".
      const thrown = details.exception ? describe(details.exception).split('\n', 1)[0] : '';
      reportLine('error', `${details.text} ${thrown}`.trim(), details);
    });
    session.on('Log.entryAdded', ({ entry }) => reportLine(entry.level, entry.text, entry));
    session.on('Page.fileChooserOpened', ({ mode, backendNodeId }) => {
      // The node id means something only in the session that sent it, so both are kept together. A
      // newer chooser replaces one that was not answered.
      chooser = { session, backendNodeId };
      report({ type: 'file-chooser', allowsMultiple: mode === 'selectMultiple' });
    });
    // The window itself is closed as soon as it is there.
    session.on('Page.windowOpen', ({ url, userGesture }) => {
      if (userGesture && /^https?:/i.test(url)) void load({ url });
    });
    return Promise.all([
      session.send('Log.enable'),
      session.send('Page.addScriptToEvaluateOnNewDocument', { source: ADAPTER }),
      session.send('Page.setInterceptFileChooserDialog', { enabled: true }),
    ]);
  }

  await runInFrames(connection, page, { world: 'embedded-view', source: WATCHER, hear, prepare });
  return {
    has: (frameId: string) => frameIds.has(frameId),
    async chooseFiles(files: string[]): Promise<void> {
      const { session, backendNodeId } = chooser ?? {};
      // Cleared before sending, so a chooser is answered once. A second call, or one without a
      // chooser, does nothing.
      chooser = undefined;
      await session?.send('DOM.setFileInputFiles', { files, backendNodeId }).catch(ignoreIfGone);
    },
  };
}

/**
 * Primitives arrive with a value. Objects usually have only a description, and undefined has
 * neither, so its type is shown.
 */
function describe({ value, description, type }: Protocol.Runtime.RemoteObject): string {
  return value === undefined ? (description ?? type) : String(value);
}
