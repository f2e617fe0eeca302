/*
 * Assembles the account edition from its client, workspaces, media studio and sign-ins, and
 * returns the pieces that the host plugs in. `openAccountEdition` runs before there is a backend;
 * `provideAccount` receives it later and only then registers the answers to the account calls.
 * News goes the other way as events, through `onBalanceChanged` and `onSessionChanged`. Without a
 * usable service address the edition still opens, but with no client.
 */
import { ipcBridge } from '../../../common/api/ipc-bridge.ts';
import { runWithTimeout } from '../../base/launch/time-limit.ts';
import { getDataPath } from '../../base/platform/folders.ts';
import type { StartRemoteAccess } from '../webui/control.ts';
import { createAccountClient, readAccountOrigin } from './client.ts';
import { installCoreAccountTransport } from './core-session.ts';
import { createManagedMediaToolCaller } from './media-caller.ts';
import { invokeForBrowser } from './remote-calls.ts';
import { createAccountService } from './service.ts';
import { type Backend, openSignIns } from './sign-ins.ts';
import { createManagedStudio } from './studio.ts';
import { createAccountWorkspaces } from './workspace.ts';

const RELEASE_LIMIT_MS = 5_000;

/** Joins the parts of the account edition. It comes before the backend, which starts on the account's folder. */
export async function openAccountEdition(workRoot: string) {
  const calls = ipcBridge.rezuAccount;
  const origin = readAccountOrigin(process.env.ORVEL_ACCOUNT_URL);
  if (!origin)
    console.warn('[Orvel] Nobody can sign in: ORVEL_ACCOUNT_URL must be an HTTPS address, or one of loopback.');
  const client = origin === undefined ? undefined : createAccountClient(origin);
  const workspaces = createAccountWorkspaces();
  const onBalanceChanged = () => calls.balanceChanged.emit();
  const studio = createManagedStudio(workspaces, onBalanceChanged);
  const onSessionChanged = () => calls.sessionChanged.emit();
  // Set by `provideAccount`, because the service needs a backend that is not there yet when the
  // sign-ins open. An expiry before that finds undefined and does nothing.
  let logout: (() => Promise<unknown>) | undefined;

  const signIns = await openSignIns({
    dataPath: getDataPath(),
    client,
    workspaces,
    callMediaTool: createManagedMediaToolCaller(studio.getStudio),
    onBalanceChanged,
    // The session event follows the sign-out, so listeners that ask again see the state after it.
    onExpired: () => void logout?.().then(onSessionChanged),
  });
  const { coreAccountSession } = signIns;

  function provideAccount(backend: Backend): void {
    const openExternal = ipcBridge.shell.openExternal.invoke;
    const service = createAccountService({
      client,
      signIns,
      backend,
      openExternal,
      onBalanceChanged,
      onSessionChanged,
    });
    logout = service.logout;
    calls.current.provider(async () => ({ ...(await service.current()), commercial: true }));
    calls.login.provider(async (credentials) => ({ ...(await service.login(credentials)), commercial: true }));
    calls.register.provider(service.register);
    calls.logout.provider(service.logout);
    calls.open.provider(({ page }) => service.open(page));
    calls.settings.provider(service.settings);
    calls.commerce.provider(service.commerce);
  }

  const startRemoteAccess: StartRemoteAccess = async (options) => {
    await coreAccountSession.keepFresh();
    // Imported on demand, so opening the edition does not itself load the server's code.
    return (await import('../remote-access/server.ts')).startRemoteAccess({
      ...options,
      // Functions, not values: the session is renewed and can change hands while the server runs,
      // and a copy taken now would go stale.
      identity: () => coreAccountSession.remoteIdentity(),
      headers: () => coreAccountSession.headers(),
      keepFresh: () => coreAccountSession.keepFresh(),
      // The workspace is looked up at each call, so it belongs to the account that is current
      // then, not to the one at the start.
      invoke: (name, data) => invokeForBrowser(workspaces.currentAccountWorkspace().root, workRoot, name, data),
    });
  };

  return {
    tenancy: signIns.tenancy,
    transport: installCoreAccountTransport(coreAccountSession),
    workspaces,
    studio,
    provideAccount,
    startRemoteAccess,
    releaseManagedRezu: () =>
      runWithTimeout(signIns.closeGateway(), RELEASE_LIMIT_MS, () =>
        console.warn('[App] Task budget release timed out'),
      ),
  };
}
