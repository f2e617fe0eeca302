import type { ComponentProps } from 'react';
import { GroupedHistoryList } from '../../../features/history/GroupedHistoryList.tsx';
import { TeamsSiderSection } from '../../../features/team-list/TeamsSiderSection.tsx';

/** The history, with the teams after its pinned conversations. */
export function SiderLists(props: Omit<ComponentProps<typeof GroupedHistoryList>, 'afterPinnedContent'>) {
  return (
    <TeamsSiderSection onSessionClick={props.onSessionClick}>
      {(rows) => <GroupedHistoryList {...props} afterPinnedContent={rows} />}
    </TeamsSiderSection>
  );
}
