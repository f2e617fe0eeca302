/*
 * Builds calls with answers on top of one-way named events. `invoke` sends a request under a fresh
 * id and waits for an answer or failure event whose name ends in that id; on the other side,
 * `receive` passes the request to the handler that `subscribe` registered, or refuses it. A
 * transport given to `adapter` carries the events, and until then sending a call fails. Listeners,
 * handlers and the transport belong to one `createBridge` call, so bridges in the same process do
 * not affect each other.
 */
import { errorMessage, isRecord } from '../values.ts';
import {
  type BridgeEmitter,
  type BridgeProvider,
  type Disposer,
  type ProviderHandler,
  trustPeer,
} from './endpoints.ts';
import { createEventBus, type Reply } from './event-bus.ts';
import {
  answerEventName,
  BRIDGE_ERROR_EVENT,
  FAILURE_PREFIX,
  failureEvent,
  isProviderRequest,
  type ProviderRequest,
  REQUEST_PREFIX,
  requestedProvider,
} from './protocol.ts';

export interface LocalEmitter {
  /** Delivers an incoming event. With `reply`, the answer to a request goes that way alone, not to every peer. */
  emit(name: string, data?: unknown, reply?: Reply): void;
}

/** Carries events between processes. */
export interface BridgeTransport {
  /** May throw or reject when the event could not be sent. */
  emit(name: string, data: unknown): unknown;
  /**
   * Called by `adapter`; the transport passes each incoming event to `local.emit`.
   */
  on(local: LocalEmitter): void;
}

export type Bridge = ReturnType<typeof createBridge>;

/** This process's end of the message path between the host and its windows. */
export const bridge = createBridge();

export function createBridge() {
  const bus = createEventBus();
  const localProviders = new Map<string, ProviderHandler<unknown, unknown>>();
  let transport: BridgeTransport | undefined;

  function adapter(next: BridgeTransport): void {
    // Set before `next.on`, so that a request delivered during that call can already be answered.
    transport = next;
    next.on({ emit: receive });
  }

  // Without a `reply` from the transport, answers take the same way as any outgoing event.
  function receive(name: string, data?: unknown, reply: Reply = send): void {
    if (bus.deliver(name, data, reply)) return;
    const provider = requestedProvider(name);
    // Only a request with a valid id can be refused, since the failure's name is built from it.
    // Other events without a listener are dropped.
    if (provider !== undefined && isProviderRequest(data)) void refuse(provider, data, noProvider(provider), reply);
  }

  // Being async, it turns a missing transport or a synchronous throw into a rejection that callers
  // handle in one place.
  async function send(name: string, data: unknown): Promise<void> {
    if (!transport) throw new Error('The bridge has no transport');
    await transport.emit(name, data);
  }

  function emit(name: string, data?: unknown): void {
    // Without a transport there is no peer that could miss the event.
    if (transport) send(name, data).catch((error) => console.error(`[bridge] Could not send "${name}":`, error));
  }

  function subscribe(name: string, handler: ProviderHandler<unknown, unknown>): Disposer {
    // The map serves `invokeLocal`, and the bus listener below serves requests that come through
    // `receive`.
    localProviders.set(name, handler);
    const stopListening = bus.on(REQUEST_PREFIX + name, async (request, reply = send) => {
      if (!isProviderRequest(request)) return;
      try {
        // A failure of the handler and a failure to send its result both land in the catch, so the
        // caller hears of either.
        await reply(answerEventName(name, request.id), await handler(request.data));
      } catch (error) {
        console.error(`[bridge] Provider "${name}" failed:`, error);
        await refuse(name, request, error, reply);
      }
    });
    return () => {
      // A later `subscribe` may have replaced the handler; an old disposer must not remove the new
      // one.
      if (localProviders.get(name) === handler) localProviders.delete(name);
      stopListening();
    };
  }

  // Settles on the first answer, failure, oversize notice or send error. It sets no time limit of
  // its own.
  async function invoke(name: string, data?: unknown): Promise<unknown> {
    const id = createCallId();
    const answerName = answerEventName(name, id);
    const { promise, resolve, reject } = Promise.withResolvers<unknown>();
    // Registered before the send, because a transport may deliver the answer before `send`
    // returns.
    const disposers = [
      bus.on(answerName, resolve),
      bus.on(FAILURE_PREFIX + name + id, (failure) => reject(new Error(errorMessage(failure)))),
      bus.on(BRIDGE_ERROR_EVENT, (notice) => {
        // Every pending call hears each notice, so it must pick out its own by the full name: for
        // `read` and id `1-2-3-4`, that is `subscribe.callback-read1-2-3-4`.
        if (!isRecord(notice) || notice.originalEvent !== answerName) return;
        reject(new Error(`The answer of "${name}" is too large`));
      }),
    ];
    send(REQUEST_PREFIX + name, { id, data }).catch(reject);
    try {
      // The `await` matters: a bare return would run the `finally` at once and remove the
      // listeners before an answer came.
      return await promise;
    } finally {
      for (const dispose of disposers) dispose();
    }
  }

  // Calls the handler directly, past transport and interceptors; the data is handed over as it is.
  async function invokeLocal(name: string, data?: unknown): Promise<unknown> {
    const handler = localProviders.get(name);
    if (!handler) throw noProvider(name);
    return handler(data);
  }

  function buildProvider<Result = void, Params = void>(name: string): BridgeProvider<Result, Params> {
    let dispose: Disposer | undefined;
    return {
      provider(handler) {
        // The bus would keep the earlier listener beside the new one, and each request would then
        // run both handlers.
        dispose?.();
        dispose = subscribe(name, (params) => handler(trustPeer(params)));
        return dispose;
      },
      invoke: async (params) => trustPeer(await invoke(name, params)),
    };
  }

  function buildEmitter<Payload = void>(name: string): BridgeEmitter<Payload> {
    return {
      // The listener is wrapped, so `off` with the original function does not find it; the
      // returned disposer does.
      on: (listener) => bus.on(name, (data) => listener(trustPeer(data))),
      emit: (payload) => emit(name, payload),
    };
  }

  const { on, off, intercept } = bus;
  const listProviders = () => [...localProviders.keys()];
  return {
    on,
    off,
    intercept,
    emit,
    adapter,
    subscribe,
    invoke,
    invokeLocal,
    listProviders,
    buildProvider,
    buildEmitter,
  };
}

/**
 * Catches its own failures, which is why `receive` can leave the promise unawaited.
 */
async function refuse(provider: string, request: ProviderRequest, reason: unknown, reply: Reply): Promise<void> {
  const { name, data } = failureEvent(provider, request.id, errorMessage(reason));
  try {
    await reply(name, data);
  } catch (error) {
    console.error(`[bridge] Could not tell the caller of "${provider}" that it failed:`, error);
  }
}

function noProvider(name: string): Error {
  return new Error(`No provider is registered for "${name}"`);
}

/** `crypto.randomUUID` is missing on pages that another machine loads over plain http. */
function createCallId(): string {
  // Joins four random 32-bit words in base 36, which keeps the ids of concurrent calls apart.
  return Array.from(crypto.getRandomValues(new Uint32Array(4)), (word) => word.toString(36)).join('-');
}
