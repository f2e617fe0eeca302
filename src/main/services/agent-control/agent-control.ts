import { BRIDGE_VARIABLES } from '../../../common/browser-control.ts';
import type { CdpStatus } from '../../../common/records/application.ts';
import { installation } from '../../base/platform/installation.ts';
import type { JsonStore } from '../../base/storage/json-store.ts';
import type { CdpBridge } from './bridge.ts';

const SETTING_KEY = 'browser.agentControl';

export type AgentControl = Awaited<ReturnType<typeof startAgentControl>>;

/**
 * Starts the bridge when the user has switched it on; it is off at first, since any program of this machine can ask it
 * for its address. The backend inherits that address, so this comes before the backend's start.
 */
export async function startAgentControl(config: Pick<JsonStore, 'getSync' | 'set'>, hasWindow: boolean) {
  const readSetting = () => config.getSync(SETTING_KEY) === true;
  const startupEnabled = readSetting();
  // After a restart they would still name the bridge of the run before.
  for (const name of Object.values(BRIDGE_VARIABLES)) delete process.env[name];
  let bridge = startupEnabled && hasWindow ? await startBridge() : undefined;

  const attach: CdpBridge['attach'] = async (...page) =>
    bridge?.attach(...page) ?? { ok: false, reason: 'Agent browser control is not enabled.' };

  return {
    attach,
    detach: (): undefined => bridge?.detach(),
    getCdpStatus: (): CdpStatus => ({
      enabled: bridge !== undefined,
      port: bridge?.port ?? null,
      startupEnabled,
      configEnabled: readSetting(),
      isDevMode: !installation.isPackaged,
    }),
    /** Takes effect at the next start. */
    async updateCdpConfig({ enabled }: { enabled: boolean }) {
      return { enabled: await config.set(SETTING_KEY, enabled === true) };
    },
    async stop(): Promise<void> {
      const closing = bridge;
      bridge = undefined;
      await closing?.close();
    },
  };
}

async function startBridge(): Promise<CdpBridge | undefined> {
  try {
    const bridge = await (await import('./bridge.ts')).startCdpBridge();
    process.env[BRIDGE_VARIABLES.port] = String(bridge.port);
    process.env[BRIDGE_VARIABLES.token] = bridge.token;
    console.info(`[CDP] Single-target bridge listening on 127.0.0.1:${bridge.port} (token required)`);
    return bridge;
  } catch (error) {
    console.error('[CDP] Failed to start single-target bridge; agent browser control stays off.', error);
    return undefined;
  }
}
