/*
 * Lays out a team's page: header, tabs, workspace panel, and a body that shows the board, one
 * member or all members in parallel. The tabs hold the active slot and the view mode decides how
 * it is shown, so showing a member means setting one or both. Requests to show a chat arrive as
 * route state or, on the board, as jump events that are first turned into route state. The feed
 * keeper and the run view are held here, above the panes and the board, so they survive a change
 * of mode.
 */
import { Users } from 'lucide-react';
import { useEffect, useEffectEvent, useMemo, useState } from 'react';
import { useLocation, useNavigate } from 'react-router';
import type { Team } from '../../../../common/records/team.ts';
import { onPageEvent } from '../../../base/platform/page-events.ts';
import { useStore } from '../../../base/react/store.ts';
import { createTeamConfig, TeamConfigProvider } from '../../../features/agent-options/team-config.ts';
import { useActiveLease } from '../../../features/chat/active-lease.ts';
import { ChatLayout } from '../../../features/chat/ChatLayout.tsx';
import { ConversationWorkspacePanel } from '../../../features/chat/workspace-panel.ts';
import { getConversationProjectId } from '../../../state/conversations/conversation-list.ts';
import { setCurrentConversationId } from '../../../state/conversations/current-conversation.ts';
import { eventBus } from '../../../state/events/event-bus.ts';
import { CHAT_MESSAGE_JUMP_EVENT } from '../../../state/messages/message-jump.ts';
import { usePreviewScope } from '../../../state/preview-tabs/use-preview-scope.ts';
import { ConversationColorProvider } from '../../../state/teams/conversation-color.ts';
import { useMemberConversation } from '../../../state/teams/team-cache.ts';
import { TeamActivityBoard } from '../board/TeamActivityBoard.tsx';
import { createFeedKeeper } from '../board/use-activity.ts';
import { TeamMemberPane } from '../member/TeamMemberPane.tsx';
import { isLeader } from '../model/members.ts';
import { TeamStartFailure } from '../session/TeamStartFailure.tsx';
import { TeamWarmupOverlay } from '../session/TeamWarmupOverlay.tsx';
import { useTeamMembership } from '../session/use-membership.ts';
import { useTeamRunView } from '../session/use-run-view.ts';
import { useTeamSessionWarmup } from '../session/use-warmup.ts';
import { TeamTabBar } from '../tabs/TeamTabBar.tsx';
import { useTeamTabs } from '../tabs/team-tabs.ts';
import styles from './layout.module.css';
import { ParallelPanes } from './ParallelPanes.tsx';
import { TeamViewModeToggle } from './TeamViewModeToggle.tsx';
import { useTeamViewMode } from './view-mode.ts';

