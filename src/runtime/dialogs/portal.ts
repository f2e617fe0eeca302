import { fileURLToPath } from 'node:url';
import { type Bus, connectBus, type Service } from '../system/bus.ts';
import type { DialogResult } from '../types.ts';
import { type DialogRequest, toPatterns } from './request.ts';

const FILE_CHOOSER: Service = {
  destination: 'org.freedesktop.portal.Desktop',
  path: '/org/freedesktop/portal/desktop',
  interface: 'org.freedesktop.portal.FileChooser',
};
const REQUEST = { ...FILE_CHOOSER, interface: 'org.freedesktop.portal.Request' };
const CHOSEN = 0;
const GLOB_PATTERN = 0;

/** The desktop's own dialog, through the portal that GNOME, KDE and others offer. */
export async function showPortalDialog(request: DialogRequest): Promise<DialogResult> {
  await using bus = await connectBus('session');
  if (!bus) return { kind: 'unavailable' };

  // The connection serves this one dialog, so any response on it is ours.
  const response = Promise.withResolvers<unknown[]>();
  await bus.onSignal(REQUEST, 'Response', response.resolve);
  await bus.onOwnerChanged(FILE_CHOOSER.destination, (hasOwner) => hasOwner || response.resolve([]));
  const method = request.kind === 'save' ? 'SaveFile' : 'OpenFile';
  if (!(await bus.call(FILE_CHOOSER, method, 'ssa{sv}', ['', request.title, toOptions(bus, request)]))) {
    return { kind: 'unavailable' };
  }

  const [code, results] = await response.promise;
  if (code === undefined) return { kind: 'unavailable' };
  const uris = results instanceof Object && 'uris' in results ? results.uris : undefined;
  if (code !== CHOSEN || !Array.isArray(uris)) return { kind: 'cancelled' };
  return { kind: 'chosen', paths: uris.map((uri) => fileURLToPath(uri)) };
}

function toOptions({ variant }: Bus, { kind, allowsMultiple, folder, fileName, filters }: DialogRequest) {
  const globs = filters.map((filter) => [filter.name, toPatterns(filter).map((pattern) => [GLOB_PATTERN, pattern])]);
  return {
    multiple: variant('b', allowsMultiple),
    directory: variant('b', kind === 'folder'),
    ...(folder && { current_folder: variant('ay', Buffer.from(`${folder}\0`)) }),
    ...(fileName && { current_name: variant('s', fileName) }),
    ...(globs.length > 0 && { filters: variant('a(sa(us))', globs) }),
  };
}
