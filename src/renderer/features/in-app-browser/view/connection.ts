/*
 * Opens one WebSocket to the host for a view: commands go out as JSON, pictures come in as binary
 * messages and reports as text. Pictures are drawn in order of arrival and answered with a painted
 * command, while evaluate matches values to promises by call id. One abort signal ends listening
 * and drawing, whether close was called or the socket dropped.
 */
import { getWsUrl } from '../../../../common/backend-client/address.ts';
import {
  type PageReport,
  VIEW_SOCKET_PATH,
  type ViewCommand,
  type ViewRequest,
} from '../../../../common/embedded-view.ts';

interface ViewListeners {
  onReport(report: PageReport): void;
  /** Not after `close`. */
  onLost(): void;
}

export type ViewConnection = ReturnType<typeof connectView>;

/** Has the host open a view, and draws its frames on the canvas until `close`. */
export function connectView(
  { type, partition = '' }: ViewRequest,
  canvas: HTMLCanvasElement,
  listeners: ViewListeners,
) {
  const socket = new WebSocket(new URL(`${VIEW_SOCKET_PATH}?${new URLSearchParams({ type, partition })}`, getWsUrl()));
  const listening = new AbortController();
  const { signal } = listening;
  const calls = new Map<number, (value: unknown) => void>();
  const unsent: ViewCommand[] = [];
  let lastCallId = 0;
  let painting = Promise.resolve();

  // Commands given while the socket connects wait in unsent and leave in order once it opens;
  // after closing they are dropped.
  function send(command: ViewCommand): void {
    if (socket.readyState === WebSocket.CONNECTING) unsent.push(command);
    else if (socket.readyState === WebSocket.OPEN) socket.send(JSON.stringify(command));
  }

  function receive(data: string | Blob): void {
    if (data instanceof Blob) {
      // A picture that cannot be read is skipped: the next one replaces all of it.
      const decoding = createImageBitmap(data).catch(() => undefined);
      // Decoding has already begun, but drawing waits its turn, so a quickly decoded picture
      // cannot overtake an earlier one.
      painting = painting.then(() => decoding).then(paint);
      return;
    }
    const report: PageReport = JSON.parse(data);
    if (report.type === 'evaluated') {
      calls.get(report.callId)?.(report.value);
      calls.delete(report.callId);
    } else listeners.onReport(report);
  }

  function paint(picture: ImageBitmap | undefined): void {
    if (picture && !signal.aborted) {
      // Assigning a canvas size clears the canvas even when the number is the same.
      if (canvas.width !== picture.width) canvas.width = picture.width;
      if (canvas.height !== picture.height) canvas.height = picture.height;
      canvas.getContext('2d')?.drawImage(picture, 0, 0);
    }
    picture?.close();
    send({ type: 'painted' });
  }

  function close(): void {
    // Aborting first removes the close listener, so a close asked for here never reports onLost.
    listening.abort();
    socket.close();
    // Without this, callers still awaiting a script would wait for ever.
    for (const answer of calls.values()) answer(undefined);
  }

  socket.addEventListener('open', () => unsent.splice(0).forEach(send), { signal });
  socket.addEventListener('message', ({ data }) => receive(data), { signal });
  socket.addEventListener(
    'close',
    () => {
      close();
      listeners.onLost();
    },
    { signal },
  );

  return {
    send,
    close,
    /** The value of a script in the page; nothing when it fails. */
    evaluate(script: string): Promise<unknown> {
      return new Promise((resolve) => {
        if (signal.aborted) return resolve(undefined);
        calls.set(++lastCallId, resolve);
        send({ type: 'evaluate', callId: lastCallId, script });
      });
    },
  };
}
