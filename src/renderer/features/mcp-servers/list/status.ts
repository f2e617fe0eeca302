import type { TFunction } from 'i18next';
import type { McpServer } from '../../../../common/records/mcp.ts';
import { formatDateTime } from '../../../base/language/format.ts';
import type { McpOAuthStatus } from '../../../state/mcp/oauth.ts';

export type StatusKind = 'busy' | 'failed' | 'login' | 'passed' | 'untested';

export function getMcpStatus(
  server: McpServer,
  oauth: McpOAuthStatus | undefined,
  t: TFunction,
): { kind: StatusKind; label: string } {
  const status = server.last_test_status;
  if (status === 'testing' || oauth?.isChecking) return { kind: 'busy', label: t('settings.mcpTesting') };
  if (status === 'error') {
    const command = findNeededCommand(server);
    const label = command ? t('settings.mcpLocalCommandUnavailable', { command }) : t('settings.mcpCheckFailedSimple');
    return { kind: 'failed', label };
  }
  if (oauth?.needsLogin) return { kind: 'login', label: t('settings.mcpNeedsLogin') };
  if (status === 'connected') return { kind: 'passed', label: t('settings.mcpCheckPassedSimple') };
  if (oauth?.isAuthenticated) return { kind: 'passed', label: t('settings.mcpAuthenticated') };
  return { kind: 'untested', label: t('settings.mcpDisconnected') };
}

/** Nothing unless a check has passed or failed. */
export function buildMcpCheckSummary(server: McpServer, language: string, t: TFunction) {
  const checkedAt = (time: number | undefined) =>
    time ? [`${t('settings.mcpCheckedAtLabel')} ${formatDateTime(time, language)}`] : [];
  if (server.last_test_status === 'connected') {
    const lines = checkedAt(server.last_connected || server.updated_at);
    return { heading: t('settings.mcpCheckPassedSummary'), lines, note: t('settings.mcpCheckPurposeHint') };
  }
  if (server.last_test_status !== 'error') return undefined;
  const command = findNeededCommand(server);
  const hint = command ? t('settings.mcpInlineCommandHint', { command }) : t('settings.mcpInlineConfigHint');
  return { heading: t('settings.mcpCheckFailedSummary'), lines: [hint, ...checkedAt(server.updated_at)] };
}

/** The user cannot edit this server, so all that can be wrong is a missing program. */
function findNeededCommand({ builtin, name, transport }: McpServer): string | undefined {
  return builtin && name === 'chrome-devtools' && transport.type === 'stdio' ? transport.command : undefined;
}
