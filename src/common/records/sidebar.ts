import type { Conversation } from './conversation.ts';

export type SidebarScope =
  | { type: 'pinned' | 'chats' }
  | { type: 'project'; project_id: string; name: string }
  | { type: 'dir'; key: string; name: string };

/** The backend sends these with `ApiConversation` as `Record`. */
export type SidebarItem<Record = Conversation> =
  { type: 'conversation'; conversation: Record } | { type: 'team'; team_id: string; name: string; updated_at: number };

export interface SidebarPage<Record = Conversation> {
  items: SidebarItem<Record>[];
  has_more: boolean;
  next_cursor?: string | null;
}

export interface SidebarGroup<Record = Conversation> extends SidebarPage<Record> {
  scope: SidebarScope;
}

/** The text by which a group is asked for further items. */
export function sidebarGroupKey(scope: SidebarScope): string {
  switch (scope.type) {
    case 'pinned':
    case 'chats':
      return scope.type;
    case 'project':
      return `project:${scope.project_id}`;
    case 'dir':
      return `dir:${scope.key}`;
  }
}
