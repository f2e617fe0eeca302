/*
 * Lays out the queue, a status line or banner, the input and, on a phone, the tools sheet for one
 * open chat. `useComposerActions` supplies the queue and the handlers for sending, stopping and
 * editing, and `useDraftEvents` lets other views write into the draft. Mode and file sources are
 * built once here and shared by the desktop tools and the sheet, so both act on the same
 * conversation. The draft itself is read one level lower, in DraftSendBox.
 */
import { clsx } from 'clsx';
import { type ReactNode, useMemo, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { MobileActionSheetEntry } from '../../../base/menus/sheet-entries.ts';
import { LazyBoundary, lazyView } from '../../../base/react/lazy-view.ts';
import { useStore } from '../../../base/react/store.ts';
import { useIsMobile } from '../../../base/viewport/layout-context.ts';
import { parseRuntimeModeOptions, useManagedAgents } from '../../../state/agents/agent-runtime-catalog.ts';
import { useCrossSessionMessageSetting } from '../../../state/settings/cross-session-setting.ts';
import { AgentModeSelector } from '../../agent-options/AgentModeSelector.tsx';
import { useTeamConfig } from '../../agent-options/team-config.ts';
import { CommandQueuePanel } from '../../command-queue/CommandQueuePanel.tsx';
import { createSendBoxAttachments, getLoadedMcpStatuses } from '../../composer/attachments.ts';
import { CrossSessionDisabledBanner } from '../../composer/CrossSessionDisabledBanner.tsx';
import { DraftAttachments } from '../../composer/DraftAttachments.tsx';
import { useSendBoxDraft } from '../../composer/drafts.ts';
import { SendBox } from '../../composer/SendBox.tsx';
import { SendBoxAttachMenu } from '../../composer/SendBoxAttachMenu.tsx';
import type { SendBoxProps } from '../../composer/send-box-props.ts';
import { supportsSideQuestion } from '../../composer/side-question.ts';
import { useSlashCommands } from '../../composer/use-slash-commands.ts';
import { getChatSurfaceWidthClass } from '../../message-list/chat-surface.ts';
import type { OpenChat } from '../surface/open-chat.ts';
import styles from './ChatSendBox.module.css';
import { TeamStatusLine } from './TeamStatusLine.tsx';
import { useComposerActions } from './use-composer-actions.ts';
import { useDraftEvents } from './use-draft-events.ts';
import type { SendConditions } from './use-send-message.ts';

/**
 * Loaded on first render. `isSheetOpen` goes from undefined to true on the plus button, then to
 * false on closing, which keeps the sheet mounted with `open` false. The boundary's own `onClose`
 * sets it back to undefined and so takes the sheet out.
 */
const ToolsSheet = lazyView(() => import('./ToolsSheet.tsx'), 'ToolsSheet');

/**
 * The inherited conditions travel on to `useSendMessage`, where a missing or lost model makes
 * delivery throw before anything is posted.
 */
interface ChatSendBoxProps extends SendConditions {
  chat: OpenChat;
  /** Whom the placeholder names. */
  recipient: string;
  modelSelector: ReactNode;
  /** What stands for `modelSelector` in a phone's action sheet. */
  modelEntries: MobileActionSheetEntry[];
  sendButtonPrefix?: ReactNode;
}

/** The composer of every live chat, with its queue above it. */
export function ChatSendBox({ chat, recipient, modelSelector, modelEntries, ...props }: ChatSendBoxProps) {
  // Outside a team `team` is undefined. The box is therefore disabled on `canSendMessage ===
  // false` and not on a falsy value, which would close every ordinary chat.
  const { id, type, backend, agent, conversation, team } = chat;
  const { extra } = conversation;
  const { t } = useTranslation();
  const isMobile = useIsMobile();
  // Undefined until the sheet's code is first needed.
  const [isSheetOpen, setSheetOpen] = useState<boolean>();
  // A working agent does not by itself stop sending: `isWorking` drives `loading`, but
  // `allowSendWhileLoading` is set, and it is `isBlocked` that feeds `sendDisabled`.
  const { queue, queueActions, composerActions, isWorking, isBlocked } = useComposerActions(chat, props);
  // Memoised by conversation, so the handlers keep their identity across renders and change with
  // the id.
  const attachments = useMemo(() => createSendBoxAttachments(id), [id]);
  const loadedCommands = useSlashCommands(
    id,
    useStore(agent, ({ status }) => status === 'ready'),
  );
  // An announced list wins over the loaded one even when it is empty, because `??` further down
  // falls through on null or undefined alone.
  const announcedCommands = useStore(agent, (state) => state.announcedCommands);
  const announcedModes = useStore(agent, ({ modes }) => modes);
  const knownAgent = useManagedAgents().find((one) => one.id === extra.agent_id);
  // Unlike the commands, an empty list of announced modes counts as none, and the options of the
  // managed agent are used instead.
  const dynamicModes = announcedModes.length > 0 ? announcedModes : parseRuntimeModeOptions(knownAgent).options;
  useDraftEvents(chat);

  const teamConfig = useTeamConfig();
  // Set for the team's leader alone. A member that changes its own mode must not pass it on to the
  // others.
  const onModeChanged = teamConfig?.leaderConversationId === id ? teamConfig.propagateMode : undefined;
  const modeSource = { backend, conversation_id: id, initialMode: extra.session_mode, dynamicModes, onModeChanged };
  const fileSources = {
    conversationId: id,
    openFileSelector: attachments.openFileSelector,
    onLocalFilesAdded: attachments.handleFilesAdded,
    loadedMcpStatuses: getLoadedMcpStatuses(extra),
  };

  // A lost model is named in place of the recipient, since a message would be refused until
  // another model is chosen.
  const withModel = props.lostModel
    ? t('conversation.welcome.modelGone', { model: props.lostModel })
    : t('acp.sendbox.placeholder', { backend: recipient });
  // `hasModel` outranks both texts: when it is false, the hint to select a model shows even if
  // `lostModel` is set.
  const placeholder = props.hasModel ? withModel : t('conversation.chat.noModelSelected');

  return (
    <div className={clsx(getChatSurfaceWidthClass(), styles.column)}>
      <CommandQueuePanel queue={queue} {...queueActions} />
      {team ? <TeamStatusLine {...team} /> : <CrossSessionDisabledBanner />}
      <DraftSendBox
        {...composerActions}
        data-testid={`${type}-sendbox`}
        conversationId={id}
        loadedSkills={extra.skills}
        loading={isWorking}
        allowSendWhileLoading
        disabled={!props.hasModel || team?.canSendMessage === false}
        isTeamConversation={Boolean(team)}
        active={team?.isActive}
        onFocused={team?.onFocus}
        sendDisabled={isBlocked}
        sendDisabledTooltip={t('conversation.commandQueue.midturnBlockedSendHint')}
        placeholder={placeholder}
        enableBtw={supportsSideQuestion(chat)}
        slash_commands={announcedCommands ?? loadedCommands}
        onFilesAdded={attachments.handleFilesAdded}
        onSlashBuiltinCommand={attachments.onSlashBuiltinCommand}
        prefix={<DraftAttachments conversationId={id} promptCapability={conversation.prompt_capability} />}
        tools={<SendBoxAttachMenu {...fileSources} />}
        permissionTools={<AgentModeSelector {...modeSource} agent_name={chat.agentName} />}
        // A member's model stands in the header of its pane.
        rightTools={!team && modelSelector}
        sendButtonPrefix={props.sendButtonPrefix}
        onMobilePlusClick={() => setSheetOpen(true)}
      />
      {isMobile && isSheetOpen !== undefined && (
        <LazyBoundary onClose={() => setSheetOpen(undefined)}>
          <ToolsSheet
            open={isSheetOpen}
            onClose={() => setSheetOpen(false)}
            modelEntries={modelEntries}
            modeSource={modeSource}
            fileSources={fileSources}
            loadedSkills={extra.skills ?? []}
          />
        </LazyBoundary>
      )}
    </div>
  );
}

/**
 * The props DraftSendBox fills in by itself. Leaving them out of its type makes it a type error
 * for the parent to pass a value that would be overwritten.
 */
type DraftProps =
  | 'value'
  | 'onChange'
  | 'selectedWorkspaceItems'
  | 'onSelectedWorkspaceItemsChange'
  | 'selectedSessions'
  | 'onSelectedSessionsChange'
  | 'crossSessionEnabled';

/** Reads the draft down here, so that a key press redraws neither the tools nor the queue. */
function DraftSendBox(props: Omit<SendBoxProps, DraftProps>) {
  const { content, setContent, atPath, setAtPath, uploadFile, sessions, setSessions } = useSendBoxDraft(
    props.conversationId,
  );
  const { enabled } = useCrossSessionMessageSetting();
  // Files and workspace items count as pending attachments; selected sessions do not.
  const hasPendingAttachments = atPath.length > 0 || uploadFile.length > 0;
  return (
    <SendBox
      {...props}
      value={content}
      onChange={setContent}
      hasPendingAttachments={hasPendingAttachments}
      selectedWorkspaceItems={atPath}
      onSelectedWorkspaceItemsChange={setAtPath}
      selectedSessions={sessions}
      onSelectedSessionsChange={setSessions}
      crossSessionEnabled={enabled}
    />
  );
}
