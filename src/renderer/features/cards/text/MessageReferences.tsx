/*
 * Draws the conversation chips and file previews that belong to a text message. The sender and the
 * mentioned conversations share one kind of chip: a click looks the conversation up again and
 * announces it on the event bus, addressed to the current conversation. With the cross-session
 * setting off, the same chips are plain labels. File paths are resolved against the workspace from
 * the conversation context before they are previewed.
 */
import { clsx } from 'clsx';
import { useTransition } from 'react';
import { useTranslation } from 'react-i18next';
import { ipcBridge } from '../../../../common/api/ipc-bridge.ts';
import { toast } from '../../../base/kit/index.ts';
import { useConversationContext } from '../../../state/conversations/conversation-context.ts';
import { eventBus } from '../../../state/events/event-bus.ts';
import { FilePreview } from '../../../state/files/FilePreview.tsx';
import { resolveWorkspaceFilePath } from '../../../state/files/workspace-path.ts';
import { useCrossSessionMessageSetting } from '../../../state/settings/cross-session-setting.ts';
import card from '../parts/card.module.css';
import { HorizontalScroll } from '../parts/HorizontalScroll.tsx';
import { Label } from '../parts/marks.tsx';
import styles from './MessageText.module.css';
import type { ShownText } from './read-text.ts';

/** What a user's message points to: the conversation it came from, those it mentions, and its files. */
export function MessageReferences({ conversationId, source, sessions, files }: ShownText & { conversationId: string }) {
  const { t } = useTranslation();
  // May be undefined, and the paths are then resolved without a workspace. The Set below drops
  // repeated paths, which would otherwise give two previews the same React key.
  const workspace = useConversationContext()?.workspace;
  // A sender without a name is shown by its id. With no source at all the empty string goes
  // unused, as the chip is not drawn.
  const senderName = source?.fromName || source?.fromId || '';
  return (
    <>
      {source && (
        <div className={clsx(card.actions, styles.references)}>
          <MentionableConversation
            currentId={conversationId}
            id={source.fromId}
            name={senderName}
            label={t('conversation.crossSession.fromBadge', { name: senderName })}
          />
          {source.workspace && source.workspace !== 'same' && (
            <Label title={source.workspace}>{t('conversation.crossSession.otherWorkspace')}</Label>
          )}
        </div>
      )}
      {sessions.length > 0 && (
        <div className={clsx(card.actions, styles.references)}>
          {sessions.map(({ id, name, workspace: title }) => (
            <MentionableConversation key={id} currentId={conversationId} label={`@@${name}`} {...{ id, name, title }} />
          ))}
        </div>
      )}
      {files.length > 0 && (
        <HorizontalScroll>
          {[...new Set(files)].map((path) => (
            <FilePreview key={path} path={resolveWorkspaceFilePath(path, workspace)} />
          ))}
        </HorizontalScroll>
      )}
    </>
  );
}

interface MentionableConversationProps {
  currentId: string;
  id: string;
  name: string;
  label: string;
  /**
   * Reaches the plain chip only, since the button uses its tooltip for the hint. For a mention it
   * holds the workspace.
   */
  title?: string;
}

function MentionableConversation({ currentId, id, name, label, title }: MentionableConversationProps) {
  const { t } = useTranslation();
  const { enabled } = useCrossSessionMessageSetting();
  // Pending from the click until the lookup settles. The button is marked busy but not disabled,
  // so its onClick checks this flag to keep a second click from mentioning the conversation twice.
  const [isPending, start] = useTransition();

  /** The conversation may have been renamed or deleted since. */
  async function mention(): Promise<void> {
    // A rejection that escaped from the transition would go to the nearest error boundary; caught
    // here, it ends as a warning.
    try {
      const { items } = await ipcBridge.sessionMention.list.invoke({
        current_conversation_id: currentId,
        id,
        limit: 1,
      });
      // An empty list leaves found undefined and brings the "unavailable" warning, while a failed
      // request brings another one. The event carries the name just found, not the one stored in
      // the message.
      const [found] = items;
      if (found) eventBus.emit('sendbox.mention.session', { id: found.id, name: found.name }, currentId);
      else toast.warning(t('conversation.crossSession.mentionUnavailable'));
    } catch {
      toast.warning(t('conversation.crossSession.mentionFailed'));
    }
  }

  if (!enabled) {
    return (
      <span className={styles.chip} title={title} dir="auto">
        {label}
      </span>
    );
  }
  return (
    <button
      type="button"
      className={styles.chip}
      dir="auto"
      aria-label={t('conversation.crossSession.mentionAgain', { name })}
      aria-busy={isPending}
      title={t('conversation.crossSession.mentionAgainHint')}
      onClick={() => isPending || start(mention)}
    >
      {label}
    </button>
  );
}
