import type { FormerThing } from '../../common/api/application.ts';
import { ipcBridge } from '../../common/api/ipc-bridge.ts';
import type { Lifecycle } from '../../runtime/index.ts';
import { listenToBackend } from '../backend/events/events.ts';
import { servePowerToSchedules } from '../backend/power/power.ts';
import { createPreferences } from '../backend/preferences/preferences.ts';
import { createBackendState } from '../backend/process/state.ts';
import { isCommercialWorkspace, mode } from '../base/launch/flags.ts';
import { copyLogTo } from '../base/log/console.ts';
import { startMilestones } from '../base/log/milestones.ts';
import { whenStoresWritten } from '../base/storage/json-store.ts';
import { initStorage } from '../base/storage/storage.ts';
import { startAgentControl } from '../services/agent-control/agent-control.ts';
import { runLegacyDatabaseMigrations } from '../services/former/start.ts';
import { provideMediaStudio } from '../services/media-studio/media.ts';
import { scheduleBackendMigrations } from '../services/migration/schedule.ts';
import { captureBackendStartupFailure, flushReports } from '../services/reporting/sentry.ts';
import { installQuitCleanup, type QuitSteps } from './shutdown.ts';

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

  return { mark, storage, account, agentControl, backend, backendStart, ear, preferences, offerTools, cleanUpOnQuit };
}
