/** Libraries that open WebSockets pass the system's proxy by, unless they are given one of these. */

/** For `ws`. An agent serves one kind of address, and only secure ones lead off this machine. */
export function getProxyAgent(address: string) {
  const { globalAgent } = process.getBuiltinModule('node:https');
  return /^(wss|https):/.test(address) && globalAgent.options.proxyEnv ? globalAgent : undefined;
}

/** For undici: what `fetch` goes through, which every copy of that library finds under this name. */
export function getProxyDispatcher(): { dispatch(options: unknown, handler: unknown): boolean } | undefined {
  return getProxyAgent('https:') && Reflect.get(globalThis, Symbol.for('undici.globalDispatcher.1'));
}
