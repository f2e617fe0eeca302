import { createWriteStream } from 'node:fs';
import type { IncomingMessage } from 'node:http';
import { pipeline } from 'node:stream/promises';
import { errorMessage } from '../../../common/values.ts';
import { ApiError } from '../../base/errors.ts';

/** Room for the boundaries and fields around the file. */
const FORM_OVERHEAD_BYTES = 64 * 1024;

export interface UploadForm {
  /** The name as it was sent: not to be trusted as a path. */
  fileName: string;
  conversationId: string | undefined;
}

/** Streams the form's file to `path`. When this settles, however it does, nothing writes there any more. */
export async function receiveUploadForm(
  request: IncomingMessage,
  path: string,
  maxBytes: number,
  signal: AbortSignal,
): Promise<UploadForm> {
  const tooLarge = new ApiError('PAYLOAD_TOO_LARGE', 'The file is too large');
  if (Number(request.headers['content-length']) > maxBytes + FORM_OVERHEAD_BYTES) throw tooLarge;

  const parser = await createParser(request, maxBytes);
  const failure = new AbortController();
  const stopped = AbortSignal.any([signal, failure.signal]);
  stopped.throwIfAborted();
  const parsed = Promise.withResolvers<void>();
  stopped.addEventListener('abort', () => parsed.resolve());
  let conversationId: string | undefined;
  let file: { name: string; written: Promise<void> } | undefined;

  parser.on('field', (name, value) => {
    if (name === 'conversation_id') conversationId = value || undefined;
  });
  parser.on('file', (field, content, name) => {
    content.on('error', (error) => failure.abort(unreadable(error)));
    if (field !== 'file' || file) {
      content.resume();
      return;
    }
    content.once('limit', () => failure.abort(tooLarge));
    const target = createWriteStream(path);
    const closed = new Promise<void>((resolve) => target.once('close', () => resolve()));
    const copied = pipeline(content, target, { signal: stopped }).catch((error: unknown) => failure.abort(error));
    file = { name: name ?? '', written: copied.then(() => closed) };
  });
  parser.on('error', (error) => failure.abort(unreadable(error)));
  parser.once('finish', parsed.resolve);

  // Not `pipeline`: it would destroy the request on a failure, and the refusal could not be sent.
  request.pipe(parser);
  await parsed.promise;
  await file?.written;
  request.unpipe(parser).resume();
  stopped.throwIfAborted();
  if (!file) throw new ApiError('BAD_REQUEST', 'The form holds no file');
  return { fileName: file.name, conversationId };
}

async function createParser(request: IncomingMessage, maxBytes: number) {
  const { Busboy } = await import('@fastify/busboy');
  const contentType = request.headers['content-type'] ?? '';
  try {
    return new Busboy({ headers: { 'content-type': contentType }, limits: { fileSize: maxBytes, fieldSize: 1_024 } });
  } catch (error) {
    throw unreadable(error);
  }
}

function unreadable(cause: unknown): ApiError {
  return new ApiError('BAD_REQUEST', `The form cannot be read: ${errorMessage(cause)}`, { cause });
}
