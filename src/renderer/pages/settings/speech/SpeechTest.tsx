import { useEffect, useEffectEvent, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { Alert, Button } from '../../../base/kit/index.ts';
import { formatNumber } from '../../../base/language/format.ts';
import { describeSpeechError } from '../../../features/speech/errors.ts';
import { pickAudioFile, useSpeechInput } from '../../../features/speech/use-speech-input.ts';
import styles from './speech.module.css';

const TEST_RECORDING_MS = 5000;
const ONE_DECIMAL = { minimumFractionDigits: 1, maximumFractionDigits: 1 };

/** `prepare` stores the settings, and resolves to whether they can be tried. */
export function SpeechTest({ prepare }: { prepare(): Promise<boolean> }) {
  const { t, i18n } = useTranslation();
  const [result, setResult] = useState<{ text: string; elapsedMs: number }>();
  const startedAt = useRef(0);
  const speech = useSpeechInput({
    onTranscript: (text) => setResult({ text, elapsedMs: Date.now() - startedAt.current }),
  });
  const { status, error, availability } = speech;

  const stop = useEffectEvent(speech.stopRecording);
  useEffect(() => {
    if (status !== 'recording') return;
    const timer = setTimeout(() => stop(), TEST_RECORDING_MS);
    return () => clearTimeout(timer);
  }, [status]);

  async function begin(): Promise<void> {
    startedAt.current = Date.now();
    setResult(undefined);
    speech.clearError();
    if (!(await prepare())) return;
    if (availability === 'record') speech.startRecording();
    else pickAudioFile(speech.transcribeFile);
  }

  const idleNote = availability === 'file' && 'settings.speechToTextTestUploadHint';
  const noteKey = {
    recording: 'settings.speechToTextTestRecording',
    transcribing: 'settings.speechToTextTestTranscribing',
    idle: idleNote,
    error: idleNote,
  }[status];
  const seconds = result && formatNumber(result.elapsedMs / 1000, i18n.language, ONE_DECIMAL);
  return (
    <div className={styles.test}>
      <div className={styles.line}>
        <Button loading={status === 'transcribing'} onClick={status === 'recording' ? speech.stopRecording : begin}>
          {t(status === 'recording' ? 'settings.speechToTextTestStop' : 'settings.speechToTextTest')}
        </Button>
        <span className={styles.note} role="status">
          {noteKey && t(noteKey)}
        </span>
      </div>
      {error && <Alert type="error" title={<bdi>{describeSpeechError(error, t)}</bdi>} />}
      {result && (
        <Alert
          type="success"
          title={
            <>
              {t('settings.speechToTextTestResult')} ({t('settings.speechToTextTestElapsed', { seconds })}):{' '}
              <bdi>{result.text}</bdi>
            </>
          }
        />
      )}
    </div>
  );
}
