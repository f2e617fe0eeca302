/*
 * Fetches the bytes of a ready version and offers them as an object URL, with the text beside it
 * when the type is textual and the size allows. The result is held together with the key it was
 * loaded for, and a result under another key counts as loading. Each effect run owns its URL and
 * revokes it on cleanup.
 */
import { useEffect, useState } from 'react';
import { ipcBridge } from '../../../../common/api/ipc-bridge.ts';
import type { Artifact, ArtifactVersion } from '../../../../common/records/artifact.ts';
import { isTextArtifactVersion } from './versions.ts';

/**
 * 4,194,304 bytes; a file of exactly this size is still read as text, and a larger one gets a URL
 * without text.
 */
const MAX_TEXT_BYTES = 4 * 1024 * 1024;

export interface VersionOfArtifact {
  artifact: Artifact<'deliverable'>;
  version: ArtifactVersion;
}

type Content = { phase: 'loading' } | { phase: 'failed' } | { phase: 'loaded'; url: string; text?: string };

export type VersionContent = ReturnType<typeof useArtifactVersionContent>;

export function toVersionRef({ artifact, version }: VersionOfArtifact) {
  return { conversation_id: artifact.conversation_id, artifact_id: artifact.id, version_id: version.version_id };
}

/** Loads a version as soon as it is ready. */
export function useArtifactVersionContent(target: VersionOfArtifact) {
  const { conversation_id, artifact_id, version_id } = toVersionRef(target);
  const isReady = target.version.state === 'ready';
  const isText = isTextArtifactVersion(target.version);
  const [attempt, setAttempt] = useState(0);
  // The attempt is part of the key, so reload changes it and runs the effect again for the same
  // version.
  const key = `${artifact_id}:${version_id}:${isReady}:${attempt}`;
  const [held, setHeld] = useState<{ key: string; content: Content }>();

  useEffect(() => {
    if (!isReady) return;
    let isWanted = true;
    let url = '';
    async function load(): Promise<void> {
      const blob = await ipcBridge.conversation.artifactContent.invoke({ conversation_id, artifact_id, version_id });
      const text = isText && blob.size <= MAX_TEXT_BYTES ? await blob.text() : undefined;
      // The target may have changed during the awaits. Leaving before the URL is created means
      // that a late answer neither replaces newer content nor leaves a URL that nobody revokes.
      if (!isWanted) return;
      url = URL.createObjectURL(blob);
      setHeld({ key, content: { phase: 'loaded', url, text } });
    }
    load().catch(() => isWanted && setHeld({ key, content: { phase: 'failed' } }));
    return () => {
      isWanted = false;
      URL.revokeObjectURL(url);
      setHeld(undefined);
    };
  }, [conversation_id, artifact_id, version_id, isReady, isText, key]);

  // Comparing keys during render hides the old content at once, before the effect for the new
  // target has run.
  const content: Content = held?.key === key ? held.content : { phase: 'loading' };
  return {
    ...content,
    reload: () => setAttempt(attempt + 1),
    /** For a picture or a film that has arrived but cannot be shown. */
    markBroken: () => setHeld({ key, content: { phase: 'failed' } }),
  };
}
