import { useTranslation } from 'react-i18next';
import { LazyBoundary, lazyView } from '../../base/react/lazy-view.ts';
import type { ArtifactItem, DisplayFlags, DisplayItem, OutputEntry } from '../../state/messages/display-item.ts';
import { ActivityGroup } from './activity/ActivityGroup.tsx';
import { ThinkingMessage } from './activity/ThinkingMessage.tsx';
import { FileChangesList } from './changes/FileChangesList.tsx';
import { CardBoundary } from './parts/CardBoundary.tsx';
import { AcpPermissionCard, ToolPermissionCard } from './requests/permission-cards.tsx';
import { QuestionCard } from './requests/QuestionCard.tsx';
import { CronTriggerCard } from './schedules/CronTriggerCard.tsx';
import { SkillSuggestCard } from './schedules/SkillSuggestCard.tsx';
import { MessageAcpTerminalOutput } from './terminal/MessageAcpTerminalOutput.tsx';
import { MessageText } from './text/MessageText.tsx';
import { AgentStatusCard } from './tips/AgentStatusCard.tsx';
import { MessageTips } from './tips/MessageTips.tsx';
import { MessageAcpToolCall } from './tools/MessageAcpToolCall.tsx';
import { ToolCallCard } from './tools/ToolCallCard.tsx';
import { ToolGroupCard } from './tools/ToolGroupCard.tsx';

const DeliverableCard = lazyView(() => import('./deliverable/DeliverableCard.tsx'), 'DeliverableCard');
const MediaGenerationCard = lazyView(() => import('./media/MediaGenerationCard.tsx'), 'MediaGenerationCard');
const ImageOutputGroup = lazyView(() => import('./media/ImageOutputGroup.tsx'), 'ImageOutputGroup');

export interface MessageCardProps extends DisplayFlags {
  item: DisplayItem;
  /** The row that a jump has led to, when this item holds it. */
  highlightedMessageId?: string;
  /** To be called when the user unfolds something, so that the list stops following the stream. */
  onInspect(): void;
}

/**
 * Draws one item of the message list. The list gives it a row with the column's width, the DOM id, the spacing and
 * the highlight; the row is a flex line that puts the user's cards at its end. State that must outlast scrolling
 * belongs in `createKeptState`.
 */
export function MessageCard(props: MessageCardProps) {
  return (
    <CardBoundary subject={props.item}>
      <Card {...props} />
    </CardBoundary>
  );
}

function Card({ item, onInspect, ...flags }: MessageCardProps) {
  switch (item.type) {
    case 'text':
      return <MessageText message={item} {...flags} />;
    case 'tool_summary':
      return <ActivityGroup messages={item.messages} onInspect={onInspect} {...flags} />;
    case 'file_summary':
      return <FileChangesList id={item.id} changes={item.diffs} onInspect={onInspect} />;
    case 'artifact':
    case 'media_generation':
    case 'image_output_group':
      return <LazyBoundary>{renderOutput(item)}</LazyBoundary>;
    case 'tips':
      return <MessageTips message={item} />;
    case 'agent_status':
      return <AgentStatusCard message={item} />;
    case 'permission':
      return <ToolPermissionCard message={item} />;
    case 'acp_permission':
      return <AcpPermissionCard message={item} />;
    case 'ask':
      return <QuestionCard message={item} />;
    case 'acp_terminal_output':
      return <MessageAcpTerminalOutput message={item} />;
    case 'acp_tool_call':
      return <MessageAcpToolCall message={item} onInspect={onInspect} />;
    case 'tool_call':
      return <ToolCallCard message={item} />;
    case 'tool_group':
      return <ToolGroupCard message={item} />;
    case 'thinking':
      return <ThinkingMessage message={item} />;
    case 'plan':
    case 'available_commands':
      return null;
    default:
      // A later version of the application may have stored it.
      return <UnknownKind />;
  }
}

function renderOutput(entry: OutputEntry) {
  if (entry.type === 'artifact') return <ArtifactCard {...entry} />;
  if (entry.type === 'media_generation') return <MediaGenerationCard entry={entry} />;
  return <ImageOutputGroup entry={entry} renderEntry={renderOutput} />;
}

function ArtifactCard({ artifact, interrupted, versionId }: ArtifactItem) {
  switch (artifact.kind) {
    case 'cron_trigger':
      return <CronTriggerCard artifact={artifact} />;
    case 'skill_suggest':
      return <SkillSuggestCard artifact={artifact} />;
    case 'deliverable':
      return <DeliverableCard artifact={artifact} interrupted={interrupted} versionId={versionId} />;
  }
}

function UnknownKind() {
  const { t } = useTranslation();
  return <p>{t('messages.unknownMessageType', { type: 'unknown' })}</p>;
}
