import { clsx } from 'clsx';
import { useMemo } from 'react';
import { useTranslation } from 'react-i18next';
import { toast } from '../../../base/kit/index.ts';
import { useIsMobile } from '../../../base/viewport/layout-context.ts';
import { AgentModeSelector } from '../../../features/agent-options/AgentModeSelector.tsx';
import { GuidModelSelector } from '../../../features/agent-options/GuidModelSelector.tsx';
import { createSendBoxAttachments } from '../../../features/composer/attachments.ts';
import { ComposerPanel, SendButton } from '../../../features/composer/ComposerPanel.tsx';
import { updateSendBoxDraft } from '../../../features/composer/drafts.ts';
import { KeptDictations } from '../../../features/speech/KeptDictations.tsx';
import { type DictationProps, SpeechInput } from '../../../features/speech/SpeechInput.tsx';
import { SkillPicker } from '../../../state/skills/SkillPicker.tsx';
import { UploadProgressList } from '../../../state/uploads/UploadProgressList.tsx';
import { useIsUploading } from '../../../state/uploads/upload-tracker.ts';
import { useFileIntake } from '../../../state/uploads/use-file-intake.ts';
import type { GuidChoices } from '../choices/use-guid-choices.ts';
import type { NewChat } from '../new-chats.ts';
import { AttachedFiles } from './AttachedFiles.tsx';
import { GuidAddMenu } from './GuidAddMenu.tsx';
import styles from './GuidInputCard.module.css';
import { GuidText } from './GuidText.tsx';
import { GuidWorkspacePicker } from './GuidWorkspacePicker.tsx';

interface GuidInputCardProps {
  chat: NewChat;
  choices: GuidChoices;
  hasAssistant: boolean;
  /** Absent when there is nobody to talk to. */
  onSend: (() => void) | undefined;
}

export function GuidInputCard({ chat, choices, hasAssistant, onSend }: GuidInputCardProps) {
  const { t } = useTranslation();
  const isMobile = useIsMobile();
  const attachments = useMemo(() => createSendBoxAttachments(chat.id), [chat.id]);
  const intakeProps = useFileIntake(chat.id, attachments.handleFilesAdded);
  // The message would leave without the files that are still on their way.
  const isUploading = useIsUploading('sendbox', chat.id);
  const send = isUploading ? undefined : onSend;

  const dictationProps: DictationProps = {
    chatId: chat.id,
    onChange: (change) => updateSendBoxDraft(chat.id, ({ content }) => ({ content: change(content) })),
  };

  return (
    <div className={styles.card}>
      <ComposerPanel {...intakeProps}>
        <AttachedFiles chatId={chat.id} />
        <GuidText
          chatId={chat.id}
          choices={choices}
          onBuiltinCommand={attachments.onSlashBuiltinCommand}
          onSend={() => (isUploading ? toast.info(t('common.fileAttach.uploading')) : send?.())}
        />
        <UploadProgressList source="sendbox" conversationId={chat.id} />
        <KeptDictations {...dictationProps} />
        <div className={styles.row}>
          <GuidAddMenu
            conversationId={chat.id}
            choices={choices}
            onPickFiles={attachments.openFileSelector}
            onUploaded={attachments.handleFilesAdded}
          />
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
          <SpeechInput key={chat.id} {...dictationProps} />
          <SendButton
            label={t('common.send')}
            isBusy={chat.sent !== undefined}
            disabled={!send}
            onClick={() => send?.()}
          />
        </div>
      </ComposerPanel>
      <div className={clsx(styles.row, styles.footer)}>
        <GuidWorkspacePicker chat={chat} />
        <SkillPicker skills={choices.skills} value={choices.skillNames} onChange={choices.setSkillNames} />
      </div>
    </div>
  );
}
