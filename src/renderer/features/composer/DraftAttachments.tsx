import { useTranslation } from 'react-i18next';
import type { Conversation } from '../../../common/records/conversation.ts';
import { FilePreview } from '../../state/files/FilePreview.tsx';
import { AUDIO_EXTENSIONS, getExtensionWithDot, IMAGE_EXTENSIONS } from '../../state/files/file-names.ts';
import { getSelectedFileKey } from '../../state/files/selected-file.ts';
import styles from './DraftAttachments.module.css';
import { removeDraftAttachments, useSendBoxDraft } from './drafts.ts';

type PromptCapability = NonNullable<Conversation['prompt_capability']>;

/** The files of a conversation's draft, for the composer's `prefix`. */
export function DraftAttachments(props: { conversationId: string; promptCapability?: PromptCapability }) {
  const { conversationId, promptCapability } = props;
  const { t } = useTranslation();
  const { atPath, uploadFile } = useSendBoxDraft(conversationId);
  if (atPath.length === 0 && uploadFile.length === 0) return null;
  const hintFor = (path: string) =>
    promptCapability && goesAsPath(path, promptCapability) ? t('conversation.sendbox.mediaPathFallback') : undefined;

  return (
    <div className={styles.chips}>
      {atPath.map((item) => (
        <FilePreview
          key={getSelectedFileKey(item)}
          path={typeof item === 'string' ? item : item.path}
          onRemove={() => removeDraftAttachments(conversationId, { atPath: [item], uploadFile: [] })}
        />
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

/** A picture or a sound that the agent cannot take as such. */
function goesAsPath(path: string, { image, audio }: PromptCapability): boolean {
  const extension = getExtensionWithDot(path);
  const isImage = extension !== '.svg' && IMAGE_EXTENSIONS.includes(extension);
  return (isImage && !image) || (AUDIO_EXTENSIONS.includes(extension) && !audio);
}
