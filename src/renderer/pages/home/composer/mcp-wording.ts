import type { TFunction } from 'i18next';
import type { McpServer } from '../../../../common/records/mcp.ts';

export function describeTools({ tools }: McpServer, t: TFunction): string | undefined {
  return tools?.length ? `${tools.length} ${t('mcp.tools')}` : undefined;
}
