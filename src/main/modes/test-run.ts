import { join } from 'node:path';
import { bridge } from '../../common/bridge/bridge.ts';
import type { BackendState } from '../backend/process/state.ts';
import { logFailure } from '../base/log/failures.ts';
import { getPlatformFolder } from '../base/platform/folders.ts';
import { WriteFile } from '../base/storage/json-store.ts';
import type { Browser } from '../desktop/window/browser.ts';

/** How a test reaches the running application. */
export interface TestRunAddresses {
  /** What Playwright's `connectOverCDP` takes. */
  devtools: string;
  /** 0 when the backend could not start. */
  backendPort: number;
  backendSecret: string;
  /** The calls that the host answers. */
  providers: string[];
}

/** Writes "e2e.json" into the user-data folder, and again when a backend that had failed comes up. */
export async function publishTestRun(browser: Browser, backend: BackendState): Promise<void> {
  const { devtoolsAddress: devtools = '' } = await browser.getDesktop();

  function write(): Promise<void> {
    const addresses: TestRunAddresses = {
      devtools,
      backendPort: backend.getPort(),
      backendSecret: backend.secret,
      providers: bridge.listProviders(),
    };
    return WriteFile(join(getPlatformFolder('userData'), 'e2e.json'), JSON.stringify(addresses));
  }

  backend.onChange(() => void write().catch(logFailure('[Orvel Rure] Failed to write e2e.json:')));
  await write();
}
