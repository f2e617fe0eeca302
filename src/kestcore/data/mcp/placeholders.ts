import type { McpTransport } from '../../../common/records/mcp.ts';
import { fieldsOf, isRecord } from '../../../common/values.ts';

/** "${NAME}", with a default after ":-", and as editors write it: "${env:NAME}", or "${input:name}" for what they ask. */
const PLACEHOLDER = /\$\{((?:\w+:)?\w[\w.-]*)(?::-([^}]*))?\}/g;

/**
 * A configuration with the variables of our environment filled in. What is not set stays as it is, and so does what
 * arguments say of the server's `own` variables, which shells and some servers fill in themselves.
 */
export function withVariables(value: unknown, own: object = {}): unknown {
  if (Array.isArray(value)) return value.map((item) => withVariables(item, own));
  if (isRecord(value)) {
    const fill = (key: string) => withVariables(value[key], key === 'args' ? fieldsOf(value.env) : {});
    return Object.fromEntries(Object.keys(value).map((key) => [key, fill(key)]));
  }
  if (typeof value !== 'string') return value;
  return value.replace(PLACEHOLDER, (whole: string, name: string, fallback?: string) =>
    Object.hasOwn(own, name) ? whole : (process.env[name.replace(/^env:/, '')] ?? fallback ?? whole),
  );
}

/** The first placeholder that is left, and that the server would take for a value. */
export function findPlaceholder(transport: McpTransport): string | undefined {
  const find = (text: string) => text.match(PLACEHOLDER) ?? [];
  if (transport.type !== 'stdio') return [transport.url, ...Object.values(transport.headers ?? {})].flatMap(find)[0];
  const { command, args, env } = transport;
  const isOwn = (placeholder: string) => Object.hasOwn(env, placeholder.slice(2, -1));
  const inArguments = args.flatMap(find).filter((placeholder) => !isOwn(placeholder));
  return [...[command, ...Object.values(env)].flatMap(find), ...inArguments][0];
}
