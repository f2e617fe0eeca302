import type { IncomingMessage } from 'node:http';
import { join } from 'node:path';
import type { Duplex } from 'node:stream';
import { WebSocketServer } from 'ws';
import { BROWSER_SESSION_PARTITION } from '../../../common/embedded-view.ts';
import { listProxies } from '../../../common/proxy.ts';
import { type EmbeddedView, getStandardFolder } from '../../../runtime/index.ts';
import { createViews } from '../../../runtime/views/views.ts';
import { logFailure } from '../../base/log/failures.ts';
import { serveView } from './serve-view.ts';

export type ViewService = ReturnType<typeof createViewService>;

/** The pages that the window shows in its preview panel. */
export function createViewService(browserPaths: readonly string[], dataFolder: string) {
  const views = createViews({
    browserPaths,
    profileFolder: join(dataFolder, 'in-app-browser'),
    downloadFolder: getStandardFolder('downloads'),
    proxies: listProxies(process.env),
  });
  const sockets = new WebSocketServer({ noServer: true });
  const live = new Map<number, { type: string; view: EmbeddedView }>();

  async function open(query: URLSearchParams): Promise<EmbeddedView> {
    const view = await views.open(query.get('partition') === BROWSER_SESSION_PARTITION ? 'kept' : 'private');
    live.set(view.id, { type: query.get('type') ?? '', view });
    view.on('closed', () => live.delete(view.id));
    return view;
  }

  return {
    /** For a request that the gateway has found to be the window's. */
    accept(request: IncomingMessage, stream: Duplex, head: Buffer): void {
      sockets.handleUpgrade(request, stream, head, (socket) => {
        const opening = open(new URLSearchParams(request.url?.split('?')[1]));
        serveView(socket, opening).catch(logFailure('[browser] An embedded view failed:'));
      });
    },
    find: (id: number) => live.get(id),
    async holdsWork(): Promise<boolean> {
      return (await Promise.all([...live.values()].map(({ view }) => view.holdsWork()))).includes(true);
    },
    clearData: views.clearData,
    stop: views.stop,
  };
}
