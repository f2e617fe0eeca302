/*
 * Matches the answers on a realtime topic to the requests that wait for them. A request gets a
 * number and a pending promise, then goes out through the transport; incoming frames either settle
 * the promise with their id or go to onNotice. Refusals, lost connections, abandonment and
 * disposal all take the entry out of the same map, so a request ends once, whichever comes first.
 */
import { REALTIME_RECONNECTED_EVENT, wsEmitter, wsSend } from '../../../common/backend-client/realtime.ts';
import { type Disposer, trustPeer } from '../../../common/bridge/endpoints.ts';
import {
  type CallName,
  type CallParams,
  type CallResult,
  type Notice,
  RpcError,
  type TopicProtocol,
} from '../../../common/topic-protocol.ts';
import { errorMessage, isRecord } from '../../../common/values.ts';
import { summarizeNotificationParams, summarizeRequestParams } from './summaries.ts';

/** The request never left, so nothing was changed. */
export const RPC_ERROR_NOT_CONNECTED = -1;
/** The answer was lost: the backend may or may not have acted. */
export const RPC_ERROR_CONNECTION_RESET = -2;
/**
 * The answer had the id of a request but neither result, error nor method.
 */
export const RPC_ERROR_MALFORMED_RESPONSE = -3;
/**
 * The caller gave up through abandon; the backend may still be at work on it.
 */
export const RPC_ERROR_SUPERSEDED = -4;

export interface MonitorTransport {
  /** Whether the frame left. */
  send(message: object): boolean;
  onFrame(listener: (frame: unknown) => void): Disposer;
  onReconnect(listener: () => void): Disposer;
}

export function createRealtimeTopicTransport(topic: string): MonitorTransport {
  return {
    send: (message) => wsSend(topic, message),
    onFrame: wsEmitter(topic).on,
    onReconnect: wsEmitter(REALTIME_RECONNECTED_EVENT).on,
  };
}

/** The JSON-RPC client of one topic of the realtime socket. Nothing is queued, and nothing times out. */
export class MonitorRpcClient<Protocol extends TopicProtocol> {
  readonly #transport: MonitorTransport;
  readonly #removers: Disposer[];
  /**
   * Requests without an answer yet, by id. Entries leave through #take alone, so a late or
   * repeated answer finds nothing and is dropped.
   */
  readonly #pending = new Map<number, PromiseWithResolvers<unknown>>();
  #nextId = 1;

  constructor(transport: MonitorTransport, onNotice: (notice: Notice<Protocol>) => void, onReconnect?: () => void) {
    this.#transport = transport;
    this.#removers = [
      transport.onFrame((frame) => this.#receive(frame, onNotice)),
      transport.onReconnect(() => {
        // The old requests fail before onReconnect runs. In the other order, requests that it
        // sends over the new connection would be failed with them.
        this.#failAll(RPC_ERROR_CONNECTION_RESET, 'monitor connection reset');
        onReconnect?.();
      }),
    ];
  }

  request<Name extends CallName<Protocol>>(method: Name, params: CallParams<Protocol, Name>) {
    return this.requestWithId(method, params).result;
  }

  /** For a request whose answer comes in pieces, as notices that carry its id. */
  requestWithId<Name extends CallName<Protocol>>(method: Name, params: CallParams<Protocol, Name>) {
    const id = this.#nextId++;
    const answer = Promise.withResolvers<unknown>();
    // Registered before sending, so that even an answer that arrives during send finds its
    // promise.
    this.#pending.set(id, answer);
    const isSent = this.#transport.send({ jsonrpc: '2.0', id, method, params });
    logOutgoing(`request ${method} #${id}`, summarizeRequestParams(method, params), isSent);
    // The caller gets a rejected promise, not an exception, and the id stays used: the next
    // request after a failed #1 is #2.
    if (!isSent) this.#fail(id, RPC_ERROR_NOT_CONNECTED, 'monitor transport not connected');
    return { id, result: trustPeer<Promise<CallResult<Protocol, Name>>>(answer.promise) };
  }

  notify<Name extends CallName<Protocol>>(method: Name, params: CallParams<Protocol, Name>): void {
    const isSent = this.#transport.send({ jsonrpc: '2.0', method, params });
    logOutgoing(`notify ${method}`, summarizeRequestParams(method, params), isSent);
  }

  /** Gives up on the answer. The backend is not told. */
  abandon(id: number): void {
    this.#fail(id, RPC_ERROR_SUPERSEDED, 'streaming request superseded');
  }

  /**
   * Stops listening, then rejects what still waits, so that no caller is left hanging.
   */
  dispose(): void {
    for (const remove of this.#removers) remove();
    this.#failAll(RPC_ERROR_NOT_CONNECTED, 'monitor client disposed');
  }

  #receive(frame: unknown, onNotice: (notice: Notice<Protocol>) => void): void {
    if (!isRecord(frame)) return;
    const { id, method, params, error } = frame;
    // Tests for the key, not its value, since null is a valid result. A frame with an id and a
    // method but no result or error is a notice, and leaves the request waiting.
    if (typeof id === 'number' && ('result' in frame || 'error' in frame)) {
      const { code, data } = isRecord(error) ? error : {};
      console.debug(`[monitor] ← response #${id}`, error ? `error ${code}` : 'ok');
      // A null error beside a result counts as success, because the value of error decides here.
      if (error) this.#take(id)?.reject(new RpcError(Number(code), errorMessage(error), { data }));
      else this.#take(id)?.resolve(frame.result);
    } else if (typeof method === 'string') {
      console.debug(`[monitor] ← notify ${method}`, summarizeNotificationParams(params));
      onNotice(trustPeer({ method, params }));
    } else if (typeof id === 'number') {
      this.#fail(id, RPC_ERROR_MALFORMED_RESPONSE, 'malformed response: no result or error');
    }
  }

  #take(id: number) {
    const answer = this.#pending.get(id);
    this.#pending.delete(id);
    return answer;
  }

  #fail(id: number, code: number, message: string): void {
    // The transport flag sets failures noticed on this side apart from refusals by the backend,
    // which carry its code and data instead.
    this.#take(id)?.reject(new RpcError(code, message, { transport: true }));
  }

  #failAll(code: number, message: string): void {
    for (const id of [...this.#pending.keys()]) this.#fail(id, code, message);
  }
}

function logOutgoing(what: string, summary: unknown, isSent: boolean): void {
  console.debug(`[monitor] → ${what}`, summary ?? '', isSent ? '' : 'DROPPED(offline)');
}
