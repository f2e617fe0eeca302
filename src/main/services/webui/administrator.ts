/*
 * Looks after the administrator account that the backend holds: its name, whether it still has to
 * be set up, and a new password on request. `maybeSeedInitialPassword` joins these steps for the
 * first start. Their order matters, because the name from the configuration file is applied only
 * while the backend still reports that setup is needed.
 */
import { ipcBridge } from '../../../common/api/ipc-bridge.ts';
import { type HttpMethod, readAnswer, readErrorText, sendJson } from '../../../common/backend-client/exchange.ts';
import { isRecord } from '../../../common/values.ts';
import { logFailure } from '../../base/log/failures.ts';
import { loadUserWebUIConfig } from './config.ts';

let bootstrap: Promise<void> | undefined;

/** The database is born with the account. Until that has a password, the configuration file may give it its name. */
export function ensureAdminUserOnce(): Promise<void> {
  // The promise is stored before it settles, so calls made at the same time share one attempt. A
  // failed attempt is stored too and is not repeated while the process lives.
  bootstrap ??= nameAdministrator().catch(logFailure('[WebUI] ensureAdminUser failed:'));
  return bootstrap;
}

export async function fetchAdministrator() {
  assertBackendRuns();
  return ipcBridge.webui.getAdministrator.invoke();
}

export async function fetchNeedsSetup(): Promise<boolean> {
  const response = await call('GET', '/api/auth/status');
  if (!response.ok) throw new Error(`[WebUI] /api/auth/status returned ${response.status}`);
  const answer = await readAnswer(response);
  // Anything but a literal `true` counts as no, including an answer that is not an object.
  return isRecord(answer) && answer.needs_setup === true;
}

/**
 * There are three outcomes: a password, a status with its text when the backend refused, or an
 * empty object when it agreed but sent no password as a string.
 */
export async function resetAdminPassword(): Promise<{ password?: string } | { status: number; text: string }> {
  const response = await call('POST', '/api/webui/reset-password');
  if (!response.ok) return { status: response.status, text: await readErrorText(response) };
  const answer = await readAnswer(response);
  return isRecord(answer) && typeof answer.new_password === 'string' ? { password: answer.new_password } : {};
}

/** The first password, when the administrator has none yet. */
export async function maybeSeedInitialPassword(): Promise<string | undefined> {
  assertBackendRuns();
  await ensureAdminUserOnce();
  // The next step replaces the password, so an account that is already set up has to leave here.
  if (!(await fetchNeedsSetup())) return undefined;
  const outcome = await resetAdminPassword();
  if ('status' in outcome) throw new Error(`[WebUI] /api/webui/reset-password returned ${outcome.status}`);
  if (!outcome.password) throw new Error('[WebUI] /api/webui/reset-password returned no new_password');
  return outcome.password;
}

/** Without a port, calls would go to a standard one, where anybody could be listening. */
export function assertBackendRuns(): void {
  if (globalThis.__backendPort) return;
  throw new Error('[WebUI] Cannot start: kestcore is not running (the published backend port is unset)');
}

async function nameAdministrator(): Promise<void> {
  const { adminUsername } = (await loadUserWebUIConfig()).config;
  // Without a name in the file the backend is not even asked. Once the account is set up, its name
  // is left alone.
  if (typeof adminUsername !== 'string' || !(await fetchNeedsSetup())) return;
  await ipcBridge.webui.changeUsername.invoke({ newUsername: adminUsername });
}

function call(method: HttpMethod, path: string): Promise<Response> {
  // The headers are fetched anew for each call, and are undefined while no function provides them.
  return sendJson(method, path, undefined, globalThis.__orvelCoreHeaders?.());
}
