/*
 * Answers two plain questions about the running backend: whether it is up, which is open to the
 * public, and which folders and platform it uses.
 */
import { type Route, route } from '../../base/http/route.ts';
import type { BackendOptions } from '../../base/process/options.ts';

export function systemRoutes({ folders, appVersion }: BackendOptions): Route[] {
  return [
    route('GET', '/health', { access: 'public' }, () => ({ status: 'ok', version: appVersion })),
    route('GET', '/api/system/info', {}, () => ({
      cache_dir: folders.cache,
      rezu_dir: folders.workRoot,
      log_dir: folders.log,
      platform: process.platform,
      arch: process.arch,
    })),
  ];
}
