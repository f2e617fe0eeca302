export type Disposer = () => void;

export type ProviderHandler<Result, Params> = (params: Params) => Result | Promise<Result>;

/** A call. Leave `Params` out for one that takes nothing. */
export interface BridgeProvider<Result, Params = void> {
  /** Answers the calls in this process. Does nothing on an endpoint that the backend answers. */
  provider(handler: ProviderHandler<Result, Params>): Disposer;
  invoke(params: Params): Promise<Result>;
}

export interface BridgeEmitter<Payload = void> {
  on(listener: (payload: Payload) => void): Disposer;
  /** Does nothing on an endpoint whose events come from the backend. */
  emit(payload: Payload): void;
}

/** An endpoint that a function serves, and that therefore takes no handler. */
export function callEndpoint<Result, Params = void>(
  invoke: (params: Params) => Promise<Result>,
): BridgeProvider<Result, Params> {
  return { provider: () => () => {}, invoke };
}

export function withResponseMap<Raw, Result, Params>(
  inner: BridgeProvider<Raw, Params>,
  map: (raw: Raw) => Result,
): BridgeProvider<Result, Params> {
  return callEndpoint(async (params) => map(await inner.invoke(params)));
}

/** The one place where received data gets its declared type: both ends are built from the same records. */
export function trustPeer<Declared>(data: unknown): Declared {
  // biome-ignore lint/nursery/noUnsafeTypeAssertion: see above
  return data as Declared;
}

/** An emitter whose first listener also gets the last event that came before it. */
export function holdUntilHeard<Payload>(inner: BridgeEmitter<Payload>): BridgeEmitter<Payload> {
  let held: Payload[] = [];
  const stopHolding = inner.on((payload) => {
    held = [payload];
  });
  return {
    emit: inner.emit,
    on(listener) {
      stopHolding();
      for (const payload of held.splice(0)) queueMicrotask(() => listener(payload));
      return inner.on(listener);
    },
  };
}
