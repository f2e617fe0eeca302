import { useEffect, useRef, useState } from 'react';
import { configService } from '../../../common/backend-client/config-service.ts';
import { readSpeechConfig, SPEECH_SETTING } from '../../../common/records/speech.ts';
import { classifySpeechError, type SpeechError } from './errors.ts';
import { startDictation } from './recording/dictation.ts';
import { RESTING_METER, startLevelMeter } from './recording/meter.ts';
import { uploadSpeechAudio } from './recording/upload.ts';

export interface SpeechCallbacks {
  onLiveTranscript?(text: string): void;
  onTranscript(text: string): void;
  /** All of the sound, bit by bit. */
  onSound?(piece: Blob): void;
  /** After that: whether its words have been handed over, or why not. */
  onEnded?(error?: SpeechError): void;
}

type SpeechState = { status: 'idle' | 'recording' | 'transcribing' } | { status: 'error'; error: SpeechError };

export function useSpeechInput(callbacks: SpeechCallbacks) {
  const [availability] = useState(getSpeechInputAvailability);
  const [state, setState] = useState<SpeechState>({ status: 'idle' });
  const [meter, setMeter] = useState(RESTING_METER);
  const latest = useRef(callbacks);
  const running = useRef<{ abort(): void; stop?(): void }>(undefined);
  useEffect(() => {
    latest.current = callbacks;
  });
  useEffect(() => () => running.current?.abort(), []);

  /** One at a time: a second click while the microphone opens must not open another. */
  async function run(transcribe: (signal: AbortSignal) => Promise<string>): Promise<void> {
    if (running.current) return;
    const controller = new AbortController();
    running.current = { abort: () => controller.abort() };
    try {
      const text = (await transcribe(controller.signal)).trim();
      if (text) latest.current.onTranscript(text);
      latest.current.onEnded?.();
      setState(text ? { status: 'idle' } : { status: 'error', error: { errorCode: 'empty-transcript' } });
    } catch (failure) {
      const error = classifySpeechError(failure);
      latest.current.onEnded?.(error);
      setState({ status: 'error', error });
    } finally {
      running.current = undefined;
    }
  }

  async function record(signal: AbortSignal): Promise<string> {
    let stopMeter = () => {};
    const { stream, stop, text } = await startDictation({
      config: readSpeechConfig(configService.get(SPEECH_SETTING)),
      signal,
      onPiece: (piece) => latest.current.onSound?.(piece),
      onLiveText: (live) => latest.current.onLiveTranscript?.(live),
      onRecorded() {
        stopMeter();
        if (running.current) running.current.stop = undefined;
        setState({ status: 'transcribing' });
      },
    });
    if (running.current) running.current.stop = stop;
    setMeter(RESTING_METER);
    stopMeter = startLevelMeter(stream, setMeter);
    setState({ status: 'recording' });
    return text.finally(stopMeter);
  }

  return {
    availability,
    status: state.status,
    error: state.status === 'error' ? state.error : undefined,
    ...meter,
    startRecording(): void {
      if (availability === 'record') void run(record);
      else setState({ status: 'error', error: { errorCode: 'recording-unsupported' } });
    },
    stopRecording: () => running.current?.stop?.(),
    transcribeFile: (audio: Blob) =>
      run(async (signal) => {
        setState({ status: 'transcribing' });
        latest.current.onSound?.(audio);
        return (await uploadSpeechAudio(audio, signal)).text;
      }),
    clearError: () => setState({ status: 'idle' }),
  };
}

/** A page that is not secure has no `mediaDevices`. */
function getSpeechInputAvailability(): 'record' | 'file' {
  return navigator.mediaDevices && 'MediaRecorder' in globalThis ? 'record' : 'file';
}

/** Prefers the device's own recorder, where it has one. */
export function pickAudioFile(onPicked: (audio: File) => void): void {
  const input = Object.assign(document.createElement('input'), { type: 'file', accept: 'audio/*' });
  input.setAttribute('capture', 'user');
  input.addEventListener('change', () => input.files?.[0] && onPicked(input.files[0]));
  input.click();
}
