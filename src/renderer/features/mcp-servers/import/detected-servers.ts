import type { TFunction } from 'i18next';
import { type AgentMcpServerEntry, toMcpNameKey } from '../../../../common/records/mcp.ts';
import type { BadgeTone } from '../../../base/widgets/Badge.tsx';
import { type McpServerDraft, toConfigurationText } from '../../../state/mcp/records.ts';

export const ONE_CLICK_IMPORT_AGENTS = [
  { backend: 'claude', name: 'Claude' },
  { backend: 'codex', name: 'Codex' },
] as const;

const REASON_KEYS = new Map([
  ['Plugin-managed MCP', 'settings.mcpImportSkippedPluginManaged'],
  ['Disabled', 'settings.mcpImportSkippedDisabled'],
  ['Needs authentication', 'settings.mcpImportSkippedNeedsAuth'],
  ['Disconnected', 'settings.mcpImportSkippedUnavailable'],
  ['Failed to connect', 'settings.mcpImportSkippedUnavailable'],
]);

export function splitDetected(entries: readonly AgentMcpServerEntry[], existingNames: readonly string[]) {
  const isWanted = (entry: AgentMcpServerEntry) => isImportable(entry) && !isNameTaken(entry, existingNames);
  return { toImport: entries.filter(isWanted), skipped: entries.filter((entry) => !isWanted(entry)) };
}

/** `importedNames` is absent before the import. */
export function describeDetected(
  entry: AgentMcpServerEntry,
  { existingNames, importedNames }: { existingNames: readonly string[]; importedNames?: readonly string[] },
  t: TFunction,
): { label: string; tone?: BadgeTone; reason?: string } {
  if (importedNames?.includes(entry.name)) return { label: t('settings.mcpStatusImported'), tone: 'success' };
  if (isNameTaken(entry, existingNames)) return { label: t('settings.mcpImportSkippedAlreadyExists') };
  if (isImportable(entry) && !importedNames) return { label: t('settings.mcpStatusReady'), tone: 'info' };
  const reason = reasonOf(entry);
  const key = REASON_KEYS.get(reason);
  const hasReason = reason !== '' && reason !== 'Connected';
  return { label: t('settings.mcpImportSkipped'), reason: key ? t(key) : hasReason ? reason : undefined };
}

export function toDraft(entry: AgentMcpServerEntry): McpServerDraft {
  const { name, description, enabled, transport, last_test_status, tools = [] } = entry;
  const filled = (values: object = {}) => (Object.keys(values).length > 0 ? values : undefined);
  const fields =
    transport.type === 'stdio'
      ? { command: transport.command, args: filled(transport.args), env: filled(transport.env) }
      : { type: transport.type, url: transport.url, headers: filled(transport.headers) };
  const original_json = toConfigurationText(name, { description, ...fields });
  return { name, description, enabled, transport, last_test_status, tools, original_json };
}

/** As the backend compares names: it refuses "GitHub" beside the user's "github". */
export function isNameTaken({ name }: { name: string }, existingNames: readonly string[]): boolean {
  return existingNames.some((other) => toMcpNameKey(other) === toMcpNameKey(name));
}

function isImportable(entry: AgentMcpServerEntry): boolean {
  return entry.importable || reasonOf(entry) === 'Connected';
}

/** The tools put a mark before their words. */
function reasonOf({ import_skip_reason = '' }: AgentMcpServerEntry): string {
  return import_skip_reason.replace(/^[✓✗✔✘•!\-*:[\]\s]+/, '').trim();
}
