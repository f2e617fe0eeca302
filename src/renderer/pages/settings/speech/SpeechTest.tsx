import { useEffect, useEffectEvent, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { Alert, Button } from '../../../base/kit/index.ts';
import { describeSpeechError } from '../../../features/speech/errors.ts';
import { pickAudioFile, useSpeechInput } from '../../../features/speech/use-speech-input.ts';
import styles from './speech.module.css';

const TEST_RECORDING_MS = 5000;

/** `prepare` stores the settings, and resolves to whether they can be tried. */
export function SpeechTest({ prepare }: { prepare(): Promise<boolean> }) {
  const { t, i18n } = useTranslation();
  const [result, setResult] = useState<{ text: string; elapsedMs: number }>();
  const waitingSince = useRef(0);
  const speech = useSpeechInput({
    onTranscript: (text) => setResult({ text, elapsedMs: Date.now() - waitingSince.current }),
  });
  const { status, error, availability } = speech;

  const stop = useEffectEvent(speech.stopRecording);
  useEffect(() => {
    if (status === 'transcribing') waitingSince.current = Date.now();
    if (status !== 'recording') return;
    const timer = setTimeout(() => stop(), TEST_RECORDING_MS);
    return () => clearTimeout(timer);
  }, [status]);

  async function begin(): Promise<void> {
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
  const seconds = result && (result.elapsedMs / 1000).toLocaleString(i18n.language, { maximumFractionDigits: 1 });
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
          title={`${t('settings.speechToTextTestResult')} · ${t('settings.speechToTextTestElapsed', { seconds })}`}
          description={<bdi>{result.text}</bdi>}
        />
      )}
    </div>
  );
}
