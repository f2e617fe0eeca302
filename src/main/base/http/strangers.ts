import type { IncomingMessage, ServerResponse } from 'node:http';
import type { Socket } from 'node:net';

/** Browsers send no request ahead of an answer, and proxies send few. */
const MAX_WAITING_REQUESTS = 4;
/** How long a client may take nothing of what lies ready for it. */
const STALLED_MS = 60_000;

type Answer = (request: IncomingMessage, response: ServerResponse) => void;

/**
 * Begins an answer when the client has taken the one before it, so that whoever asks for much and reads nothing costs
 * us no more than one answer.
 */
export function answerInTurn(answer: Answer): Answer {
  const queues = new WeakMap<Socket, (() => void)[]>();

  return (request, response) => {
    const { socket } = request;
    const queue = queues.get(socket) ?? [];
    queues.set(socket, queue);
    queue.push(() => answer(request, response));
    if (queue.length > MAX_WAITING_REQUESTS) return void socket.destroy();

    response.setTimeout(STALLED_MS, () => endIfStalled(socket));
    response.once('close', () => {
      queue.shift();
      if (!socket.destroyed) queue[0]?.();
    });
    if (queue.length === 1) answer(request, response);
  };
}

/** For a connection that no HTTP server looks after. */
export function cutWhenStalled(socket: Socket): void {
  socket.setTimeout(STALLED_MS, () => endIfStalled(socket));
}

/** Called when nothing has moved for a while. Whoever merely waits for an answer may go on. */
function endIfStalled(socket: Socket): void {
  if (socket.writableLength > 0) socket.destroy();
}
