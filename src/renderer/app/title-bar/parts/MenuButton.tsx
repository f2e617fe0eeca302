import { PanelLeft } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import { useLocation } from 'react-router';
import { getRouteConversationId, getRouteTeamId } from '../../../base/navigation/navigation.ts';
import { useStore } from '../../../base/react/store.ts';
import type { Layout } from '../../../base/viewport/layout-context.ts';
import { IconButton } from '../../../base/widgets/IconButton.tsx';
import { conversationMarks } from '../../../state/conversations/conversation-marks.ts';
import { useTeam } from '../../../state/teams/team-cache.ts';
import styles from '../TitleBar.module.css';

/** Opens and closes the sider. On a phone that is out of sight, and so are its marks. */
export function MenuButton({ isMobile, siderCollapsed, setSiderCollapsed }: Layout) {
  const { t } = useTranslation();
  const isMarked = useIsAwaitedElsewhere() && isMobile && siderCollapsed;
  const label = t(siderCollapsed ? 'common.expandMore' : 'common.collapse');
  return (
    <IconButton
      size="bar"
      icon={PanelLeft}
      isMirrored
      label={isMarked ? `${label} (${t('conversation.taskSurface.activity.waitingInput')})` : label}
      tooltip={isMobile ? null : undefined}
      className={isMarked ? styles.marked : undefined}
      onClick={() => setSiderCollapsed(!siderCollapsed)}
    />
  );
}

/** An agent waits for an answer in a conversation that the open page does not show. */
function useIsAwaitedElsewhere(): boolean {
  const { pathname } = useLocation();
  const members = useTeam(getRouteTeamId(pathname)).data?.assistants ?? [];
  const shownIds = [getRouteConversationId(pathname), ...members.map(({ conversation_id }) => conversation_id)];
  return useStore(conversationMarks, ({ waitingConfirmationConversationIds: ids }) =>
    [...ids].some((id) => !shownIds.includes(id)),
  );
}
