import type { IncomingMessage } from 'node:http';
import type { Duplex } from 'node:stream';
import { ipcBridge } from '../../../common/api/ipc-bridge.ts';
import { VIEW_SOCKET_PATH } from '../../../common/embedded-view.ts';
import { answerSuccess } from '../../base/bridge/ok-answer.ts';
import { logFailure } from '../../base/log/failures.ts';
import { getPlatformFolder } from '../../base/platform/folders.ts';
import type { AccountWorkspaces } from '../../services/account/workspace.ts';
import type { AgentControl } from '../../services/agent-control/agent-control.ts';
import type { ViewService } from './service.ts';

/** The host's side of the in-app browser. Nothing of it is loaded before the window asks. */
export function createInAppBrowser(
  browserPaths: readonly string[],
  workspaces: AccountWorkspaces | undefined,
  onPageOpened: () => void,
) {
  let loading: Promise<ViewService> | undefined;

  async function getService(): Promise<ViewService> {
    // What an account has signed in to on other sites is not for the next one.
    const folder = workspaces?.currentAccountWorkspace().root ?? getPlatformFolder('userData');
    loading ??= import('./service.ts').then(({ createViewService }) => createViewService(browserPaths, folder));
    return loading;
  }

  async function stop(): Promise<void> {
    const stopping = loading;
    loading = undefined;
    await (await stopping)?.stop();
  }
  workspaces?.onAccountWorkspaceClosed(() => void stop().catch(logFailure('[browser] Failed to stop:')));

  function accept(request: IncomingMessage, socket: Duplex, head: Buffer): void {
    onPageOpened();
    getService().then(
      (service) => service.accept(request, socket, head),
      (error: unknown) => {
        console.error('[browser] The in-app browser could not be loaded:', error);
        socket.destroy();
      },
    );
  }

  function provide(control: AgentControl, getWindowId: () => number | undefined): void {
    const { application } = ipcBridge;
    application.getCdpStatus.provider(() => answerSuccess(control.getCdpStatus));
    application.updateCdpConfig.provider((config) => answerSuccess(() => control.updateCdpConfig(config)));
    application.clearBrowserData.provider(() =>
      answerSuccess<undefined>(async () => {
        await (await getService()).clearData();
      }),
    );
    application.reportBrowserWebContentsId.provider(({ webContentsId: id, workspace }) =>
      answerSuccess<undefined>(async () => {
        if (id === undefined) return control.detach();
        const contents = id === getWindowId() ? { type: 'window' } : (await getService()).find(id);
        const outcome = await control.attach(id, contents, workspace);
        if (!outcome.ok) throw new Error(outcome.reason);
      }),
    );
  }

  return {
    sockets: new Map([[VIEW_SOCKET_PATH, accept]]),
    provide,
    /** Whether a page would ask before it is left. */
    holdsWork: async () => (await (await loading)?.holdsWork()) ?? false,
    stop,
  };
}
