/*
 * Tests connections to MCP servers and writes each outcome into a view's list. A check marks its
 * server as testing, asks the backend, and turns an answer or an error into one result shape, from
 * which the final status and the notice follow. Notices go through a shared queue, and checks of
 * several servers run side by side up to a limit.
 */
import type { TFunction } from 'i18next';
import { ipcBridge } from '../../../common/api/ipc-bridge.ts';
import { isBackendHttpError } from '../../../common/backend-client/error.ts';
import type { McpConnectionTest, McpServer } from '../../../common/records/mcp.ts';
import type { toast } from '../../base/kit/feedback.ts';
import { getMcpErrorMessage } from './error-message.ts';
import type { SetMcpServers } from './records.ts';
import { queueToast } from './toast-queue.ts';

const MAX_ERROR_LENGTH = 150;

export type Notices = Pick<typeof toast, 'success' | 'warning' | 'error'>;

interface TesterParts {
  setServers: SetMcpServers;
  message: Notices;
  t: TFunction;
  /** Told whenever the server's answer shows whether it wants a sign-in. */
  onAuthKnown?(server: McpServer, needsLogin: boolean): void;
}

/** Checks never throw. While one runs, its server's status in the list is "testing". */
export function createMcpConnectionTest({ setServers, message, t, onAuthKnown }: TesterParts) {
  async function handleTestMcpConnection(server: McpServer, { notify = true } = {}): Promise<void> {
    const { id, name } = server;
    const tell = (show: () => void) => notify && queueToast(show);
    function change(fields: Partial<McpServer>): void {
      const updated_at = Date.now();
      // The change is laid over the list as it is at that moment, not over the `server` passed in,
      // so edits made during a check survive. A server removed meanwhile is not brought back.
      setServers((servers) => servers.map((other) => (other.id === id ? { ...other, ...fields, updated_at } : other)));
    }

    change({ last_test_status: 'testing' });
    const result = await ipcBridge.mcpService.testMcpConnection.invoke({ ...server, runtime_scope_id: id }).then(
      (answer) => {
        onAuthKnown?.(server, needsAuth(answer));
        return answer;
      },
      (error: unknown) => toFailure(error),
    );
    // This comes before `success`, so an answer that wants a sign-in counts as disconnected
    // whatever else it says.
    if (needsAuth(result)) {
      change({ last_test_status: 'disconnected' });
      tell(() => message.warning(`${name}: ${t('settings.mcpAuthRequired')}`));
    } else if (result.success) {
      change({ last_test_status: 'connected', tools: result.tools, last_connected: Date.now() });
      tell(() => message.success(`${name}: ${t('settings.mcpTestConnectionSuccess')}`));
    } else {
      // `tools` and `last_connected` keep the values of the last successful check.
      change({ last_test_status: 'error' });
      // The sentence around it brings its own full stop.
      const error = shorten(getMcpErrorMessage(t, result).replace(/[.。]$/, ''));
      tell(() => message.error(t('settings.mcpTestConnectionFailedWithHint', { name, error }), { duration: 5 }));
    }
  }

  async function handleTestMcpConnections(servers: readonly McpServer[], { concurrency = 4, notify = true } = {}) {
    // All workers draw from this one iterator, so no entry is handed out twice. With ten servers
    // and four workers, four checks start at once and the fifth starts when one of them ends.
    const waiting = servers.values();
    // At least one worker is made, since with a concurrency of 0 nothing would be checked.
    const workers = Array.from({ length: Math.max(1, concurrency) }, async () => {
      for (const server of waiting) await handleTestMcpConnection(server, { notify });
    });
    await Promise.all(workers);
  }

  return { handleTestMcpConnection, handleTestMcpConnections };
}

function needsAuth(result: McpConnectionTest): boolean {
  // The first spelling that is present decides, even when it is false.
  return result.needsAuth ?? result.needs_auth ?? false;
}

function toFailure(error: unknown): McpConnectionTest {
  if (!isBackendHttpError(error)) return { success: false, error: error instanceof Error ? error.message : undefined };
  // `Object` turns missing details into an empty object.
  return { success: false, error: error.backendMessage, code: error.code, details: Object(error.details) };
}

function shorten(text: string): string {
  return text.length > MAX_ERROR_LENGTH ? `${text.slice(0, MAX_ERROR_LENGTH)}...` : text;
}
