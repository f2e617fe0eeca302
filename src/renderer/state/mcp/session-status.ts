import type { TFunction } from 'i18next';
import type { McpServerStatus } from '../../../common/records/mcp.ts';

/** What a chat says beside a server that it has. Nothing where all is well. */
export function describeSessionStatus(
  { status, reason, needs_auth }: McpServerStatus,
  t: TFunction,
): string | undefined {
  if (needs_auth) return t('settings.mcpAuthRequired');
  if (status !== 'loaded') return t(`conversation.mcp.status.${status}`);
  return reason && t('conversation.mcp.status.partial');
}
