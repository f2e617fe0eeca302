import { on } from 'node:events';
import type { WebSocket } from 'ws';
import type { PageReport, ViewCommand } from '../../../common/embedded-view.ts';
import { errorMessage } from '../../../common/values.ts';
import type { EmbeddedView } from '../../../runtime/index.ts';
import { logFailure } from '../../base/log/failures.ts';

const FRAMES_IN_FLIGHT = 2;

/** Joins a window's socket to a view. Either ends with the other. */
export async function serveView(socket: WebSocket, opening: Promise<EmbeddedView>): Promise<void> {
  // Keeps the commands that come while the view is being made.
  const messages = on(socket, 'message', { close: ['close'] });
  const report = (entry: PageReport) => socket.send(JSON.stringify(entry));
  const view = await opening.catch((error: unknown) => {
    report({ type: 'open-failed', message: errorMessage(error) });
    socket.close();
    throw error;
  });

  const frames = paceFrames((picture) => socket.send(picture));
  view.on('frame', frames.offer);
  view.on('report', report);
  view.on('closed', () => socket.close());
  report({ type: 'opened', contentsId: view.id });

  async function obey(command: ViewCommand): Promise<void> {
    switch (command.type) {
      case 'painted':
        return frames.notePainted();
      case 'input':
        return view.sendInput(command.input);
      case 'load':
        return view.load(command.source);
      case 'go':
        return view.go(command.step);
      case 'reload':
        return view.reload();
      case 'size':
        return view.setSize(command);
      case 'show':
        return view.setShown(command.isShown);
      case 'answer-dialog':
        return view.answerDialog(command.accepts, command.text);
      case 'choose-files':
        return view.chooseFiles(command.paths);
      case 'evaluate': {
        // A page may leave or break under any script; the window then gets no value.
        const value = await view.evaluate(command.script).catch(() => undefined);
        return report({ type: 'evaluated', callId: command.callId, value });
      }
    }
  }

  try {
    for await (const [text] of messages)
      obey(JSON.parse(String(text))).catch(logFailure('[browser] A command failed:'));
  } finally {
    await view.close();
  }
}

/** A window that paints slower than the page draws gets the newest frame, not a growing queue. */
export function paceFrames(send: (picture: Uint8Array) => void) {
  let inFlight = 0;
  let waiting: Uint8Array | undefined;

  function offer(picture: Uint8Array): void {
    waiting = inFlight < FRAMES_IN_FLIGHT ? undefined : picture;
    if (waiting) return;
    inFlight++;
    send(picture);
  }

  function notePainted(): void {
    inFlight--;
    if (waiting) offer(waiting);
  }
  return { offer, notePainted };
}
