import { randomBytes } from 'node:crypto';
import { createServer, type Server } from 'node:net';
import type { Site } from '../../../runtime/index.ts';
import { listen } from '../../base/http/listener.ts';

const COOKIE_NAME = 'orvel-window';
export const BLANK_PATH = '/blank';

export interface OpenSite {
  /** For `startDesktop`. */
  site: Site;
  /** Takes connections, for an HTTP server that is loaded later: that takes as long as all before it. */
  door: Server;
  stop(): Promise<void>;
}

/**
 * Listens before there is anything to answer with, so that the browser can start meanwhile; `startGateway` then serves
 * the site. Windows see `virtualPort` in its address, while it listens on a free one.
 */
export async function openSite(virtualPort: number): Promise<OpenSite> {
  // The socket's options are those of an HTTP server.
  const door = createServer({ allowHalfOpen: true, noDelay: true });
  const { port, stop } = await listen(door);
  const site: Site = {
    origin: `http://127.0.0.1:${virtualPort}`,
    port,
    blankPath: BLANK_PATH,
    cookie: { name: COOKIE_NAME, value: randomBytes(32).toString('hex') },
  };
  return { site, door, stop };
}
