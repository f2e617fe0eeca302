import { type ServerResponse, STATUS_CODES } from 'node:http';
import type { Duplex } from 'node:stream';

const REFUSALS = {
  FORBIDDEN: { status: 403, error: "Only the application's own window is answered here" },
  NOT_FOUND: { status: 404, error: 'No such file' },
  METHOD_NOT_ALLOWED: { status: 405, error: 'Files can only be read' },
  INTERNAL_ERROR: { status: 500, error: 'The request could not be answered' },
  BACKEND_UNAVAILABLE: { status: 503, error: 'The backend is not running' },
};

/** In the form of the backend's own errors, so that a window reads both alike. */
export function refuse(response: ServerResponse, code: keyof typeof REFUSALS): void {
  const { status, error } = REFUSALS[code];
  refuseWith(response, status, { code, error });
}

export function refuseWith(response: ServerResponse, status: number, body: object): void {
  if (response.headersSent) {
    // Too late for a status; a broken connection at least keeps half an answer from passing as a whole one.
    response.destroy();
    return;
  }
  response.writeHead(status, { 'content-type': 'application/json', 'cache-control': 'no-store' });
  response.end(JSON.stringify(body));
}

export function refuseUpgrade(socket: Duplex, status: number): void {
  socket.end(`HTTP/1.1 ${status} ${STATUS_CODES[status]}\r\nConnection: close\r\n\r\n`, () => socket.destroy());
}
