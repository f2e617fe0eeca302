/*
 * Seeds a fresh temporary folder, starts the application on it, and ties the folder's removal to
 * the application's stop. The seeding has to be finished before the start, because it needs a data
 * folder that no backend is using.
 */
import { join } from 'node:path';
import { type ApplicationOptions, startApplication, type TestApplication } from './application.ts';
import { type SeedConversation, seedConversations } from './seed.ts';
import { createTemporaryFolder } from './temporary-folder.ts';

/** The real application on a temporary folder that already holds these conversations. */
export async function startSeededApplication(
  conversations: Iterable<SeedConversation>,
  options?: ApplicationOptions,
): Promise<TestApplication> {
  const folder = createTemporaryFolder();
  seedConversations(join(folder.path, 'kestui'), conversations);
  const app = await startApplication({ ...options, userDataDir: folder.path });
  // Taken out first because `Object.assign` overwrites `stop` on this same object.
  const stopApplication = app.stop;
  const stop = (signal?: NodeJS.Signals) => stopApplication(signal).finally(folder.remove);
  return Object.assign(app, { stop, [Symbol.asyncDispose]: () => stop() });
}
