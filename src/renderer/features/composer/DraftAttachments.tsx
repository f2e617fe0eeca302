import { Folder, X } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import type { Conversation } from '../../../common/records/conversation.ts';
import { EllipsisText } from '../../base/widgets/EllipsisText.tsx';
import { IconButton } from '../../base/widgets/IconButton.tsx';
import { useConversationContext } from '../../state/conversations/conversation-context.ts';
import { eventBus } from '../../state/events/event-bus.ts';
import { FilePreview } from '../../state/files/FilePreview.tsx';
import { AUDIO_EXTENSIONS, getExtensionWithDot, IMAGE_EXTENSIONS } from '../../state/files/file-names.ts';
import { getSelectedFileKey, type SelectedFile, type SelectedFileItem } from '../../state/files/selected-file.ts';
import styles from './DraftAttachments.module.css';
import { removeDraftAttachments, updateSendBoxDraft, useSendBoxDraft } from './drafts.ts';
import { removeFileMentions } from './mention-tokens.ts';
import { getMatchKeys } from './mentions/file-ledger.ts';

type PromptCapability = NonNullable<Conversation['prompt_capability']>;

/** The files of a conversation's draft, for the composer's `prefix`. */
export function DraftAttachments(props: { conversationId: string; promptCapability?: PromptCapability }) {
  const { conversationId, promptCapability } = props;
  const { t } = useTranslation();
  const type = useConversationContext()?.type ?? 'acp';
  const { atPath, uploadFile } = useSendBoxDraft(conversationId);
  if (atPath.length === 0 && uploadFile.length === 0) return null;
  const hintFor = (path: string) =>
    promptCapability && goesAsPath(path, promptCapability) ? t('conversation.sendbox.mediaPathFallback') : undefined;

  function remove(item: SelectedFileItem): void {
    // The chat's own listener takes this list into the draft.
    eventBus.emit(
      `${type}.selected.file`,
      atPath.filter((other) => other !== item),
      conversationId,
    );
    // A mention that stayed would attach it again.
    updateSendBoxDraft(conversationId, ({ content }) => ({ content: removeFileMentions(content, getMatchKeys(item)) }));
  }

  return (
    <div className={styles.chips}>
      {atPath
        .filter((item) => !isFolder(item))
        .map((item) => (
          <FilePreview
            key={getSelectedFileKey(item)}
            path={typeof item === 'string' ? item : item.path}
            file={typeof item === 'string' ? undefined : item.chatRef}
            onRemove={() => remove(item)}
          />
        ))}
      {atPath.filter(isFolder).map((folder, index) => (
        <span key={getSelectedFileKey(folder)} className={styles.folder} data-testid={`${type}-folder-tag-${index}`}>
          <Folder size={14} aria-hidden />
          <EllipsisText dir="ltr">{folder.name || folder.path}</EllipsisText>
          <IconButton
            icon={X}
            size="small"
            label={`${t('common.remove')} ${folder.name}`}
            onClick={() => remove(folder)}
          />
        </span>
      ))}
      {uploadFile.map((path) => (
        <FilePreview
          key={path}
          path={path}
          hint={hintFor(path)}
          onRemove={() => removeDraftAttachments(conversationId, { atPath: [], uploadFile: [path] })}
        />
      ))}
    </div>
  );
}

function isFolder(item: SelectedFileItem): item is SelectedFile & { isFile: false } {
  return typeof item !== 'string' && !item.isFile;
}

/** A picture or a sound that the agent cannot take as such. */
function goesAsPath(path: string, { image, audio }: PromptCapability): boolean {
  const extension = getExtensionWithDot(path);
  const isImage = extension !== '.svg' && IMAGE_EXTENSIONS.includes(extension);
  return (isImage && !image) || (AUDIO_EXTENSIONS.includes(extension) && !audio);
}
