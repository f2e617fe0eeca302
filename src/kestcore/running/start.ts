/*
 * Builds the session layer on top of the data services: what it creates from the data folder goes
 * into the session service, whose stop and release hooks are tied to the data layer, and the
 * result is handed back as services and routes.
 */
import { openProcessRegistry } from '../base/acp/service.ts';
import type { DataServices } from '../data/start.ts';
import { createStandIns } from './sessions/agent/claude-stand-ins.ts';
import { sessionRoutes } from './sessions/routes.ts';
import { startSessionService } from './sessions/service.ts';
import { createPictures } from './sessions/transcript/pictures.ts';

export type RunningServices = Awaited<ReturnType<typeof startRunning>>['services'];

export async function startRunning(data: DataServices) {
  const registry = await openProcessRegistry(data.folders.data);
  const pictures = createPictures(data.folders.data);
  const standIns = createStandIns(data.folders.data);
  for (const { forget } of [pictures, standIns]) data.projects.onReleased(forget);
  const sessions = startSessionService({ ...data, pictures, standIns, registry });
  data.onStop(sessions.stop);
  // The sessions are built from the data services, conversations included, so the conversations
  // can be given the sessions only afterwards.
  data.conversations.attachSessions(sessions);

  return { services: { ...data, registry, sessions }, routes: sessionRoutes(sessions) };
}
