/*
 * Carries one live transcription over a WebSocket: a start message, the sound and a stop message
 * go out, and partial and final texts come back. Chunks wait in a queue until the server is ready
 * or the speaker stops. Each way to end passes through `abort`, which removes the listeners, the
 * timer and the socket before a callback hears of it. That order is what keeps a client from
 * reporting its end twice.
 */
import { getWsUrl } from '../../../../common/backend-client/address.ts';
import { STT_SAMPLE_RATE, STT_STREAM_PATH } from '../../../../common/records/speech.ts';
import { isRecord, parseJson } from '../../../../common/values.ts';
import { asText } from '../../../base/values/fields.ts';
import type { Pcm } from './pcm.ts';

const STT_STREAM_CONNECT_TIMEOUT_MS = 5000;
const STT_STREAM_STOP_TIMEOUT_MS = 30_000;
const INTERRUPTED = 'STT_STREAM_INTERRUPTED';

interface StreamCallbacks {
  onReady(): void;
  onPartial(text: string): void;
  onFinal(text: string): void;
  onDone(): void;
  onError(code: string, message?: string): void;
}

/** One live transcription. It ends with one `onDone` or `onError`, or with `abort`, and reports nothing after that. */
export class SpeechStreamClient {
  readonly #callbacks: StreamCallbacks;
  /**
   * Its signal takes the listeners off the socket, and also tells the methods that all is over.
   */
  readonly #ended = new AbortController();
  readonly #queue: Pcm[] = [];
  #socket: WebSocket | undefined;
  #timer: ReturnType<typeof setTimeout> | undefined;
  #isReady = false;
  #isStopping = false;
  #hasWarned = false;

  constructor(callbacks: StreamCallbacks) {
    this.#callbacks = callbacks;
    try {
      this.#socket = new WebSocket(new URL(STT_STREAM_PATH, getWsUrl()));
    } catch (error) {
      // Even without a delay this goes through the timer, so that `onError` never runs before the
      // caller has the client in hand.
      this.#failAfter(0, 'STT_STREAM_CONNECT_FAILED', `WebSocket construction failed: ${error}`);
      return;
    }
    const timeoutMs = STT_STREAM_CONNECT_TIMEOUT_MS;
    this.#failAfter(timeoutMs, 'STT_STREAM_CONNECT_FAILED', `WebSocket did not open within ${timeoutMs}ms`);
    const options = { signal: this.#ended.signal };
    this.#socket.addEventListener('open', () => this.#begin(), options);
    this.#socket.addEventListener('message', ({ data }) => typeof data === 'string' && this.#receive(data), options);
    this.#socket.addEventListener('error', () => this.#fail(INTERRUPTED, 'WebSocket error'), options);
    this.#socket.addEventListener(
      'close',
      () => this.#fail(INTERRUPTED, 'Connection closed before transcription finished'),
      options,
    );
  }

  sendChunk(chunk: Pcm): void {
    if (this.#isStopping || this.#ended.signal.aborted) return;
    this.#queue.push(chunk);
    if (this.#isReady) this.#flush();
  }

  /**
   * While the socket is still connecting, only the wish is noted: `#begin` sends the stop once it
   * is open, and the connection timeout goes on running until then.
   */
  stop(): void {
    if (this.#isStopping || this.#ended.signal.aborted) return;
    this.#isStopping = true;
    if (this.#socket?.readyState === WebSocket.OPEN) this.#sendStop();
  }

  abort(): void {
    this.#ended.abort();
    clearTimeout(this.#timer);
    this.#queue.length = 0;
    this.#socket?.close();
  }

  #begin(): void {
    // The field holds one timer at a time. The one for connecting has to go before `#sendStop`
    // puts its own there, or it could no longer be cleared and would end a working stream.
    clearTimeout(this.#timer);
    this.#socket?.send(JSON.stringify({ type: 'start', format: 'pcm16', sampleRate: STT_SAMPLE_RATE, channels: 1 }));
    if (this.#isStopping) this.#sendStop();
  }

  #sendStop(): void {
    // The queue goes first, also when the server has not yet said it is ready, since the last
    // words may still be in it.
    this.#flush();
    this.#socket?.send(JSON.stringify({ type: 'stop' }));
    const timeoutMs = STT_STREAM_STOP_TIMEOUT_MS;
    this.#failAfter(timeoutMs, 'STT_STREAM_TIMEOUT', `No done/error within ${timeoutMs}ms after stop`);
  }

  #flush(): void {
    for (const chunk of this.#queue.splice(0)) this.#socket?.send(chunk);
  }

  #receive(data: string): void {
    const frame = parseJson(data);
    // Whatever is not a record has no type here, and so ends at the warning below, which is given
    // once for each client.
    const { type, text, code, msg } = isRecord(frame) ? frame : {};
    if (type === 'partial') this.#callbacks.onPartial(asText(text) ?? '');
    else if (type === 'final') this.#callbacks.onFinal(asText(text) ?? '');
    else if (type === 'error') this.#fail(asText(code) || INTERRUPTED, asText(msg));
    else if (type === 'ready') {
      this.#isReady = true;
      this.#flush();
      this.#callbacks.onReady();
    } else if (type === 'done') {
      // Closing comes before the callback, and with the listeners gone the `close` event can't
      // turn a finished transcription into an interrupted one.
      this.abort();
      this.#callbacks.onDone();
    } else if (!this.#hasWarned) {
      this.#hasWarned = true;
      console.warn('[SpeechStreamClient] ignoring unrecognized server frame:', data.slice(0, 200));
    }
  }

  #failAfter(delayMs: number, code: string, message: string): void {
    this.#timer = setTimeout(() => this.#fail(code, message), delayMs);
  }

  #fail(code: string, message?: string): void {
    this.abort();
    this.#callbacks.onError(code, message);
  }
}
