/*
 * Provides the microphone button and ties a recording to the composer's text. `Dictation` looks
 * after the text: each start gets a new dictation object, which keeps the sound and turns live and
 * final transcripts into text changes. `SpeechInputButton` looks after the control: the status
 * from `useSpeechInput` decides what a click does and what is shown. `onStart` has to come before
 * the recording or file is started, as the later callbacks write to whichever dictation is
 * current.
 */
import { clsx } from 'clsx';
import { Mic, Square } from 'lucide-react';
import { useEffect, useEffectEvent, useRef } from 'react';
import { useTranslation } from 'react-i18next';
import { toast } from '../../../base/kit/index.ts';
import { IconButton } from '../../../base/widgets/IconButton.tsx';
import { describeSpeechError, type SpeechError } from '../errors.ts';
import { pickAudioFile, type SpeechCallbacks, useSpeechInput } from '../use-speech-input.ts';
import { beginDictation } from './begin-dictation.ts';
import styles from './SpeechInputButton.module.css';
import { type ChangeText, useSettledChange } from './use-settled-change.ts';
import { PANEL, useSpeechShortcut } from './use-speech-shortcut.ts';

export interface DictationProps {
  chatId: string;
  onChange: ChangeText;
  /** The text is being sent: what is heard meanwhile joins it only when that is settled. */
  isHeld?: boolean;
}

export function Dictation({ chatId, onChange, isHeld = false }: DictationProps) {
  // Held in a ref so that the callbacks reach the dictation of the latest start without waiting
  // for a render.
  const current = useRef(beginDictation(chatId));
  const change = useSettledChange(onChange, isHeld);

  // An end without an error passes `forget` itself to `change`, so it runs as a text change like
  // the transcripts. An error goes to `leave` instead and does not touch the text here.
  return (
    <SpeechInputButton
      onStart={() => {
        current.current = beginDictation(chatId);
      }}
      onSound={(piece) => current.current.keep(piece)}
      onLiveTranscript={(live) => change(current.current.showLive(live))}
      onTranscript={(spoken) => change(current.current.insertFinal(spoken))}
      onEnded={(error) => (error ? current.current.leave(error) : change(current.current.forget))}
    />
  );
}

function SpeechInputButton({ onStart, onTranscript, ...callbacks }: SpeechCallbacks & { onStart(): void }) {
  const { t } = useTranslation();
  const speech = useSpeechInput({
    ...callbacks,
    // Takes the place of a plain pass-through so that the focus moves after the text was handed
    // over. `ref` is declared further down, which works because this runs after the render has
    // finished.
    onTranscript(text) {
      onTranscript(text);
      passFocusToText(ref.current);
    },
  });
  const { status, availability, error } = speech;
  const isRecording = status === 'recording';

  function toggle(): void {
    // A click during transcription is ignored: the last recording is still being worked on, and a
    // new start would replace its dictation.
    if (status === 'transcribing') return;
    if (!isRecording) onStart();
    if (isRecording) speech.stopRecording();
    else if (availability === 'file') pickAudioFile(speech.transcribeFile);
    else speech.startRecording();
  }
  // The keyboard shortcut works only where recording is possible, not where a click opens a file
  // picker. The hook also supplies the ref for the button.
  const ref = useSpeechShortcut(availability === 'record', toggle);

  const tell = useEffectEvent((failure: SpeechError) => {
    // What may pass is tried again in the list of what is kept.
    if (!failure.isPassing)
      toast[failure.errorCode === 'empty-transcript' ? 'warning' : 'error'](describeSpeechError(failure, t));
    // Cleared even if no toast was shown, so that the next failure is a change again and runs the
    // effect.
    speech.clearError();
  });
  useEffect(() => error && tell(error), [error]);

  const idleKey = availability === 'record' ? 'recordTooltipWithShortcut' : 'pickFileTooltip';
  // After an error the button can be used as when idle, so both share a label.
  const labelKey = { recording: 'stopTooltip', transcribing: 'processing', idle: idleKey, error: idleKey }[status];
  return (
    <>
      {isRecording && <LevelMeter levels={speech.recordingLevels} durationMs={speech.recordingDurationMs} />}
      <IconButton
        ref={ref}
        icon={isRecording ? Square : Mic}
        label={t(`conversation.chat.speech.${labelKey}`)}
        placement="top"
        className={clsx(isRecording && styles.listening)}
        isBusy={status === 'transcribing'}
        onClick={(event) => {
          // Keeps the click from also reaching handlers further up.
          event.stopPropagation();
          toggle();
        }}
      />
    </>
  );
}

/** The Enter that is meant to send would start the next recording. A touch screen is spared its keyboard. */
function passFocusToText(button: HTMLElement | null): void {
  // Focus on the button or on nothing in particular may be moved. If the user has gone to another
  // element meanwhile, it stays there.
  const isElsewhere = document.activeElement !== button && document.activeElement !== document.body;
  if (isElsewhere || matchMedia('(pointer: coarse)').matches) return;
  button?.closest(PANEL)?.querySelector('textarea')?.focus();
}

function LevelMeter({ levels, durationMs }: { levels: number[]; durationMs: number }) {
  // Whole seconds, rounded down: 75,400 ms give 75 and are shown as 1:15.
  const seconds = Math.floor(durationMs / 1000);
  const bars = levels.map((level, index) => {
    // Silence still draws a stub of 1.5. A level of 0.5 gives 10 and a level of 1 gives 19, which
    // just fits the view box of 20.
    const height = Math.max(1.5, 1 + level * 18);
    // Bars are 3 units apart and centred on y 10: the third one at level 0.5 becomes `M7 5v10`.
    return `M${index * 3 + 1} ${10 - height / 2}v${height}`;
  });
  // When the bars do not fit, `xMaxYMid slice` crops them on the left and keeps the last ones in
  // view.
  return (
    <span className={styles.meter} aria-live="polite" dir="ltr">
      <svg viewBox={`0 0 ${levels.length * 3} 20`} preserveAspectRatio="xMaxYMid slice" aria-hidden="true">
        <path d={bars.join('')} />
      </svg>
      {Math.floor(seconds / 60)}:{String(seconds % 60).padStart(2, '0')}
    </span>
  );
}
