/*
 * Builds the sidebar's groups and pages, and archives or deletes conversations singly, by project
 * or all together. Reading goes through the store's queries, while changes go through the
 * conversation service, one id at a time. The store only selects which ids are meant. Archived
 * teams come from a part that is attached later; until then they count as absent.
 */
import type { ApiConversation, MentionableConversation } from '../../../common/records/conversation.ts';
import type { SidebarGroup, SidebarItem, SidebarPage, SidebarScope } from '../../../common/records/sidebar.ts';
import type { Database } from '../../base/database/database.ts';
import { ApiError } from '../../base/errors.ts';
import { type Conversations, formatCursor, type Place, START } from '../conversations/service.ts';
import type { ProjectService } from '../projects/service.ts';
import { createSidebarStore, type MentionFilter } from './store.ts';

/**
 * What the service needs from teams, declared here so that it need not import them.
 */
interface ArchivedTeams {
  listArchived(): SidebarItem<ApiConversation>[];
  removeAllArchived(): Promise<void>;
}

export type SidebarService = ReturnType<typeof createSidebarService>;

/** Conversations in groups, the archive, and the list of those that a message may mention. */
export function createSidebarService(database: Database, conversations: Conversations, projects: ProjectService) {
  const store = createSidebarStore(database);
  let teams: ArchivedTeams | undefined;

  // Reads one page of one group. `scope` is a key as `listScopes` returns it, and `before` is the
  // place after which the page begins, or `START` for the first page.
  function listItems(scope: string, isArchived: boolean, before: Place, limit: number): SidebarPage<ApiConversation> {
    const { rows, ...paging } = readPage(limit, (count) => store.listInScope(scope, isArchived, before, count));
    return { ...paging, items: rows.map((conversation) => ({ type: 'conversation', conversation })) };
  }

  // Any key other than these two is taken for a project, whose name is looked up by `project_id`
  // and not by the key.
  function describeScope(key: string, project_id: string): SidebarScope {
    if (key === 'pinned' || key === 'chats') return { type: key };
    return { type: 'project', project_id, name: projects.nameOf(project_id) };
  }

  // A conversation in a temporary workspace has a project id too, but is shown without a project.
  function toMentionable({ id, name, modified_at, project_id, extra }: ApiConversation): MentionableConversation {
    const project = project_id && !extra.is_temporary_workspace ? projects.nameOf(project_id) : undefined;
    return { id, name, modified_at, project };
  }

  // All removals start at once. If one fails, the promise rejects straight away while the others
  // carry on, so a failure does not mean that nothing was deleted.
  async function removeAll(ids: readonly string[]): Promise<void> {
    await Promise.all(ids.map((id) => conversations.remove(id)));
  }

  return {
    listItems,
    setArchived: conversations.setArchived,

    /** `limit` counts for each group. */
    listGroups(isArchived: boolean, limit: number): SidebarGroup<ApiConversation>[] {
      // Every scope found gets a query of its own for its first page, so each group has its own
      // cursor.
      const groups = store.listScopes(isArchived).map(({ key, project_id }) => ({
        scope: describeScope(key, project_id),
        ...listItems(key, isArchived, START, limit),
      }));
      // Teams are few, so all of them stand before the first page of the loose chats.
      const teamItems = (isArchived && teams?.listArchived()) || [];
      const chats = groups.find(({ scope }) => scope.type === 'chats');
      // The team items come on top of the limit: with a limit of 20 and three teams, the first
      // page holds up to 23 items. The cursor still refers to the conversations alone. If the
      // archive holds teams but no loose chats, the group is made for them.
      if (chats) chats.items.unshift(...teamItems);
      else if (teamItems.length > 0) groups.push({ scope: { type: 'chats' }, items: teamItems, has_more: false });
      return groups;
    },

    /** Called once at the start, because teams run a tier above. */
    attachTeams(archivedTeams: ArchivedTeams): void {
      teams = archivedTeams;
    },

    listMentionable(filter: MentionFilter, before: Place, limit: number) {
      const { rows, next_cursor } = readPage(limit, (count) => store.listMentionable(filter, before, count));
      return { items: rows.map(toMentionable), next_cursor };
    },

    async setProjectArchived(projectId: string, isArchived: boolean): Promise<void> {
      // Picks only those in the opposite state, so conversations that are already as wanted are
      // not written again.
      const ids = store.listIds({ projectId, isArchived: !isArchived });
      await Promise.all(ids.map((id) => conversations.setArchived(id, isArchived)));
    },

    async removeArchived(id: string): Promise<void> {
      if (!conversations.getPlaced(id).isArchived) throw new ApiError('CONFLICT', 'The conversation is not archived');
      await conversations.remove(id);
    },

    /** Deletes what is archived of one project, or of all. */
    async removeAllArchived(projectId?: string): Promise<void> {
      // Without a project id the store's filter is open and takes the archived conversations of
      // all projects. Teams belong to no single project here, so they go only in that case.
      await removeAll(store.listIds({ projectId, isArchived: true }));
      if (!projectId) await teams?.removeAllArchived();
    },

    async removeProject(projectId: string, isDryRun: boolean) {
      const name = projects.nameOf(projectId);
      // With no archive filter, this covers archived conversations as well as current ones. The
      // ids are read before anything is removed, so a dry run and a real one answer alike.
      const conversation_ids = store.listIds({ projectId });
      if (!isDryRun) await removeAll(conversation_ids);
      return { project_id: projectId, name, conversation_ids, dry_run: isDryRun };
    },
  };
}

/** Selects one row too many, which tells whether more follow. */
function readPage(limit: number, select: (limit: number) => ApiConversation[]) {
  // With a limit of 2, three rows found mean that more follow: the second becomes `last`, the
  // third is dropped, and the next page begins after the second. With exactly two found there is
  // no `last`, hence no cursor.
  const found = select(limit + 1);
  const last = found.length > limit ? found[limit - 1] : undefined;
  return {
    rows: found.slice(0, limit),
    has_more: last !== undefined,
    next_cursor: last && formatCursor({ modifiedAt: last.modified_at, id: last.id }),
  };
}
