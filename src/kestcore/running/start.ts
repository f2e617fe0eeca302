import { openProcessRegistry } from '../base/acp/service.ts';
import type { DataServices } from '../data/start.ts';
import { sessionRoutes } from './sessions/routes.ts';
import { startSessionService } from './sessions/service.ts';

export type RunningServices = Awaited<ReturnType<typeof startRunning>>['services'];

export async function startRunning(data: DataServices) {
  const registry = await openProcessRegistry(data.folders.data);
  const sessions = startSessionService({ ...data, registry });
  data.onStop(sessions.stop);
  data.conversations.attachSessions(sessions);

  return { services: { ...data, registry, sessions }, routes: sessionRoutes(sessions) };
}
