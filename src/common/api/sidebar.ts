/*
 * Builds the calls that list the sidebar and archive, restore or delete its entries. Both listings
 * pass their answers through `fromApiItem`, so callers get conversations in the app's own form
 * whether they ask for the groups or for one page. The other calls build their routes from `item`
 * or `project`.
 */
import { httpDelete, httpGet, httpPost, noBody } from '../backend-client/descriptors.ts';
import { formQuery, path } from '../backend-client/path.ts';
import { withResponseMap } from '../bridge/endpoints.ts';
import { type ApiConversation, fromApiConversation } from '../records/conversation.ts';
import type { SidebarGroup, SidebarItem, SidebarPage } from '../records/sidebar.ts';

type OfItem = { item_type: SidebarItem['type']; item_id: string };
type OfProject = { project_id: string };
type Listing = { limit?: number; archived?: boolean };

/**
 * Has no leading slash, because each caller puts one before it: `/api/sidebar/archived/` and then
 * the type and id.
 */
const item = ({ item_type, item_id }: OfItem) => path`${item_type}/${item_id}`;
const project = ({ project_id }: OfProject) => path`project/${project_id}`;

/**
 * `|| undefined` makes a false flag the same as an absent one, so both give the same query.
 */
export const sidebar = {
  get: withResponseMap(
    httpGet<{ groups: SidebarGroup<ApiConversation>[] }, Listing & { win?: string[] }>(
      ({ limit, win, archived }) => `/api/sidebar${formQuery({ limit, win, archived: archived || undefined })}`,
    ),
    (answer): { groups: SidebarGroup[] } => ({
      groups: answer.groups.map((group) => ({ ...group, items: group.items.map(fromApiItem) })),
    }),
  ),
  items: withResponseMap(
    httpGet<SidebarPage<ApiConversation>, Listing & { scope: string; cursor?: string }>(
      ({ scope, cursor, limit, archived }) =>
        `/api/sidebar/items${formQuery({ scope, cursor, limit, archived: archived || undefined })}`,
    ),
    (page): SidebarPage => ({ ...page, items: page.items.map(fromApiItem) }),
  ),
  /** With `dry_run` it only answers what would be removed. */
  removeProject: httpDelete<unknown, OfProject & { dry_run?: boolean }>(
    (params) => `/api/sidebar/${project(params)}${formQuery({ dry_run: params.dry_run || undefined })}`,
  ),
  archive: httpPost<void, OfItem>((params) => `/api/sidebar/${item(params)}/archive`, noBody),
  unarchive: httpPost<void, OfItem>((params) => `/api/sidebar/${item(params)}/unarchive`, noBody),
  archiveProject: httpPost<void, OfProject>((params) => `/api/sidebar/${project(params)}/archive`, noBody),
  unarchiveProject: httpPost<void, OfProject>((params) => `/api/sidebar/${project(params)}/unarchive`, noBody),
  deleteArchived: httpDelete('/api/sidebar/archived'),
  deleteArchivedItem: httpDelete<void, OfItem>((params) => `/api/sidebar/archived/${item(params)}`),
  deleteArchivedProject: httpDelete<void, OfProject>((params) => `/api/sidebar/archived/${project(params)}`),
};

function fromApiItem(raw: SidebarItem<ApiConversation>): SidebarItem {
  // Only conversations need mapping; items of other types are handed back as the same object.
  if (raw.type !== 'conversation') return raw;
  const conversation = fromApiConversation(raw.conversation);
  // The default covers a missing `pinned` only, and `pinned_at` stays undefined when absent.
  const { pinned = false, pinned_at, extra } = conversation;
  // The pin state is copied into `extra` and also stays on the conversation. It is spread last, so
  // it wins over keys of the same name: `extra` `{ a: 1 }` with `pinned` true becomes `{ a: 1,
  // pinned: true, pinned_at }`.
  return { ...raw, conversation: { ...conversation, extra: { ...extra, pinned, pinned_at } } };
}
