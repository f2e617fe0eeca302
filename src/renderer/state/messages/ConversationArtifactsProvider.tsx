/*
 * Gives the views inside it one artifact store per conversation, with hooks to read and change it.
 * A new id makes a new store, which effects then feed from the live stream and from a full load at
 * the start and after each reconnect.
 */
import { createContext, type PropsWithChildren, use, useEffect, useMemo } from 'react';
import { ipcBridge } from '../../../common/api/ipc-bridge.ts';
import { useStore } from '../../base/react/store.ts';
import { createArtifactStore } from './artifact-store.ts';

/**
 * Outside a provider the hooks get this store, whose load finds nothing.
 */
const ArtifactsContext = createContext(createArtifactStore('', async () => []));

type Props = PropsWithChildren<{ conversation_id: string }>;

/** Loads a conversation's deliverables, triggers and skill suggestions, and keeps them current. */
export function ConversationArtifactsProvider({ conversation_id, children }: Props) {
  const store = useMemo(
    () => createArtifactStore(conversation_id, () => ipcBridge.conversation.listArtifacts.invoke({ conversation_id })),
    [conversation_id],
  );
  // Stands ahead of the loading effect, because effects run in order: what streams in during the
  // first load is kept.
  useEffect(() => ipcBridge.conversation.artifactStream.on(store.upsertArtifact), [store]);
  useEffect(() => {
    void store.refresh();
    return ipcBridge.realtime.reconnected.on(() => void store.refresh());
  }, [store]);

  return <ArtifactsContext value={store}>{children}</ArtifactsContext>;
}

/** `artifacts` and `loadError`, with `upsertArtifact`, `updateArtifactStatus` and `refresh`. */
export function useConversationArtifacts() {
  const { state, ...actions } = use(ArtifactsContext);
  return { ...useStore(state), ...actions };
}

export const useArtifactList = () => useStore(use(ArtifactsContext).state, ({ artifacts }) => artifacts);

export const useUpdateArtifactStatus = () => use(ArtifactsContext).updateArtifactStatus;
