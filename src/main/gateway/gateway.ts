import type { Site } from '../../runtime/index.ts';

export interface GatewayOptions {
  /** The folder of the built page. */
  pageFolder: string;
  /** The port in the address that windows see; the gateway itself listens on a free one. */
  virtualPort: number;
  /** Asked at each request; 0 while there is no backend. */
  getBackendPort(): number;
  backendSecret: string;
}

export interface Gateway {
  /** For `startDesktop`. */
  site: Site;
  stop(): Promise<void>;
}

export declare function startGateway(options: GatewayOptions): Promise<Gateway>;
