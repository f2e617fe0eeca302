import type { McpTransport } from '../../../common/records/mcp.ts';

/** "${NAME}", with a default after ":-", and as editors write it: "${env:NAME}", or "${input:name}" for what they ask. */
const PLACEHOLDER = /\$\{((?:\w+:)?\w[\w.-]*)(?::-([^}]*))?\}/g;

/** With the variables of our environment. What is not set stays as it is. */
export function fillPlaceholders(text: string): string {
  return text.replace(
    PLACEHOLDER,
    (whole: string, name: string, fallback?: string) => process.env[name.replace(/^env:/, '')] ?? fallback ?? whole,
  );
}

/** The first placeholder that is left, and that the server would take for a value. */
export function findPlaceholder(transport: McpTransport): string | undefined {
  const find = (text: string) => text.match(PLACEHOLDER) ?? [];
  if (transport.type !== 'stdio') return [transport.url, ...Object.values(transport.headers ?? {})].flatMap(find)[0];
  const { command, args, env } = transport;
  // Shells and some servers fill in their own variables themselves.
  const isOwn = (placeholder: string) => Object.hasOwn(env, placeholder.slice(2, -1));
  const inArguments = args.flatMap(find).filter((placeholder) => !isOwn(placeholder));
  return [...[command, ...Object.values(env)].flatMap(find), ...inArguments][0];
}
