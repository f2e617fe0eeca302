import type { Lifecycle } from '../../runtime/index.ts';
import { createBackendState } from '../backend/state.ts';
import { startAgentControl } from '../browser-bridge/agent-control.ts';
import { isCommercialWorkspace, mode } from '../launch/flags.ts';
import { installQuitCleanup, type QuitSteps } from '../launch/shutdown.ts';
import { copyLogTo } from '../log/console.ts';
import { startMilestones } from '../log/milestones.ts';
import { scheduleBackendMigrations } from '../migration/schedule.ts';
import { createPreferences } from '../preferences/preferences.ts';
import { captureBackendStartupFailure, flushReports } from '../reporting/sentry.ts';
import { servePowerToSchedules } from '../schedules/power.ts';
import { whenStoresWritten } from '../storage/json-store.ts';
import { initStorage } from '../storage/storage.ts';
import { provideMediaStudio } from '../window-calls/media.ts';

/** What every mode begins with: the stores, the log, and a backend that is on its way. */
export async function startHost(lifecycle: Lifecycle) {
  const mark = startMilestones('[Orvel Rure:ready]');
  mark('start');
  const storage = await initStorage(copyLogTo);
  mark('initializeProcess');
  const agentControl = await startAgentControl(storage.ProcessConfig, mode === 'desktop');
  if (agentControl.getCdpStatus().enabled) mark('cdpBridge');

  const account = isCommercialWorkspace()
    ? await (await import('../account/edition.ts')).openAccountEdition(storage.getSystemDir().rezuDir)
    : undefined;
  const backend = createBackendState(storage, captureBackendStartupFailure, account?.tenancy);
  account?.provideAccount(backend);
  const backendStart = backend.start().then(() => mark('backendManager.start'));

  const preferences = createPreferences(storage.ProcessConfig, backend);
  const mediaStudio = provideMediaStudio(preferences, account?.studio);
  const offerTools = () => scheduleBackendMigrations(backend, storage, mediaStudio.offerTools);

  /** Once for each mode, with the steps of its own; they run while the backend is still there. */
  function cleanUpOnQuit(steps: QuitSteps = {}): void {
    installQuitCleanup(lifecycle, {
      ...steps,
      'stop the media studio': mediaStudio.stop,
      'release task budgets': async () => account?.releaseManagedRezu(),
      'stop watching over sleep': servePowerToSchedules(backend),
      'close the DevTools bridge': agentControl.stop,
      'stop backend': backend.stop,
      'send error reports': flushReports,
      'finish writing': () => whenStoresWritten(),
    });
  }

  return { mark, storage, account, agentControl, backend, backendStart, preferences, offerTools, cleanUpOnQuit };
}
