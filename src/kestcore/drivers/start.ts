/*
 * Starts the drivers in turn, gathers their routes into one list and registers how each is
 * stopped.
 */
import type { Route } from '../base/http/route.ts';
import type { RunningServices } from '../running/start.ts';
import { startButler } from './butler/service.ts';
import { startChannels } from './channels/start.ts';
import { startConversationTools } from './conversation-tools/service.ts';
import { startLegacyImport } from './legacy/start.ts';
import { startManagedTasks } from './managed-tasks/start.ts';
import { startRecall } from './memory/service.ts';
import { startSchedules } from './schedules/start.ts';
import { startTeams } from './teams/start.ts';

interface Driver {
  routes?: readonly Route[];
  stop(): void | Promise<void>;
}

/** One line for each driver. It gets all services below, and names in its own parameter the few that it uses. */
export async function startDrivers(services: RunningServices) {
  const routes: Route[] = [];

  // Returns the driver with its full type, so that later ones can use what it offers beyond
  // `Driver`. `stop` is handed over unbound and must not rely on `this`.
  function add<Started extends Driver>(driver: Started): Started {
    routes.push(...(driver.routes ?? []));
    services.onStop(driver.stop);
    return driver;
  }

  add(await startManagedTasks(services));
  add(startButler(services));
  const schedules = add(startSchedules(services));
  // Needs `schedules` to be started already.
  add(startTeams(services, { dropTasks: schedules.removeTasksOf }));
  add(startRecall(services));
  add(startConversationTools(services));
  const channels = add(startChannels(services));
  // Comes after the schedules and channels because its callback plans the alarm and connects the
  // channels through them.
  add(startLegacyImport(services, () => Promise.all([schedules.planAlarm(), channels.connectEnabled()])));

  return { routes };
}
