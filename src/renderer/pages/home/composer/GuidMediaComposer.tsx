import type { MediaKind } from '../../../../common/records/media.ts';
import { useStore } from '../../../base/react/store.ts';
import { MediaGenerationComposer } from '../../../features/media-composer/MediaGenerationComposer.tsx';
import { getFileRefPath } from '../../../state/files/file-ref.ts';
import { createMediaConversation } from '../send/media-conversation.ts';
import { draftStore } from './draft.ts';

type Choices = Parameters<typeof createMediaConversation>[0];

export function GuidMediaComposer({ kind, ...choices }: Choices & { kind: MediaKind }) {
  const { input, files } = useStore(draftStore);
  return (
    <MediaGenerationComposer
      kind={kind}
      initialPrompt={input}
      initialFiles={files.map(getFileRefPath)}
      onCreate={(request) => createMediaConversation(choices, kind, request)}
    />
  );
}
