/*
 * Lists the dictations still waiting for their text and tries to transcribe each of them again. A
 * row is driven by the stored `hasFailed`: while it is unset, an effect runs an attempt, a failure
 * sets it, and the retry button clears it, which starts the next attempt. A success puts the text
 * into the composer and forgets the dictation, as deleting the row does without the text.
 */
import { RotateCw, Trash2 } from 'lucide-react';
import { useEffect, useEffectEvent } from 'react';
import { useTranslation } from 'react-i18next';
import { confirmDelete } from '../../../base/forms/feedback.ts';
import { toast } from '../../../base/kit/index.ts';
import { IconButton } from '../../../base/widgets/IconButton.tsx';
import { Spinner } from '../../../base/widgets/Spinner.tsx';
import { classifySpeechError, describeSpeechError } from '../errors.ts';
import { changeDictation, forgetDictations, type KeptDictation } from '../kept-dictations.ts';
import { readSound } from '../recording/sound-store.ts';
import { createTranscriptInsertion } from '../recording/transcript.ts';
import { transcribeRecording } from '../recording/upload.ts';
import styles from './KeptDictationList.module.css';
import type { DictationProps } from './SpeechInputButton.tsx';
import { type ChangeText, useSettledChange } from './use-settled-change.ts';

const PATIENCE_MS = 2 * 60_000;

export function KeptDictationList({
  dictations,
  onChange,
  isHeld = false,
}: DictationProps & { dictations: KeptDictation[] }) {
  const change = useSettledChange(onChange, isHeld);
  return dictations.map((dictation) => <KeptRow key={dictation.id} dictation={dictation} change={change} />);
}

function KeptRow({ dictation, change }: { dictation: KeptDictation; change: ChangeText }) {
  const { t } = useTranslation(undefined, { keyPrefix: 'conversation.chat.speech' });
  // A second translator without the prefix, for the `common` texts and the error descriptions.
  const texts = useTranslation().t;
  const { id, place, hasFailed = false } = dictation;
  const forget = () => forgetDictations((one) => one.id === id);

  // An effect event sees the current props and translator without being a dependency, so a change
  // in these does not restart a running attempt.
  const tryAgain = useEffectEvent(async (signal: AbortSignal) => {
    try {
      const spoken = await transcribeRecording(await readSound(id), signal, () => {}, PATIENCE_MS);
      // An empty result is only warned about. The change below still runs, so such a dictation is
      // forgotten and not tried again.
      if (!spoken.trim()) toast.warning(t('emptyTranscript'));
      // Forgetting happens inside the change, not before it: while the composer is held, the
      // dictation stays kept until its text can really go in.
      change((text) => {
        forget();
        return createTranscriptInsertion(place).insertFinal(text, spoken);
      });
    } catch (error) {
      // Leaving the view is no failure. `hasFailed` stays unset, so the row tries again when it is
      // next mounted.
      if (signal.aborted) return;
      changeDictation(id, { hasFailed: true });
      toast.error(describeSpeechError(classifySpeechError(error), texts));
    }
  });
  useEffect(() => {
    // A failed dictation waits for the user; without this check each failure would lead straight
    // into another attempt.
    if (hasFailed) return;
    const leaving = new AbortController();
    void tryAgain(leaving.signal);
    return () => leaving.abort();
  }, [hasFailed]);

  return (
    <div className={styles.row} role="status">
      {!hasFailed && <Spinner size={14} />}
      <span className={styles.text}>{t(hasFailed ? 'kept' : 'keptTrying')}</span>
      {hasFailed && (
        <IconButton
          icon={RotateCw}
          size="small"
          label={texts('common.retry')}
          onClick={() => changeDictation(id, { hasFailed: false })}
        />
      )}
      <IconButton
        icon={Trash2}
        size="small"
        label={texts('common.delete')}
        onClick={() => confirmDelete({ name: t('kept'), question: t('keptDelete'), remove: async () => forget() })}
      />
    </div>
  );
}
