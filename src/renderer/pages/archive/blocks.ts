import type { Conversation } from '../../../common/records/conversation.ts';
import {
  type SidebarGroup,
  type SidebarItem,
  type SidebarPage,
  sidebarGroupKey,
} from '../../../common/records/sidebar.ts';

export interface ArchivedRow {
  key: string;
  item_type: 'conversation' | 'team';
  item_id: string;
  name: string;
  updatedAt?: number;
  conversation?: Conversation;
}

export interface ArchivedBlock {
  key: string;
  /** Absent for the block of all that has no project. */
  name?: string;
  rows: ArchivedRow[];
  /** Where each of the block's scopes goes on; empty when all is loaded. */
  continuations: { scope: string; cursor: string }[];
}

/** What was loaded beyond the first answer, by scope. */
export type FurtherPages = Readonly<Record<string, SidebarPage>>;

export function buildArchivedBlocks(groups: readonly SidebarGroup[], further: FurtherPages): ArchivedBlock[] {
  const seen = new Set<string>();
  const blocks: ArchivedBlock[] = [];
  const pool: ArchivedBlock = { key: 'no-project', rows: [], continuations: [] };
  for (const group of groups) {
    const { scope } = group;
    const key = sidebarGroupKey(scope);
    const rows = [...group.items, ...(further[key]?.items ?? [])]
      .map(toRow)
      .filter((row) => !seen.has(row.key) && seen.add(row.key));
    const { has_more, next_cursor } = further[key] ?? group;
    const continuations = has_more && next_cursor ? [{ scope: key, cursor: next_cursor }] : [];
    if (scope.type === 'project' || scope.type === 'dir') {
      blocks.push({
        key,
        name: scope.name,
        rows,
        continuations,
      });
    } else {
      pool.rows.push(...rows);
      pool.continuations.push(...continuations);
    }
  }
  return [...blocks, pool].filter(({ rows }) => rows.length > 0);
}

function toRow(item: SidebarItem): ArchivedRow {
  if (item.type !== 'conversation') {
    return {
      key: `team:${item.team_id}`,
      item_type: 'team',
      item_id: item.team_id,
      name: item.name,
      updatedAt: item.updated_at,
    };
  }
  const { conversation } = item;
  const { id, name, created_at } = conversation;
  return {
    key: `conversation:${id}`,
    item_type: 'conversation',
    item_id: id,
    name,
    updatedAt: created_at,
    conversation,
  };
}
