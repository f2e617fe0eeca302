import type { McpTransport } from '../../../common/records/mcp.ts';
import { errorMessage, isRecord, parseJson } from '../../../common/values.ts';
import { isMasked, maskSecret, withoutSecrets } from '../../base/secrets/service.ts';
import { type ReplaceSecret, replaceInAddress, replaceInArguments, replaceInCommandLine } from './inline-secrets.ts';

type Values = Record<string, string>;

export function secretsOf(transport: McpTransport): Values {
  const found = new Map<string, string>();
  replaceInTransport(transport, (value, name) => {
    found.set(name, value);
    return value;
  });
  return Object.fromEntries(found);
}

export function withSecrets(transport: McpTransport, values: Values): McpTransport {
  return replaceInTransport(transport, (value, name) => values[name] ?? value);
}

/** Servers and libraries quote the address or the token that they refuse. */
export function describeMcpFailure(error: unknown, transport: McpTransport): string {
  const values = Object.values(secretsOf(transport)).map((value) => value.replace(/^(Bearer|Basic) /i, ''));
  return withoutSecrets(errorMessage(error), values);
}

/** The configuration text repeats the transport's secrets. In a text that is not JSON they could not be found. */
export function maskConfiguration(text = '{}'): string {
  if (parseJson(text) === undefined) return '{}';
  return replaceInConfiguration(text, (value) => (isMasked(value) ? value : maskSecret(value)));
}

export function unmaskConfiguration(text: string, values: Values): string {
  return replaceInConfiguration(text, (mask, name) => values[name] ?? mask);
}

function replaceInTransport(transport: McpTransport, replace: ReplaceSecret): McpTransport {
  if (transport.type === 'stdio') {
    const { args, env } = transport;
    return { ...transport, args: replaceInArguments(args, replace), env: replaceInValues(env, replace) };
  }
  const { url, headers } = transport;
  const replaced = { ...transport, url: replaceInAddress(url, replace) };
  return headers ? { ...replaced, headers: replaceInValues(headers, replace) } : replaced;
}

/** Any variable or header may be a key, so all of them are treated as one. */
function replaceInValues(values: Record<string, unknown>, replace: ReplaceSecret): Values {
  return Object.fromEntries(Object.entries(values).map(([name, value]) => [name, replace(String(value), name)]));
}

/** A text in which nothing changes keeps the user's own layout. */
function replaceInConfiguration(text: string, replace: ReplaceSecret): string {
  const configuration: unknown = JSON.parse(text, (key, field: unknown) => {
    if (key === 'args' && Array.isArray(field)) return replaceInArguments(field.map(String), replace);
    if (key === 'command' && typeof field === 'string') return replaceInCommandLine(field, replace);
    if (/url$/i.test(key) && typeof field === 'string') return replaceInAddress(field, replace);
    const isValues = (key === 'env' || key === 'headers') && isRecord(field) && !Object.values(field).some(isRecord);
    return isValues ? replaceInValues(field, replace) : field;
  });
  const hasChanged = JSON.stringify(configuration) !== JSON.stringify(JSON.parse(text));
  return hasChanged ? JSON.stringify(configuration, null, 2) : text;
}
