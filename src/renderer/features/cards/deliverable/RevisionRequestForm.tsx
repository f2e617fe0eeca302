import { clsx } from 'clsx';
import { useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { createKeeper } from '../../../base/forms/unsaved.ts';
import { Button, Input } from '../../../base/kit/index.ts';
import { type NamedOrder, nameOrder } from '../../../base/transport/name-order.ts';
import { useConversationRuntimeView } from '../../../state/conversations/runtime-gate.ts';
import { takesMidturnMessages } from '../../../state/conversations/runtime-view.ts';
import { postMessage } from '../../../state/conversations/turn-requests.ts';
import card from '../parts/card.module.css';
import { Note } from '../parts/marks.tsx';
import styles from './deliverable.module.css';
import { toVersionRef, type VersionOfArtifact } from './use-version-content.ts';
import { ArtifactVersionPreview } from './VersionPreview.tsx';

const FAILURE_REASON = 'artifact_revision_send_failed';
const unsent = createKeeper<string>();

/** Asks the agent to change one version. */
export function RevisionRequestForm({ onSent, ...target }: VersionOfArtifact & { onSent(): void }) {
  const { t } = useTranslation();
  const { conversation_id, ...reference } = toVersionRef(target);
  const gate = useConversationRuntimeView(conversation_id);
  const key = JSON.stringify([conversation_id, reference]);
  const [text, setText] = useState(() => unsent.get(key) ?? '');
  const [phase, setPhase] = useState<'editing' | 'sending' | 'failed'>('editing');
  const lastTry = useRef<NamedOrder>(undefined);
  const takesChanges = gate.canSendMessage && (!gate.isProcessing || takesMidturnMessages(gate));
  const { title, versions } = target.artifact.payload;

  async function send(): Promise<void> {
    setPhase('sending');
    const input = text.trim();
    lastTry.current = nameOrder(input, lastTry.current);
    const { id: msg_id } = lastTry.current;
    try {
      await postMessage({ conversation_id, input, artifact_references: [reference], msg_id }, FAILURE_REASON);
      unsent.forget(key);
      onSent();
    } catch {
      setPhase('failed');
    }
  }

  return (
    <div className={clsx(card.stack, styles.form)}>
      <p className={card.secondary}>
        <bdi>{title}</bdi> · {t('conversation.taskSurface.version', { number: versions.indexOf(target.version) + 1 })}
      </p>
      <ArtifactVersionPreview {...target} />
      <Input.TextArea
        autoFocus
        autoSize={{ minRows: 3, maxRows: 8 }}
        aria-label={t('conversation.taskSurface.modifyPrompt')}
        placeholder={t('conversation.taskSurface.modifyPrompt')}
        disabled={phase === 'sending'}
        value={text}
        onChange={({ target: { value } }) => {
          setText(value);
          if (value.trim()) unsent.set(key, value);
          else unsent.forget(key);
        }}
      />
      {!takesChanges && phase !== 'sending' && <Note tone="info">{t('conversation.taskSurface.modifyWaiting')}</Note>}
      {phase === 'failed' && <Note tone="error">{t('conversation.taskSurface.modifyFailed')}</Note>}
      <Button
        type="primary"
        className={styles.send}
        disabled={!gate.hydrated || !takesChanges || !text.trim()}
        loading={phase === 'sending'}
        onClick={send}
      >
        {t('conversation.taskSurface.sendModification')}
      </Button>
    </div>
  );
}
