import { subscribe, unsubscribe } from 'node:diagnostics_channel';

const CONNECTING = 'undici:client:beforeConnect';

/** Companies put their own authorities into the system's store, and their proxies and servers answer with these. */
export function trustSystemCertificates(): void {
  // Node.js reads the variable once, when it starts: it is for the processes that we start.
  if (process.env.NODE_USE_SYSTEM_CA) return;
  process.env.NODE_USE_SYSTEM_CA = '1';
  // Reading the store takes 0.1 s, and most of the host's connections are plain ones to the backend.
  subscribe(CONNECTING, function trustNow(message) {
    if (Object(message).connectParams?.protocol !== 'https:') return;
    unsubscribe(CONNECTING, trustNow);
    addSystemCertificates();
  });
}

export function addSystemCertificates(): void {
  const tls = process.getBuiltinModule('node:tls');
  const known = tls.getCACertificates('default');
  tls.setDefaultCACertificates([...new Set([...known, ...tls.getCACertificates('system')])]);
}
