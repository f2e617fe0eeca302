/*
 * Gives a card its actions on one version: show it in the preview, download it, open it in the
 * system, or adopt it. Each returned action goes through run, which keeps the busy flag and turns
 * an error into a key for the card to explain. Adopting also writes the artifact from the reply
 * into the shared conversation artifacts, and a failure of any action refreshes them.
 */
import { useState } from 'react';
import { ipcBridge } from '../../../../common/api/ipc-bridge.ts';
import { isBackendHttpError } from '../../../../common/backend-client/error.ts';
import { downloadBlob } from '../../../base/platform/download.ts';
import { makeLocalFileRef } from '../../../state/files/file-ref.ts';
import { mayBeProgram } from '../../../state/files/program-files.ts';
import { useConversationArtifacts } from '../../../state/messages/ConversationArtifactsProvider.tsx';
import { getFileExtension } from '../../../state/preview-tabs/file-types.ts';
import { openFileInPreview } from '../../../state/preview-tabs/open-file.ts';
import { toVersionRef, type VersionOfArtifact } from './use-version-content.ts';
import { artifactContentType } from './versions.ts';

type FailureKey = 'previewFailed' | 'conflict' | 'adoptFailed' | 'downloadFailed';

/** What a card can do with a version, one thing at a time. A failure stands until the next attempt. */
export function useDeliverableActions(target: VersionOfArtifact) {
  const { upsertArtifact, refresh } = useConversationArtifacts();
  const [isBusy, setBusy] = useState(false);
  const [failure, setFailure] = useState<FailureKey>();
  const { conversation_id, artifact_id, version_id } = toVersionRef(target);
  const { file_name, file_path } = target.version;
  const { artifactContent, adoptArtifactVersion } = ipcBridge.conversation;

  // Errors from the action end here, so a caller learns of them through `failure` and not through
  // a rejected promise. The old failure is cleared first, so that it does not stand beside a new
  // attempt.
  async function run(action: () => Promise<void>, explain: (error: unknown) => FailureKey): Promise<void> {
    setBusy(true);
    setFailure(undefined);
    try {
      await action();
    } catch (error) {
      // Set ahead of the refresh, so the reason is already known while the artifacts are being
      // fetched again.
      setFailure(explain(error));
      // What the card shows may be the reason.
      await refresh();
    }
    setBusy(false);
  }

  // The content is awaited inside this function, so a failed fetch rejects here and run reports it
  // as downloadFailed.
  const download = async () => downloadBlob(await artifactContent.invoke(toVersionRef(target)), file_name);
  // An agent chose the file, and the system would run a program: that is only shown in its folder.
  const openInSystem = () =>
    mayBeProgram(file_path)
      ? ipcBridge.shell.showItemInFolder.invoke(file_path)
      : ipcBridge.fs.openSystem.invoke({ file: makeLocalFileRef(file_path) });
  const viewDetails = () =>
    openFileInPreview(artifactContentType(target.version), {
      title: target.artifact.payload.title,
      file_name,
      file_path,
      fileRef: makeLocalFileRef(file_path),
      language: getFileExtension(file_name),
      editable: false,
    });

  async function adopt(): Promise<void> {
    // The revision is the one this card was drawn from. If the backend answers 409, the failure
    // becomes a conflict, and the refresh in run fetches the artifacts again before another try.
    const choice = { adopted_version_id: version_id, expected_revision: target.artifact.payload.revision };
    upsertArtifact(await adoptArtifactVersion.invoke({ conversation_id, artifact_id, ...choice }));
  }

  return {
    isBusy,
    failure,
    viewDetails: () => run(viewDetails, () => 'previewFailed'),
    download: () => run(download, () => 'downloadFailed'),
    // Shares its failure key with viewDetails, so the two cannot be told apart by `failure` alone.
    openInSystem: () => run(openInSystem, () => 'previewFailed'),
    adopt: () =>
      run(adopt, (error) => (isBackendHttpError(error) && error.status === 409 ? 'conflict' : 'adoptFailed')),
  };
}
