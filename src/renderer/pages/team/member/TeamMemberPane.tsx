import { Maximize2, Minimize2 } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import { mutate } from 'swr';
import { ipcBridge } from '../../../../common/api/ipc-bridge.ts';
import { isLegacyConversationType } from '../../../../common/conversation-kind.ts';
import type { Conversation } from '../../../../common/records/conversation.ts';
import type { TeamSlot } from '../../../../common/records/team.ts';
import { toastFailure } from '../../../base/forms/feedback.ts';
import { useStore } from '../../../base/react/store.ts';
import { useIsMobile } from '../../../base/viewport/layout-context.ts';
import { IconButton } from '../../../base/widgets/IconButton.tsx';
import { LoadingState } from '../../../base/widgets/states.tsx';
import { AcpModelSelector } from '../../../features/agent-options/AcpModelSelector.tsx';
import { trackChoice } from '../../../features/agent-options/choices-under-way.ts';
import { KestrixModelSelector } from '../../../features/agent-options/KestrixModelSelector.tsx';
import { useAcpModelInfo } from '../../../features/agent-options/use-acp-model-info.ts';
import { useKestrixModelSelection } from '../../../features/agent-options/use-kestrix-model-selection.ts';
import { RuntimeRestartButton } from '../../../features/chat/RuntimeRestartButton.tsx';
import { conversationCacheKey } from '../../../state/conversations/conversation-cache.ts';
import { CronJobManager } from '../../../state/schedules/CronJobManager.tsx';
import { getCronJobIdFromExtra } from '../../../state/schedules/jobs.ts';
import { toMemberStyle } from '../../../state/teams/conversation-color.ts';
import { useMemberConversation } from '../../../state/teams/team-cache.ts';
import {
  availabilityReasonKey,
  availabilityToWarmupStatus,
  deriveMemberAvailability,
  warmupPhaseToAvailability,
} from '../model/availability.ts';
import { isLeader } from '../model/members.ts';
import type { TeamRunView } from '../model/run-view.ts';
import type { TeamWarmup } from '../session/use-warmup.ts';
import { useTeamTabs } from '../tabs/team-tabs.ts';
import { TeamAgentActionsMenu } from './TeamAgentActionsMenu.tsx';
import { TeamAgentIdentity } from './TeamAgentIdentity.tsx';
import { TeamChatView } from './TeamChatView.tsx';
import styles from './TeamMemberPane.module.css';

export interface PaneSources {
  runView: TeamRunView;
  warmup: TeamWarmup;
}

interface TeamMemberPaneProps extends PaneSources {
  member: TeamSlot;
  isFullScreen?: boolean;
  onToggleFullScreen(): void;
}

export function TeamMemberPane({ member, isFullScreen, onToggleFullScreen, ...sources }: TeamMemberPaneProps) {
  const { t } = useTranslation();
  const { colorOf } = useTeamTabs();
  const conversation = useMemberConversation(member.conversation_id);

  return (
    <section
      className={styles.pane}
      style={toMemberStyle(colorOf(member.slot_id))}
      aria-label={member.assistant_name}
      data-slot={member.slot_id}
      data-conversation-id={member.conversation_id}
    >
      <header className={styles.header}>
        <TeamAgentIdentity member={member} />
        <div className={styles.controls}>
          {conversation && <MemberControls key={conversation.id} {...{ member, conversation }} {...sources} />}
          <IconButton
            icon={isFullScreen ? Minimize2 : Maximize2}
            label={t(isFullScreen ? 'team.view.parallel' : 'team.view.single')}
            onClick={onToggleFullScreen}
          />
        </div>
      </header>
      {conversation ? <TeamChatView {...{ member, conversation }} runView={sources.runView} /> : <LoadingState />}
    </section>
  );
}

function MemberControls({
  member,
  conversation,
  runView,
  warmup,
}: PaneSources & { member: TeamSlot; conversation: Conversation }) {
  const { t } = useTranslation();
  const isMobile = useIsMobile();
  const { id: conversation_id, type, extra } = conversation;
  const slot = { team_id: useTeamTabs().team_id, slot_id: member.slot_id };
  const isWarming = warmup.phase === 'warming';
  const runtimeStatus = warmup.runtimeStatus[slot.slot_id]?.status;
  const fallback = isLeader(member) ? warmupPhaseToAvailability(warmup.phase) : member.context_reset.availability;
  const availability = useStore(runView, ({ slotRezuBySlot, sessionStopped }) =>
    deriveMemberAvailability({
      runtimeStatus,
      isWarming,
      work: slotRezuBySlot[slot.slot_id],
      sessionStopped,
      fallback,
    }),
  );
  const isAcp = type !== 'kestrix' && !isLegacyConversationType(type);
  const pillWarmup = {
    status: runtimeStatus ?? (isWarming ? 'dormant' : availabilityToWarmupStatus(fallback)),
    trigger: isWarming ? undefined : () => ipcBridge.team.attachAgent.invoke(slot),
  };
  const onChanged = () =>
    Promise.all([mutate(conversationCacheKey(conversation_id)), runView.reconcile('context-reset.result')]);

  return (
    <>
      <CronJobManager conversation_id={conversation_id} cron_job_id={getCronJobIdFromExtra(extra)} />
      {!isMobile && (
        <div className={styles.model}>
          {isAcp && (
            <AcpModelSelector
              conversation_id={conversation_id}
              initialModelId={extra.current_model_id}
              warmup={pillWarmup}
            />
          )}
          {type === 'kestrix' && <TeamKestrixModelSwitch conversation={conversation} />}
        </div>
      )}
      {isAcp && isLeader(member) && (
        <RuntimeRestartButton
          conversation_id={conversation_id}
          team={slot}
          availability={availability === 'ready' ? 'ready' : 'initializing'}
          disabledReason={t(availabilityReasonKey(availability))}
        />
      )}
      {isAcp && !isLeader(member) && <TeamAgentActionsMenu {...{ member, slot, availability, onChanged }} />}
    </>
  );
}

function TeamKestrixModelSwitch({ conversation: { id, model } }: { conversation: Conversation }) {
  const { thoughtLevel, selectThoughtLevel, isConfigOptionBlocked } = useAcpModelInfo({ conversation_id: id });
  const selection = useKestrixModelSelection({
    initialModel: model,
    async onSelectModel(provider, use_model) {
      const updates = { model: { id: provider.id, use_model } };
      return Boolean(
        await trackChoice(id, ipcBridge.conversation.update.invoke({ id, updates })).catch(toastFailure()),
      );
    },
  });
  return (
    <KestrixModelSelector
      selection={selection}
      disabled={isConfigOptionBlocked('model')}
      thoughtLevel={thoughtLevel}
      onSetThoughtLevel={(_optionId, value) => selectThoughtLevel(value)}
    />
  );
}
