import type { McpServer } from '../../../../common/records/mcp.ts';
import { parseUrl } from '../../../../common/values.ts';
import { getServerUrl, type McpServerDraft } from '../../../state/mcp/records.ts';

/** A public remote MCP server that can be added in one step. The texts without "En" are Chinese. */
export interface Connector {
  id: string;
  name: string;
  description: string;
  descriptionEn: string;
  region: string;
  endpoint: string;
  /** `type` is "api-key", "oauth" or "none". A key goes into a header, unless `in` is "query". */
  auth: { type: string; in?: string; name?: string; prefix?: string };
  requirements: string;
  requirementsEn: string;
  homepage: string;
}

export function getConnectorTexts(connector: Connector, language: string) {
  return language.startsWith('zh')
    ? { description: connector.description, requirements: connector.requirements }
    : { description: connector.descriptionEn, requirements: connector.requirementsEn };
}

export function filterConnectors(connectors: readonly Connector[], region: string, search: string): Connector[] {
  return connectors.filter(
    (one) =>
      (region === 'all' || one.region === region) &&
      `${one.name} ${one.description} ${one.descriptionEn}`.toLowerCase().includes(search.toLowerCase()),
  );
}

/** The query does not count, since it may hold the key. */
export function matchesConnector(server: Pick<McpServer, 'transport'>, connector: Connector): boolean {
  const [one, other] = [getServerUrl(server) ?? '', connector.endpoint].map((address) => {
    const url = parseUrl(address);
    return url && url.origin + url.pathname.replace(/\/$/, '');
  });
  return one !== undefined && one === other;
}

export function buildConnectorMcpServer(
  { name, description, endpoint, auth }: Connector,
  credential: string,
): McpServerDraft {
  const url = new URL(endpoint);
  const headers: Record<string, string> = {};
  if (auth.type === 'api-key') {
    const key = credential.trim();
    if (key === '' || /[\r\n]/.test(credential) || !auth.name) throw new Error('Invalid credential');
    if (auth.in === 'query') url.searchParams.set(auth.name, key);
    else headers[auth.name] = (auth.prefix ?? '') + key;
  }
  const transport = { type: 'http' as const, url: url.href, headers };
  return {
    name,
    description,
    enabled: true,
    transport,
    original_json: JSON.stringify({ mcpServers: { [name]: transport } }),
  };
}
