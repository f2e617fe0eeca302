import { isWebPage } from './browser-tabs.ts';
import { previewStore } from './store.ts';
import type { PreviewTab } from './tab.ts';
import { leftScopes, MAX_PAGES_LEFT_RUNNING } from './tabs/left-scopes.ts';

/** The web pages of the current scope, and of those that were left last. */
export function listRunningPages(): PreviewTab[] {
  const left = [...leftScopes.values()].reverse().flatMap(({ tabs }) => tabs.filter(isWebPage));
  return [...previewStore.get().tabs.filter(isWebPage), ...left.slice(0, MAX_PAGES_LEFT_RUNNING)];
}
