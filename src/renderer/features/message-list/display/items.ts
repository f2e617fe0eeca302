import type { Artifact } from '../../../../common/records/artifact.ts';
import type { ChatMessage } from '../../../../common/records/message.ts';
import type { ToolGroupItem } from '../../../../common/records/tool-call.ts';
import { isRecord } from '../../../../common/values.ts';
import {
  type ArtifactItem,
  type DisplayItem,
  displayItemSourceIds,
  type FileSummaryItem,
  type OutputEntry,
  type ToolSummaryItem,
  type WriteFileDiff,
} from '../../../state/messages/display-item.ts';
import { byCreation, isListed, type Rows, turnIdOf } from '../../../state/messages/rows.ts';
import { foldActivityRuns, toToolSummary } from './fold.ts';

export function buildDisplayItems(
  rows: Rows,
  artifacts: readonly Artifact[],
  outputs: OutputEntry[],
  isProcessing = false,
) {
  const notices = artifacts.filter(isOpenNotice).map((artifact): ArtifactItem => {
    return { type: 'artifact', id: artifact.id, artifact, created_at: artifact.created_at };
  });
  return foldActivityRuns(placeOutputEntries([...groupRows(rows), ...notices], outputs), isProcessing);
}

function isOpenNotice({ kind, status }: Artifact): boolean {
  return (kind === 'cron_trigger' && status === 'active') || (kind === 'skill_suggest' && status === 'pending');
}

function groupRows(rows: Rows): DisplayItem[] {
  const items: DisplayItem[] = [];
  let open: ToolSummaryItem | FileSummaryItem | undefined;
  let turnId: string | undefined;

  for (const row of rows) {
    const ownTurnId = turnIdOf(row) ?? turnId;
    if (turnId && ownTurnId !== turnId) open = undefined;
    turnId = ownTurnId;
    if (!isListed(row)) continue;

    const diffs = writtenFiles(row);
    if (diffs) {
      if (open?.type !== 'file_summary') {
        const { id, created_at } = row;
        open = { type: 'file_summary', id: `summary-${id}`, diffs: [], sourceMessageIds: [], created_at };
        items.push(open);
      }
      open.diffs.push(...diffs);
      open.sourceMessageIds.push(row.id);
    } else if (!isActivity(row)) {
      open = undefined;
      items.push(row);
    } else if (open?.type === 'tool_summary') {
      open.messages.push(row);
      open.sourceMessageIds.push(row.id);
    } else {
      open = toToolSummary(row, []);
      items.push(open);
    }
  }
  return items;
}

/** The diffs of a tool group that did nothing but write files. */
function writtenFiles(row: ChatMessage): WriteFileDiff[] | undefined {
  if (row.type !== 'tool_group') return undefined;
  const results = row.content.map(({ name, result_display }) => (name === 'WriteFile' ? result_display : undefined));
  return results.length > 0 && results.every(isWriteFileDiff) ? results : undefined;
}

function isWriteFileDiff(value: ToolGroupItem['result_display']): value is WriteFileDiff {
  if (!isRecord(value) || !('file_diff' in value)) return false;
  return typeof value.file_diff === 'string' && value.file_diff !== '' && typeof value.file_name === 'string';
}

function isActivity(row: ChatMessage): boolean {
  if (row.type === 'acp_tool_call') return !isDiffOnlyAcpToolCall(row);
  return row.type === 'tool_group' || row.type === 'tool_call' || row.type === 'thinking';
}

function isDiffOnlyAcpToolCall({ content: { update, _compact } }: ChatMessage<'acp_tool_call'>): boolean {
  const entries: unknown = update?.content;
  // The diff of an edit that waits for approval, was refused or went wrong must not pass for a change.
  if (update?.status === 'pending' || update?.status === 'failed') return false;
  if (_compact?.truncated || !Array.isArray(entries) || !entries.every(isRecord)) return false;
  const diffs = entries.filter(({ type }) => type === 'diff');
  return diffs.length > 0 && diffs.every(isDrawableDiff);
}

function isDrawableDiff({ path, old_text, new_text }: Record<string, unknown>): boolean {
  return (
    typeof path === 'string' && path.trim() !== '' && [old_text, new_text].some((text) => typeof text === 'string')
  );
}

/** Orders by time, except that an entry follows the item that holds its anchor row. */
function placeOutputEntries(items: DisplayItem[], entries: OutputEntry[]): DisplayItem[] {
  if (entries.length === 0) return items.sort(byCreation);
  const owners = new Map(items.flatMap((item) => displayItemSourceIds(item).map((id) => [id, item] as const)));
  const attached = Map.groupBy(entries, ({ anchorMessageId = '' }) => owners.get(anchorMessageId));
  return [...items, ...(attached.get(undefined) ?? [])]
    .sort(byCreation)
    .flatMap((item) => [item, ...(attached.get(item) ?? [])]);
}