export function TeamWorkspaceView({ team }: { team: Team }) {
  const { assistants, activeSlotId, switchTab, colorOfConversation } = useTeamTabs();
  const warmup = useTeamSessionWarmup(team);
  const membership = useTeamMembership(team, warmup);
  const runView = useTeamRunView(team.id);
  // The stored choice stays apart from the mode in force. A team that shrinks to one member leaves
  // the board, yet returns to it once a second member is there, because the choice itself was not
  // overwritten.
  const [chosenMode, setMode] = useTeamViewMode(team.id);
  const [focusCount, setFocusCount] = useState(0);
  const hasToggle = assistants.length > 1;
  // Without the toggle there would be no way back from the board.
  const mode = chosenMode === 'board' && !hasToggle ? 'parallel' : chosenMode;
  // Undefined while the active slot matches no member. The single view then renders nothing, and
  // the layout gets an empty conversation id.
  const active = assistants.find(({ slot_id }) => slot_id === activeSlotId);
  const leaderId = assistants.find(isLeader)?.conversation_id ?? '';
  const projectId = useLeadersProject(team, leaderId, active?.conversation_id);
  useActiveLease({ type: 'team', id: team.id });

  // One keeper per team, since its feeds are bound to the team's id.
  const boardFeeds = useMemo(() => createFeedKeeper(team.id), [team.id]);
  // The cleanup is the keeper's own `stop`, so its listeners end when the team changes or the page
  // closes, but not when the board is left.
  useEffect(() => boardFeeds.stop, [boardFeeds]);

  // The ids as one text, since a list would be a new one at every change of the run.
  const startingIds = useStore(runView, ({ slotRezuBySlot }) =>
    assistants
      .filter(({ slot_id }) => slotRezuBySlot[slot_id]?.blocked_reason === 'runtime_starting')
      .map(({ conversation_id }) => conversation_id)
      .join(),
  );
  // Rebuilt only when one of the three texts changes, as everything below the provider receives
  // it. Splitting an empty text gives one empty string, which the filter removes: "" becomes an
  // empty list and "a,b" becomes a and b.
  const config = useMemo(
    () => createTeamConfig(team.id, leaderId, startingIds.split(',').filter(Boolean)),
    [team.id, leaderId, startingIds],
  );

  // The count must rise even if the slot is already active: `switchTab` alone would then change
  // nothing, and the pane would neither scroll nor blink.
  function focusMember(slotId: string): void {
    switchTab(slotId);
    setFocusCount(focusCount + 1);
    // The member's text gets the focus also when it was the active one already.
    eventBus.emit('sendbox.focus', assistants.find(({ slot_id }) => slot_id === slotId)?.conversation_id);
  }

  const { state: routeState } = useLocation();
  // As an effect event it sees the current members and mode without running again when they
  // change. Otherwise every change of the member list would pull the user back to the chat named
  // by the route. An id that belongs to no member is ignored.
  const showChat = useEffectEvent((conversationId: unknown) => {
    const member = assistants.find(({ conversation_id }) => conversation_id === conversationId);
    if (!member) return;
    focusMember(member.slot_id);
    if (mode === 'board') setMode('parallel');
  });
  // Depends on the state object, not on the id in it, so navigating to the same conversation a
  // second time focuses it again.
  useEffect(() => showChat(routeState?.conversationId), [routeState]);

  // The board has no list that could answer a jump, so it goes the way of a search hit from another page.
  const navigate = useNavigate();
  // The listener exists only on the board. It replaces the current history entry with one that
  // names the conversation and message. The new route state then runs `showChat`, which focuses
  // the member and switches to the parallel view, and that in turn removes this listener.
  const hasLists = mode !== 'board';
  useEffect(() => {
    if (hasLists) return;
    return onPageEvent(CHAT_MESSAGE_JUMP_EVENT, ({ conversation_id: conversationId, messageId: targetMessageId }) => {
      void navigate('.', { replace: true, state: { conversationId, targetMessageId } });
    });
  }, [hasLists, navigate]);

  // The tab is switched as well, because the single view shows whichever member is active.
  function showAlone(slotId: string): void {
    switchTab(slotId);
    setMode('single');
  }

  // The key on the single pane gives each member a fresh one, so no local state passes from one to
  // the next. The warmup overlay stays off the board, whereas a failed start is shown in every
  // mode.
  return (
    <TeamConfigProvider value={config}>
      <ConversationColorProvider value={colorOfConversation}>
        <ChatLayout
          conversation_id={active?.conversation_id ?? ''}
          title={team.name}
          onRenameTitle={membership.renameTeam}
          headerLeading={<Users className={styles.icon} aria-hidden />}
          headerExtra={hasToggle && <TeamViewModeToggle value={mode} onChange={setMode} />}
          tabsSlot={<TeamTabBar {...{ membership, warmup }} onTabClick={focusMember} />}
          sider={<ConversationWorkspacePanel conversation={{ project_id: projectId ?? undefined }} />}
          previewHosted={Boolean(projectId)}
        >
          <div className={styles.page}>
            {warmup.phase === 'error' && <TeamStartFailure {...warmup} />}
            <div className={styles.body}>
              {mode === 'board' && <TeamActivityBoard feeds={boardFeeds} />}
              {mode === 'single' && active && (
                <TeamMemberPane
                  key={activeSlotId}
                  member={active}
                  {...{ runView, warmup }}
                  isFullScreen
                  onToggleFullScreen={() => setMode('parallel')}
                />
              )}
              {mode === 'parallel' && (
                <ParallelPanes
                  {...{ runView, warmup, focusCount }}
                  onFocusMember={focusMember}
                  onFullScreen={showAlone}
                />
              )}
              {warmup.phase === 'warming' && mode !== 'board' && <TeamWarmupOverlay {...warmup} />}
            </div>
          </div>
        </ChatLayout>
      </ConversationColorProvider>
    </TeamConfigProvider>
  );
}

/** Binds the file panel and the preview to the leader's project, and what they hand to a chat to the active member. */
function useLeadersProject(team: Team, leaderId: string, activeId: string | undefined) {
  // With no leader the id is an empty string, as hooks cannot be skipped.
  const leader = useMemberConversation(leaderId);
  // The conversation list is asked first, and the leader's own record fills in when the list gives
  // no project.
  const projectId = getConversationProjectId(leaderId) ?? leader?.project_id;
  usePreviewScope(
    projectId || leader ? { projectId, workspace: team.workspace.trim() || leader?.extra.workspace } : undefined,
  );
  useEffect(() => {
    // Without a project no conversation is set, even if a member is active.
    setCurrentConversationId(projectId && activeId);
    // Runs before each change and on leaving, so the previous member does not linger as the
    // current conversation.
    return () => setCurrentConversationId(null);
  }, [projectId, activeId]);
  return projectId;
}
