import { isDeepStrictEqual } from 'node:util';
import type { McpTransport } from '../../../common/records/mcp.ts';
import { isRecord, parseJson, rootMessage } from '../../../common/values.ts';
import {
  isSecretName,
  type ReplaceSecret,
  replaceInAddress,
  replaceInArguments,
  replaceInCommandLine,
} from '../../base/secrets/inline-secrets.ts';
import { isMasked, maskSecret, withoutSecrets } from '../../base/secrets/service.ts';

type Values = Record<string, string>;

export function secretsOf(transport: McpTransport): Values {
  return collect((note) => replaceInTransport(transport, note));
}

/** The text may hold more than the transport took from it, such as a field that only another program reads. */
export function secretsOfConfiguration(text: string): Values {
  return collect((note) => replaceInConfiguration(text, note));
}

export function withSecrets(transport: McpTransport, values: Values): McpTransport {
  return replaceInTransport(transport, (value, name) => values[name] ?? value);
}

export function maskTransport(transport: McpTransport): McpTransport {
  return replaceInTransport(transport, maskOnce);
}

export function maskAddress(url: string): string {
  return replaceInAddress(url, maskOnce);
}

/** Servers and libraries quote the address or the token that they refuse. */
export function describeMcpFailure(error: unknown, transport: McpTransport): string {
  const values = Object.values(secretsOf(transport)).map((value) => value.replace(/^(Bearer|Basic) /i, ''));
  return withoutSecrets(rootMessage(error), values);
}

/** The configuration text repeats the transport's secrets. */
export function maskConfiguration(text: string): string {
  return replaceInConfiguration(text, maskOnce);
}

export function unmaskConfiguration(text: string, values: Values): string {
  return replaceInConfiguration(text, (mask, name) => values[name] ?? mask);
}

function maskOnce(value: string): string {
  return isMasked(value) ? value : maskSecret(value);
}

function collect(visit: (note: ReplaceSecret) => unknown): Values {
  const found = new Map<string, string>();
  visit((value, name) => {
    found.set(name, value);
    return value;
  });
  return Object.fromEntries(found);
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

/** A text in which nothing changes keeps the user's own layout. One that is not JSON is dropped with its secrets. */
function replaceInConfiguration(text: string, replace: ReplaceSecret): string {
  const given = parseJson(text);
  if (given === undefined) return '{}';
  const replaced = replaceInField('', given, replace);
  return isDeepStrictEqual(replaced, given) ? text : JSON.stringify(replaced, null, 2);
}

function replaceInField(key: string, field: unknown, replace: ReplaceSecret): unknown {
  if (typeof field === 'string') {
    if (key === 'command') return replaceInCommandLine(field, replace);
    if (key === 'args') return replaceInArguments([field], replace)[0];
    if (/url$/i.test(key)) return replaceInAddress(field, replace);
    return isSecretName(key) ? replace(field, `"${key}"`) : field;
  }
  if (Array.isArray(field)) {
    if (key === 'args') return replaceInArguments(field.map(String), replace);
    return field.map((item) => replaceInField('', item, replace));
  }
  if (!isRecord(field)) return field;
  const isValues = (key === 'env' || key === 'headers') && !Object.values(field).some(isRecord);
  if (isValues) return replaceInValues(field, replace);
  return Object.fromEntries(Object.entries(field).map(([name, inner]) => [name, replaceInField(name, inner, replace)]));
}
