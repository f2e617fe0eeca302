import { useEffect, useEffectEvent } from 'react';
import type { MediaKind, MediaRequest } from '../../../common/records/media.ts';
import { PromptPanel } from './composer/PromptPanel.tsx';
import { addReferences, importReferences } from './composer/references.ts';
import { changeMediaDraft, getMediaDraft } from './draft.ts';
import { MediaConversation } from './jobs/MediaConversation.tsx';

interface StartProps {
  kind: MediaKind;
  /** The id that the conversation gets. */
  draftKey: string;
  initialFiles?: readonly string[];
  onCreate(request: MediaRequest): Promise<unknown>;
}

/** With `onCreate` it hands its request over. In a conversation it generates by itself, and lists the jobs. */
export function MediaGenerationComposer(props: StartProps | { kind: MediaKind; conversationId: string }) {
  return 'onCreate' in props ? <FirstPrompt {...props} /> : <MediaConversation {...props} />;
}

function FirstPrompt({ kind, draftKey, initialFiles = [], onCreate }: StartProps) {
  const attachFirstFiles = useEffectEvent(async () => {
    const { takenFiles } = getMediaDraft(draftKey);
    addReferences(draftKey, await importReferences(initialFiles.filter((path) => !takenFiles.includes(path))));
    changeMediaDraft(draftKey, { takenFiles: [...initialFiles] });
  });
  useEffect(() => void attachFirstFiles(), []);

  return <PromptPanel kind={kind} draftKey={draftKey} onGenerate={onCreate} />;
}
