import type { SpeechToTextConfig } from '../../../../common/records/speech.ts';
import { rememberStreamUnsupported, shouldTryStreaming } from '../streaming-support.ts';
import { AudioWorkletUnavailableError, startPcmCapture, startRecorder } from './capture.ts';
import type { Pcm } from './pcm.ts';
import { SpeechStreamClient } from './stream-client.ts';
import { joinTranscriptSegments } from './transcript.ts';
import { transcribeRecording } from './upload.ts';

interface DictationOptions {
  config: SpeechToTextConfig;
  /** Ends everything, and releases the microphone. */
  signal: AbortSignal;
  /** Nothing when the live text is withdrawn. */
  onLiveText(text: string | undefined): void;
  /** The microphone is closed, and the text is being waited for. */
  onRecorded(): void;
  /** What had been understood when the rest failed. */
  onRescued(text: string): void;
}

interface Dictation {
  stream: MediaStream;
  stop(): void;
  text: Promise<string>;
}

/** Resolves when the microphone is open. */
export async function startDictation(options: DictationOptions): Promise<Dictation> {
  try {
    if (shouldTryStreaming(options.config)) return await startStreaming(options);
  } catch (error) {
    if (!(error instanceof AudioWorkletUnavailableError)) throw error;
  }
  const { stream, recorded, stop } = await startRecorder();
  onAbort(options.signal, stop);
  const text = recorded.then((recording) => {
    options.onRecorded();
    return upload(recording, options);
  });
  return { stream, stop, text };
}

/** A stream that fails is never the person's trouble: all that was heard then goes up as a file. */
async function startStreaming(options: DictationOptions): Promise<Dictation> {
  const { config, signal, onLiveText, onRecorded } = options;
  // No chunk comes before the client is made: both happen in the same turn of the event loop.
  const capture = await startPcmCapture((chunk) => client.sendChunk(chunk));
  const text = Promise.withResolvers<string>();
  const finals: string[] = [];
  let liveText = '';
  let isReady = false;
  let isStopped = false;
  let hasFailed = false;

  const client = new SpeechStreamClient({
    onReady() {
      isReady = true;
    },
    onPartial: (partial) => show([...finals, partial]),
    onFinal(final) {
      finals.push(final);
      show(finals);
    },
    onDone() {
      capture.stop();
      onLiveText(undefined);
      text.resolve(joinTranscriptSegments(finals));
    },
    onError(code) {
      hasFailed = true;
      if (code === 'STT_STREAM_UNSUPPORTED') rememberStreamUnsupported(config);
      onLiveText(undefined);
      // A stream that never began has shown nothing, and the person speaks on.
      if (isReady || isStopped) stop();
    },
  });

  function show(segments: string[]): void {
    liveText = joinTranscriptSegments(segments);
    onLiveText(liveText);
  }

  function stop(): void {
    isStopped = true;
    // First the capture, whose last chunk holds the last word.
    const pcm = capture.stop();
    onRecorded();
    if (hasFailed) text.resolve(upload(pcm, options, liveText));
    else client.stop();
  }

  // A headset that is unplugged or switched off sends nothing more, and the person would speak to nobody.
  for (const track of capture.stream.getTracks()) track.addEventListener('ended', stop);
  onAbort(signal, () => {
    client.abort();
    capture.stop();
    text.reject(signal.reason);
  });
  return { stream: capture.stream, stop, text: text.promise };
}

/** What broke the stream often fails the upload too. The words that were on screen must not go with it. */
async function upload(recording: Blob | Pcm, { signal, onRescued }: DictationOptions, liveText = ''): Promise<string> {
  let understood = liveText;
  try {
    return await transcribeRecording(recording, signal, (textSoFar) => {
      if (textSoFar.length > understood.length) understood = textSoFar;
    });
  } catch (error) {
    if (understood && !signal.aborted) onRescued(understood);
    throw error;
  }
}

/** The view may have gone while the person was asked for the microphone. */
function onAbort(signal: AbortSignal, end: () => void): void {
  if (signal.aborted) end();
  else signal.addEventListener('abort', end);
}
