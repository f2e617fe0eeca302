/*
 * Offers the checkpoint routes in every case, but loads and starts the supervision of tasks only
 * when the options name an account. Callers get routes and a stop either way.
 */
import type { Database } from '../../base/database/database.ts';
import { checkpointRoutes, createCheckpoints } from './checkpoints.ts';
import type { TaskParts } from './service.ts';

export async function startManagedTasks(parts: TaskParts & { database: Database }) {
  const checkpoints = createCheckpoints(parts.database);
  const routes = checkpointRoutes(checkpoints, parts.sessions);
  if (!parts.options.account) return { routes, stop() {} };
  const tasks = (await import('./service.ts')).superviseTasks(parts, checkpoints);
  return { routes: [...routes, ...tasks.routes], stop: tasks.stop };
}
