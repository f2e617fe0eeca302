type Dispatch = (request: object, handler: unknown) => boolean;

/** Where Node.js keeps what `fetch` goes through. Each version reads one of these. */
const PLACES = ['undici.globalDispatcher.1', 'undici.globalDispatcher.2'];

/**
 * From now on `fetch` waits this long for the beginning of an answer, and for each further piece; with 0, for ever. By
 * itself it gives up after five minutes. Call it after `honourProxyVariables`, which takes another way.
 */
export function allowSlowAnswers(limitMs = 0): void {
  // Node.js fills the places when one of these is first used.
  void new Headers();
  const patience = { headersTimeout: limitMs, bodyTimeout: limitMs };
  for (const place of PLACES.map((name) => Symbol.for(name))) {
    const dispatcher: unknown = Reflect.get(globalThis, place);
    if (!isDispatcher(dispatcher)) continue;
    const dispatch: Dispatch = (request, handler) => dispatcher.dispatch({ ...request, ...patience }, handler);
    Reflect.set(globalThis, place, { dispatch });
  }
}

const isDispatcher = (value: unknown): value is { dispatch: Dispatch } => typeof Object(value).dispatch === 'function';
