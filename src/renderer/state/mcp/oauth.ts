/*
 * Tracks for each MCP server whether the user is signed in, and runs the sign-in and sign-out
 * calls. Every operation writes its progress into one store, which the hook subscribes to.
 * Sign-ins and sign-outs are numbered per server, so only the latest one may report its end.
 */
import { useState } from 'react';
import { ipcBridge } from '../../../common/api/ipc-bridge.ts';
import type { McpServer } from '../../../common/records/mcp.ts';
import { createStore, useStore } from '../../base/react/store.ts';
import { getErrorMessage } from '../../base/values/error-message.ts';
import { getServerUrl } from './records.ts';

export interface McpOAuthStatus {
  isAuthenticated: boolean;
  needsLogin: boolean;
  isChecking: boolean;
  isLoggingIn: boolean;
  error?: string;
}

interface Outcome {
  success: boolean;
  error?: string;
  /** Somebody pressed again, as after closing the browser's page. Only that attempt has something to tell. */
  isSuperseded?: boolean;
}

const UNKNOWN: McpOAuthStatus = { isAuthenticated: false, needsLogin: false, isChecking: false, isLoggingIn: false };
const { mcpService } = ipcBridge;

/** The sign-in state of a view's servers, by id. None of the operations throws. */
export function useMcpOAuth() {
  // The initialiser runs once per mounted component, so the store and the attempt numbers survive
  // its renders and are not shared with other views.
  const [{ store, ...operations }] = useState(createMcpOAuth);
  return { oauthStatus: useStore(store), ...operations };
}

function createMcpOAuth() {
  const store = createStore<Record<string, McpOAuthStatus>>({});
  const attempts = new Map<string, number>();
  // The first change for a server starts from `UNKNOWN`; later ones keep the fields that they do
  // not name.
  const change = (id: string, fields: Partial<McpOAuthStatus>) =>
    store.update((all) => ({ ...all, [id]: { ...UNKNOWN, ...all[id], ...fields } }));

  async function checkOAuthStatus(server: McpServer): Promise<void> {
    const server_url = getServerUrl(server);
    if (server_url === undefined) return;
    change(server.id, { isChecking: true, error: undefined });
    try {
      const isAuthenticated = (await mcpService.checkOAuthStatus.invoke({ server_url })).authenticated === true;
      const isSignedOut = !isAuthenticated && server.last_test_status === 'disconnected';
      // Being signed out proves a need to sign in only if the last test ended as disconnected.
      // Otherwise `needsLogin` keeps its value, as a server may want no sign-in at all.
      const known = isAuthenticated || isSignedOut ? { needsLogin: isSignedOut } : {};
      change(server.id, { isAuthenticated, isChecking: false, ...known });
    } catch (error) {
      console.error('Failed to check OAuth status:', error);
      change(server.id, { isAuthenticated: false, needsLogin: false, isChecking: false, error: describe(error) });
    }
  }

  async function attempt(
    server: McpServer,
    isAuthenticated: boolean,
    call: (server_url: string) => Promise<Outcome>,
  ): Promise<Outcome> {
    const url = getServerUrl(server);
    if (url === undefined) return { success: false, error: 'OAuth is only supported for URL-based MCP transports' };
    // Signing in and out share this count. If a second press comes while attempt 1 is waiting, the
    // count becomes 2, and attempt 1 then finds that its number is old and leaves the store alone.
    const number = (attempts.get(server.id) ?? 0) + 1;
    attempts.set(server.id, number);
    // Only a sign-in shows as running; a sign-out clears the mark of a sign-in that it overtakes.
    change(server.id, { isLoggingIn: isAuthenticated });
    const outcome = await call(url).catch((error: unknown) => ({ success: false, error: describe(error) }));
    if (attempts.get(server.id) !== number) return { success: false, isSuperseded: true };
    // After a failure this is false, which spreads to nothing, so the earlier sign-in state stays.
    const reached = outcome.success && { isAuthenticated, needsLogin: false, isChecking: false };
    change(server.id, { isLoggingIn: false, ...reached });
    return outcome;
  }

  return {
    store,
    // Each check catches its own failure, so one unreachable server does not reject the whole
    // group.
    checkMultipleServers: (servers: readonly McpServer[]) => Promise.all(servers.map(checkOAuthStatus)),
    setLoginRequired: ({ id }: McpServer, needsLogin: boolean) => change(id, { needsLogin, isChecking: false }),
    login: (server: McpServer) =>
      attempt(server, true, (server_url) => mcpService.loginMcpOAuth.invoke({ server_url })),
    logout: (server: McpServer) =>
      attempt(server, false, (server_url) =>
        mcpService.logoutMcpOAuth.invoke({ server_url }).then(() => ({ success: true })),
      ),
  };
}

function describe(error: unknown): string {
  return getErrorMessage(error) || 'Unknown error';
}
