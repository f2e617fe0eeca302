import type { RequestOptions } from 'node:https';

/** Libraries that open WebSockets bring their own connections, and so pass the system's proxy by. */

let isProxied = false;

/**
 * For a process that has a proxy. Discord's library lets nobody give `ws` an agent, so the agent is added where `ws`
 * makes its request, for all its users at once. Only secure sockets lead off this machine.
 */
export function sendSocketsThroughProxy(): void {
  isProxied = true;
  const https = process.getBuiltinModule('node:https');
  https.request = new Proxy(https.request, {
    apply(request, self, [target, ...rest]) {
      const options: RequestOptions = target;
      const isSocket = Object(options.headers).Upgrade === 'websocket' && !options.agent;
      return Reflect.apply(request, self, [isSocket ? { ...options, agent: https.globalAgent } : target, ...rest]);
    },
  });
}

/** For undici: what `fetch` goes through, which every copy of that library finds under this name. */
export function getProxyDispatcher(): { dispatch(options: unknown, handler: unknown): boolean } | undefined {
  return isProxied ? Reflect.get(globalThis, Symbol.for('undici.globalDispatcher.1')) : undefined;
}
