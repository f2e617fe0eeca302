import { getHostApi } from '../host-interface.ts';
import { isRecord } from '../values.ts';

const DEFAULT_BACKEND_PORT = 13400;

/** False in the host process. */
export function isPage(): boolean {
  return 'window' in globalThis && 'document' in globalThis;
}

/** Whether this is a page in an ordinary browser. A desktop window whose backend did not start has the port 0. */
export function isWebUiBrowserMode(): boolean {
  return isPage() && !getHostApi() && globalThis.__backendPort === undefined;
}

export function getBackendPort(): number {
  return globalThis.__backendPort || DEFAULT_BACKEND_PORT;
}

/** Empty in a browser, whose requests go to the page's own origin. */
export function getBaseUrl(): string {
  return isWebUiBrowserMode() ? '' : `http://127.0.0.1:${getBackendPort()}`;
}

export function getWsUrl(): string {
  const location: unknown = Reflect.get(globalThis, 'location');
  if (!isWebUiBrowserMode() || !isRecord(location)) return `ws://127.0.0.1:${getBackendPort()}/ws`;
  return `${location.protocol === 'https:' ? 'wss:' : 'ws:'}//${location.host}/ws`;
}
