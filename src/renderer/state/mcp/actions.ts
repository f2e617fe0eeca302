/*
 * Adds, imports, edits and deletes MCP servers in the backend and mirrors each success in a view's
 * list. A draft becomes a payload, the backend answers with its saved record, and `settle`
 * reconciles that record with the draft before the list sees it. The list is changed last, so a
 * failed call leaves it as it was.
 */
import { ipcBridge } from '../../../common/api/ipc-bridge.ts';
import { isBackendHttpError } from '../../../common/backend-client/error.ts';
import type { McpServer } from '../../../common/records/mcp.ts';
import { fieldsOf } from '../../../common/values.ts';
import { toastFailure } from '../../base/forms/feedback.ts';
import { toast } from '../../base/kit/feedback.ts';
import { i18n } from '../../base/language/i18n.ts';
import { getErrorMessage } from '../../base/values/error-message.ts';
import { type McpServerDraft, type SetMcpServers, toMcpServerPayload } from './records.ts';
import { upsertBeforeBuiltins, withImportedServers } from './working-list.ts';

const { mcpService } = ipcBridge;

/** Each changes the backend and then the list. They report their own failure, and answer nothing then. */
export function useMcpServerActions(setServers: SetMcpServers) {
  async function handleAddMcpServer(draft: McpServerDraft): Promise<McpServer | undefined> {
    try {
      const server = await settle(await mcpService.createServer.invoke(toMcpServerPayload(draft)), draft);
      setServers((servers) => upsertBeforeBuiltins(servers, server));
      return server;
    } catch (error) {
      reportFailure(error);
      return undefined;
    }
  }

  async function handleBatchImportMcpServers(drafts: readonly McpServerDraft[]): Promise<McpServer[]> {
    try {
      // The answer is matched to the drafts by name and not by position. Where two drafts have the
      // same trimmed name, the first one is used.
      const saved = await mcpService.importServers.invoke({ servers: drafts.map(toMcpServerPayload) });
      // The backend trims names.
      const draftOf = (server: McpServer) => drafts.find(({ name }) => name.trim() === server.name);
      const imported = await Promise.all(saved.map((server) => settle(server, draftOf(server))));
      setServers((servers) => withImportedServers(servers, imported));
      return imported;
    } catch (error) {
      reportFailure(error);
      return [];
    }
  }

  async function handleEditMcpServer(current: McpServer, draft: McpServerDraft): Promise<McpServer | undefined> {
    try {
      // Taking `enabled` from the saved record makes `settle` find the switch already aligned, so
      // an edit does not toggle it. `current` supplies test results that the draft does not carry.
      const saved = await mcpService.updateServer.invoke({ id: current.id, data: toMcpServerPayload(draft) });
      // The text of a server says nothing of its switch, which another window may have turned meanwhile.
      const server = await settle(saved, { ...current, ...draft, enabled: saved.enabled });
      setServers((servers) => servers.map((other) => (other.id === current.id ? server : other)));
      toast.success(i18n.t('settings.mcpImportSuccess'));
      return server;
    } catch (error) {
      reportFailure(error);
      return undefined;
    }
  }

  async function handleDeleteMcpServer(id: string): Promise<void> {
    try {
      await mcpService.deleteServer.invoke({ id });
    } catch (error) {
      // A 404 means that the server no longer exists, which is what was wanted, so its row is
      // removed as after a successful delete.
      const isGone = isBackendHttpError(error) && error.status === 404;
      if (!isGone) return toastFailure('common.deleteFailed')(error);
    }
    setServers((servers) => servers.filter((server) => server.id !== id));
    toast.success(i18n.t('settings.mcpDeleted'));
  }

  return { handleAddMcpServer, handleBatchImportMcpServers, handleEditMcpServer, handleDeleteMcpServer };
}

/** Brings the switch in line with the draft, and lays over the saved record what a payload does not carry. */
async function settle(saved: McpServer, draft: McpServerDraft | undefined): Promise<McpServer> {
  // The call flips the switch and does not set it, so it may run only when the two differ. A draft
  // with `enabled: true` and a record saved as false need one call; if both are true, a call would
  // turn the server off. A missing draft counts as off.
  const isAligned = saved.enabled === (draft?.enabled ?? false);
  const server = isAligned ? saved : await mcpService.toggleServer.invoke({ id: saved.id });
  return {
    ...server,
    last_test_status: draft?.last_test_status ?? server.last_test_status,
    tools: draft?.tools ?? server.tools,
    last_connected: draft?.last_connected ?? server.last_connected,
  };
}

function reportFailure(error: unknown): void {
  // This code carries the server's name and the placeholder still to be filled in, so the notice
  // can point to the exact spot.
  if (isBackendHttpError(error) && error.code === 'MCP_VALUE_MISSING') {
    const { name, placeholder } = fieldsOf(error.details);
    toast.error(`${name}: ${i18n.t('settings.mcpJsonPlaceholderError', { placeholder })}`);
    return;
  }
  // A blank message would show an empty notice, so the general text replaces it.
  toast.error(getErrorMessage(error).trim() || i18n.t('settings.mcpImportFailed'));
}
