import { homedir } from 'node:os';
import { join } from 'node:path';
import type { FormerThing } from '../../common/api/application.ts';
import { ipcBridge } from '../../common/api/ipc-bridge.ts';
import type { Lifecycle } from '../../runtime/index.ts';
import { listenToBackend } from '../backend/events/events.ts';
import { servePowerToSchedules } from '../backend/power/power.ts';
import { createPreferences } from '../backend/preferences/preferences.ts';
import { createBackendState } from '../backend/process/state.ts';
import { isCommercialWorkspace, mode } from '../base/launch/flags.ts';
import { copyLogTo } from '../base/log/console.ts';
import { logFailure } from '../base/log/failures.ts';
import { startMilestones } from '../base/log/milestones.ts';
import { installation } from '../base/platform/installation.ts';
import { whenStoresWritten } from '../base/storage/json-store.ts';
import { initStorage } from '../base/storage/storage.ts';
import { startAgentControl } from '../services/agent-control/agent-control.ts';
import { runLegacyDatabaseMigrations } from '../services/former/start.ts';
import { provideMediaStudio } from '../services/media-studio/media.ts';
import { scheduleBackendMigrations } from '../services/migration/schedule.ts';
import { captureBackendStartupFailure, flushReports } from '../services/reporting/sentry.ts';
import { installQuitCleanup, type QuitSteps } from './shutdown.ts';

/** By then the person works, and neither start nor first message has to share the disk. */
const QUIET_AFTER_MS = 10 * 60_000;

/** What every mode begins with: the stores, the log, and a backend that is on its way. */
export async function startHost(lifecycle: Lifecycle) {
  const mark = startMilestones('[Orvel Rure:ready]');
  mark('start');
  const storage = await initStorage({ startLog: copyLogTo, upgradeOldDatabase: runLegacyDatabaseMigrations });
  mark('initializeProcess');
  const agentControl = await startAgentControl(storage.ProcessConfig, mode === 'desktop');
  if (agentControl.getCdpStatus().enabled) mark('cdpBridge');

  const account = isCommercialWorkspace()
    ? await (await import('../services/account/edition.ts')).openAccountEdition(storage.getSystemDir().rezuDir)
    : undefined;
  const backend = createBackendState(storage, captureBackendStartupFailure, account?.tenancy);
  account?.provideAccount(backend);
  const backendStart = backend.start().then(() => mark('backendManager.start'));

  const ear = listenToBackend(backend);
  const preferences = createPreferences(storage.ProcessConfig, backend, ear);
  const mediaStudio = provideMediaStudio(preferences, account?.studio);
  const handOver = Promise.withResolvers<FormerThing[]>();
  ipcBridge.application.getFailedHandOver.provider(() => handOver.promise);
  const offerTools = () => scheduleBackendMigrations(backend, storage, mediaStudio.offerTools, handOver.resolve);

  /** Once for each mode, with the steps of its own; they run while the backend is still there. */
  function cleanUpOnQuit(steps: QuitSteps = {}): void {
    installQuitCleanup(lifecycle, {
      ...steps,
      'stop the media studio': mediaStudio.stop,
      'release task budgets': async () => account?.releaseManagedRezu(),
      'stop watching over sleep': servePowerToSchedules(ear),
      'stop listening to the backend': ear.stop,
      'close the DevTools bridge': agentControl.stop,
      'stop backend': backend.stop,
      'send error reports': flushReports,
      'finish writing': () => whenStoresWritten(),
    });
  }

  const clear = () => clearOldCode().catch(logFailure('[Orvel Rure] Failed to clear compiled code:'));
  setTimeout(clear, QUIET_AFTER_MS).unref();
  return { mark, storage, account, agentControl, backend, backendStart, ear, preferences, offerTools, cleanUpOnQuit };
}

async function clearOldCode(): Promise<void> {
  const { clearCompiledCode } = await import('../base/platform/compiled-code.ts');
  await clearCompiledCode(join(homedir(), '.cache/orvel-rure/compiled'), installation.appPath);
}
