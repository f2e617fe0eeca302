/** More than any list, description or picture needs. */
const MAX_ANSWER_BYTES = 32 * 1024 * 1024;
const LINE_FEED = 10;
const CARRIAGE_RETURN = 13;

export class AnswerTooLargeError extends Error {
  override readonly name = 'AnswerTooLargeError';
}

/**
 * A `fetch` for servers that could send anything: an answer breaks off when it outgrows the limit, also one that only
 * grows while it is unpacked. In a stream of events, which may go on for days, the limit holds for each event, unless
 * the stream is one answer that somebody puts together.
 */
export function limitAnswers(
  maxBytes = MAX_ANSWER_BYTES,
  send: typeof fetch = fetch,
  { isStreamOneAnswer = false } = {},
): typeof fetch {
  return async (address, request) => {
    const response = await send(address, request);
    if (!response.body) return response;
    const isStream = response.headers.get('content-type')?.startsWith('text/event-stream');
    const measure = isStream && !isStreamOneAnswer ? createEventMeter() : createMeter();
    const limit = new TransformStream<Uint8Array<ArrayBuffer>, Uint8Array<ArrayBuffer>>({
      transform(chunk, controller) {
        if (measure(chunk) > maxBytes)
          controller.error(new AnswerTooLargeError('The answer of the server is too large'));
        else controller.enqueue(chunk);
      },
    });
    return new Response(response.body.pipeThrough(limit), response);
  };
}

function createMeter(): (chunk: Uint8Array) => number {
  let length = 0;
  return (chunk) => {
    length += chunk.length;
    return length;
  };
}

/** The length of the event that has not ended yet. Empty lines stand between events. */
function createEventMeter(): (chunk: Uint8Array) => number {
  let length = 0;
  let isLineEmpty = true;
  return (chunk) => {
    for (const byte of chunk) {
      length += 1;
      if (byte === LINE_FEED) {
        if (isLineEmpty) length = 0;
        isLineEmpty = true;
      } else if (byte !== CARRIAGE_RETURN) isLineEmpty = false;
    }
    return length;
  };
}
