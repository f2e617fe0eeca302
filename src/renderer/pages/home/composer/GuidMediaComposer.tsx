import type { MediaKind } from '../../../../common/records/media.ts';
import { getSendBoxDraft } from '../../../features/composer/drafts.ts';
import { mergeSendFileRefs } from '../../../features/composer/send-files.ts';
import { MediaGenerationComposer } from '../../../features/media-composer/MediaGenerationComposer.tsx';
import { getFileRefPath } from '../../../state/files/file-ref.ts';
import type { NewChat } from '../new-chats.ts';
import { createMediaConversation } from '../send/media-conversation.ts';

type Choices = Parameters<typeof createMediaConversation>[1];

export function GuidMediaComposer({ chat, kind, ...choices }: Choices & { chat: NewChat; kind: MediaKind }) {
  const { uploadFile, atPath } = getSendBoxDraft(chat.id);
  return (
    <MediaGenerationComposer
      kind={kind}
      draftKey={chat.id}
      initialFiles={mergeSendFileRefs(uploadFile, atPath).map(getFileRefPath)}
      onCreate={(request) => createMediaConversation(chat, choices, kind, request)}
    />
  );
}
