import type { McpTransport } from '../../common/records/mcp.ts';
import { isRecord, parseJson } from '../../common/values.ts';
import { isMasked, maskSecret } from '../secrets/service.ts';

type Values = Record<string, string>;

/** Any variable or header may be a key, so all of them are treated as one. */
export function secretsOf(transport: McpTransport): Values {
  return transport.type === 'stdio' ? transport.env : (transport.headers ?? {});
}

export function withSecrets(transport: McpTransport, values: Values): McpTransport {
  if (transport.type === 'stdio') return { ...transport, env: values };
  return transport.headers ? { ...transport, headers: values } : transport;
}

/** The configuration text repeats the transport's secrets. In a text that is not JSON they could not be found. */
export function maskConfiguration(text = '{}'): string {
  if (parseJson(text) === undefined) return '{}';
  return replaceSecrets(text, (value) => (isMasked(value) ? value : maskSecret(value)));
}

export function unmaskConfiguration(text: string, values: Values): string {
  return replaceSecrets(text, (mask, name) => values[name] ?? mask);
}

/** A text in which nothing changes keeps the user's own layout. */
function replaceSecrets(text: string, replace: (value: string, name: string) => string): string {
  let hasChanged = false;
  const configuration: unknown = JSON.parse(text, (key, field: unknown) => {
    if ((key !== 'env' && key !== 'headers') || !isRecord(field)) return field;
    for (const [name, value] of Object.entries(field)) {
      if (typeof value === 'object') continue;
      field[name] = replace(String(value), name);
      hasChanged ||= field[name] !== value;
    }
    return field;
  });
  return hasChanged ? JSON.stringify(configuration, null, 2) : text;
}
