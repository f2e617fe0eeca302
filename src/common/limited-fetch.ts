/** More than any list, description or picture needs. */
const MAX_ANSWER_BYTES = 32 * 1024 * 1024;
/** Lists, objects and fields. `JSON.parse` holds a program up for many seconds when there are millions of them. */
const MAX_PARTS = 500_000;
const LINE_FEED = 10;
const CARRIAGE_RETURN = 13;
const QUOTE = 34;
const BACKSLASH = 92;
const COLON = 58;
const BRACKET = 91;
const BRACE = 123;

interface LimitOptions {
  isStreamOneAnswer?: boolean;
  /** Hears of every piece as it comes. */
  onPiece?(): Promise<void>;
}

export class AnswerTooLargeError extends Error {
  override readonly name = 'AnswerTooLargeError';
}

/**
 * A `fetch` for servers that could send anything: an answer breaks off when it outgrows the limit, also one that only
 * grows while it is unpacked, or read as JSON. In a stream of events, which may go on for days, the limit holds for each
 * event, unless the stream is one answer that somebody puts together.
 */
export function limitAnswers(
  maxBytes = MAX_ANSWER_BYTES,
  send: typeof fetch = fetch,
  { isStreamOneAnswer = false, onPiece }: LimitOptions = {},
): typeof fetch {
  return async (address, request) => {
    const response = await send(address, request);
    if (!response.body) return response;
    const measure = createMeter(response.headers.get('content-type') ?? '', isStreamOneAnswer);
    const limit = new TransformStream<Uint8Array<ArrayBuffer>, Uint8Array<ArrayBuffer>>({
      transform(chunk, controller) {
        const { length, parts } = measure(chunk);
        if (length > maxBytes || parts > MAX_PARTS)
          controller.error(new AnswerTooLargeError('The answer of the server is too large'));
        else controller.enqueue(chunk);
        return onPiece?.();
      },
    });
    return new Response(response.body.pipeThrough(limit), response);
  };
}

/** Measures a whole answer, or the event that has not ended yet. Empty lines stand between events. */
function createMeter(type: string, isStreamOneAnswer: boolean) {
  const isStream = type.startsWith('text/event-stream');
  const mayBeJson = /json|text/.test(type);
  const size = { length: 0, parts: 0 };
  let isLineEmpty = true;
  let isQuoted = false;
  let isEscaped = false;

  return (chunk: Uint8Array) => {
    size.length += chunk.length;
    if (!mayBeJson) return size;
    let restLength = chunk.length;
    for (const byte of chunk) {
      restLength -= 1;
      if (isEscaped) isEscaped = false;
      else if (byte === QUOTE) isQuoted = !isQuoted;
      else if (isQuoted) isEscaped = byte === BACKSLASH;
      else if (byte === BRACKET || byte === BRACE || byte === COLON) size.parts += 1;

      if (byte === LINE_FEED) {
        if (isStream && isLineEmpty) {
          size.parts = 0;
          if (!isStreamOneAnswer) size.length = restLength;
        }
        isLineEmpty = true;
        isQuoted = false;
      } else if (byte !== CARRIAGE_RETURN) isLineEmpty = false;
    }
    return size;
  };
}
