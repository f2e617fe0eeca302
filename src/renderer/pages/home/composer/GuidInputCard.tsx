import { clsx } from 'clsx';
import type { RefObject } from 'react';
import { useTranslation } from 'react-i18next';
import { toast } from '../../../base/kit/index.ts';
import { useStore } from '../../../base/react/store.ts';
import { useIsMobile } from '../../../base/viewport/layout-context.ts';
import { AgentModeSelector } from '../../../features/agent-options/AgentModeSelector.tsx';
import { GuidModelSelector } from '../../../features/agent-options/GuidModelSelector.tsx';
import { createFileSelector } from '../../../features/composer/attachments.ts';
import { ComposerPanel, SendButton } from '../../../features/composer/ComposerPanel.tsx';
import { SpeechInput } from '../../../features/speech/SpeechInput.tsx';
import { makeLocalFileRef, makeUploadFileRef } from '../../../state/files/file-ref.ts';
import { SkillPicker } from '../../../state/skills/SkillPicker.tsx';
import { UploadProgressList } from '../../../state/uploads/UploadProgressList.tsx';
import type { DroppedFileInfo } from '../../../state/uploads/upload-file.ts';
import { useIsUploading } from '../../../state/uploads/upload-tracker.ts';
import { useFileIntake } from '../../../state/uploads/use-file-intake.ts';
import type { GuidChoices } from '../choices/use-guid-choices.ts';
import { leavingDraftStore } from '../send/start-conversation.ts';
import { AttachedFiles } from './AttachedFiles.tsx';
import { attachFiles, changeDraft, draftStore } from './draft.ts';
import { GuidAddMenu } from './GuidAddMenu.tsx';
import styles from './GuidInputCard.module.css';
import { GuidText } from './GuidText.tsx';
import { GuidWorkspacePicker } from './GuidWorkspacePicker.tsx';

interface GuidInputCardProps {
  text: RefObject<HTMLTextAreaElement | null>;
  choices: GuidChoices;
  focusRequestKey: number;
  /** The message leaves in a moment. */
  isWaiting: boolean;
  hasAssistant: boolean;
  /** Absent when there is nobody to talk to. */
  onSend: (() => void) | undefined;
}

const fileSelector = createFileSelector((paths) => attachFiles(paths.map(makeLocalFileRef)));

const attachUploads = (files: DroppedFileInfo[]) => attachFiles(files.map(({ path }) => makeUploadFileRef(path)));

export function GuidInputCard({ text, choices, focusRequestKey, isWaiting, hasAssistant, onSend }: GuidInputCardProps) {
  const { t } = useTranslation();
  const isMobile = useIsMobile();
  const intakeProps = useFileIntake(undefined, attachUploads);
  const isSending = useStore(leavingDraftStore) !== undefined;
  // The message would leave without the files that are still on their way.
  const isUploading = useIsUploading('sendbox', null);
  const send = isUploading ? undefined : onSend;

  return (
    <div className={styles.card}>
      <ComposerPanel {...intakeProps}>
        <AttachedFiles />
        <GuidText
          ref={text}
          choices={choices}
          focusRequestKey={focusRequestKey}
          onBuiltinCommand={fileSelector.onSlashBuiltinCommand}
          onSend={() => (isUploading ? toast.info(t('common.fileAttach.uploading')) : send?.())}
        />
        <UploadProgressList source="sendbox" conversationId={null} />
        <div className={styles.row}>
          <GuidAddMenu choices={choices} onPickFiles={fileSelector.openFileSelector} onUploaded={attachUploads} />
          <AgentModeSelector
            backend={choices.backend}
            dynamicModes={choices.modes}
            initialMode={choices.mode}
            onModeSelect={choices.setMode}
          />
          <span className={styles.space} />
          {!isMobile && hasAssistant && (
            <GuidModelSelector
              models={choices.models}
              thoughtLevelOption={choices.thoughtLevel}
              onThoughtLevelSelect={choices.setThoughtLevel}
            />
          )}
          <SpeechInput onChange={(change) => changeDraft({ input: change(draftStore.get().input) })} />
          <SendButton
            label={t('common.send')}
            isBusy={isSending || isWaiting}
            disabled={!send}
            onClick={() => send?.()}
          />
        </div>
      </ComposerPanel>
      <div className={clsx(styles.row, styles.footer)}>
        <GuidWorkspacePicker />
        <SkillPicker skills={choices.skills} value={choices.skillNames} onChange={choices.setSkillNames} />
      </div>
    </div>
  );
}
