import { useEffect } from 'react';
import type { MediaKind } from '../../../../common/records/media.ts';
import { useStore } from '../../../base/react/store.ts';
import { MediaGenerationComposer } from '../../../features/media-composer/MediaGenerationComposer.tsx';
import { followFirstPrompt } from '../../../features/media-composer/move-draft.ts';
import { getFileRefPath } from '../../../state/files/file-ref.ts';
import { createMediaConversation } from '../send/media-conversation.ts';
import { changeDraft, draftStore } from './draft.ts';

type Choices = Parameters<typeof createMediaConversation>[0];

export function GuidMediaComposer({ kind, ...choices }: Choices & { kind: MediaKind }) {
  const { input, files } = useStore(draftStore);

  // The page's text is one, whichever composer shows it: it is kept, set aside and taken along in the same way.
  useEffect(
    () =>
      followFirstPrompt(kind, (prompt) => {
        if (prompt !== draftStore.get().input) changeDraft({ input: prompt });
      }),
    [kind],
  );
  return (
    <MediaGenerationComposer
      kind={kind}
      initialPrompt={input}
      initialFiles={files.map(getFileRefPath)}
      onCreate={(request) => createMediaConversation(choices, kind, request)}
    />
  );
}
