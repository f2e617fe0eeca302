/*
 * Turns a failed MCP check into a text for the user. The failure's code selects a translation, and
 * its details fill in the command, time or status. A code without a translation gives the
 * failure's own words, or a general text when it has none.
 */
import type { TFunction } from 'i18next';
import { isRecord } from '../../../common/values.ts';

const MISSING_RUNTIMES = new Map<unknown, [key: string, command: string]>([
  ['node', ['mcpErrorNodeCommandNotFound', 'npx']],
  ['bun', ['mcpErrorBunCommandNotFound', 'bunx']],
  ['uv', ['mcpErrorUvCommandNotFound', 'uvx']],
  ['python', ['mcpErrorPythonCommandNotFound', 'python']],
  ['deno', ['mcpErrorDenoCommandNotFound', 'deno']],
]);

const KEYS = new Map<unknown, string>([
  ['MCP_COMMAND_NOT_FOUND', 'mcpErrorCommandNotFound'],
  ['MCP_COMMAND_PERMISSION_DENIED', 'mcpErrorCommandPermissionDenied'],
  ['MCP_COMMAND_START_FAILED', 'mcpErrorCommandStartFailed'],
  ['MCP_TIMEOUT', 'mcpErrorTimeout'],
  ['MCP_CONNECTION_FAILED', 'mcpErrorConnectionFailed'],
  ['MCP_HTTP_ERROR', 'mcpErrorHttp'],
  ['MCP_RPC_ERROR', 'mcpErrorRpc'],
  ['MCP_PROTOCOL_ERROR', 'mcpErrorProtocol'],
]);

/** The notice has room for hardly more. */
const SAID_LENGTH = 110;

export function getMcpErrorMessage(
  t: TFunction,
  failure: { error?: string; code?: string; details?: unknown },
): string {
  const base = failure.error || t('settings.mcpError');
  const details = isRecord(failure.details) ? failure.details : {};
  // A known runtime gets its own text and usual command; an unknown one falls back to the general
  // text for a missing command.
  const runtime = failure.code === 'MCP_COMMAND_NOT_FOUND' ? MISSING_RUNTIMES.get(details.runtime) : undefined;
  const [key, usualCommand] = runtime ?? [KEYS.get(failure.code), 'command'];
  if (!key) return base;
  // `??` keeps a timeout of 0 as "0", while `||` also replaces an empty command, so `uv` with an
  // empty command shows `uvx`.
  const text = t(`settings.${key}`, {
    command: details.command || usualCommand,
    seconds: details.timeout_seconds ?? 30,
    status: details.status ?? 'unknown',
    method: details.method || 'request',
    defaultValue: base,
  });
  // What the server, or a proxy before it, said last is usually what it lacks.
  const isQuoted = failure.code === 'MCP_COMMAND_START_FAILED' || failure.code === 'MCP_CONNECTION_FAILED';
  // The end is kept because the last words matter: of 300 characters, the final 110 are quoted.
  const said = isQuoted && failure.error?.slice(-SAID_LENGTH).trim();
  return said ? `${text}\n${said}` : text;
}
