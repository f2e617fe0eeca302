import { createContext, use } from 'react';
import type { Conversation } from '../../../../common/records/conversation.ts';
import type { CronJobsMap } from '../../../state/schedules/jobs-map.ts';
import type { WorkspaceGroup } from '../grouping.ts';

/** What rows need of the history around them. It does not change while the list scrolls. */
export interface HistoryControls {
  openId: string | undefined;
  /** Nothing outside batch mode. */
  selectedIds: ReadonlySet<string> | undefined;
  /** Opens the conversation; in batch mode, selects it or lets it go. */
  choose(conversation: Conversation): void;
  startRename(conversation: Conversation): void;
  cronJobs: CronJobsMap;
  handleCreateCronTask(conversation: Conversation): void;
  startChatIn(group: WorkspaceGroup): void;
  askToArchive(group: WorkspaceGroup): void;
}

export const HistoryContext = createContext<HistoryControls | undefined>(undefined);

export function useHistoryControls(): HistoryControls {
  const controls = use(HistoryContext);
  if (!controls) throw new Error('A row of the history must be drawn within GroupedHistoryList');
  return controls;
}
