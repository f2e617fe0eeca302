import type { SpeechToTextConfig } from '../../../../common/records/speech.ts';
import { rememberStreamUnsupported, shouldTryStreaming } from '../streaming-support.ts';
import { AudioWorkletUnavailableError, PIECE_MS, STT_CHUNK_MS, startPcmCapture, startRecorder } from './capture.ts';
import { PCM_TYPE, type Pcm } from './pcm.ts';
import { SpeechStreamClient } from './stream-client.ts';
import { joinTranscriptSegments } from './transcript.ts';
import { transcribeRecording } from './upload.ts';

const CHUNKS_A_PIECE = PIECE_MS / STT_CHUNK_MS;

interface DictationOptions {
  config: SpeechToTextConfig;
  /** Ends everything, and releases the microphone. */
  signal: AbortSignal;
  /** All of the sound, bit by bit, also of what is broken off. */
  onPiece(piece: Blob): void;
  /** What has been understood so far. The final text takes its place. */
  onLiveText(text: string): void;
  /** The microphone is closed, and the text is being waited for. */
  onRecorded(): void;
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
  const { stream, recorded, stop } = await startRecorder(options.onPiece);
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
  let piece: Pcm[] = [];
  // No chunk comes before the client is made: both happen in the same turn of the event loop.
  const capture = await startPcmCapture((chunk) => {
    client.sendChunk(chunk);
    if (piece.push(chunk) >= CHUNKS_A_PIECE) handOverPiece();
  });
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
      endCapture();
      text.resolve(joinTranscriptSegments(finals));
    },
    onError(code) {
      hasFailed = true;
      if (code === 'STT_STREAM_UNSUPPORTED') rememberStreamUnsupported(config);
      // A stream that never began has shown nothing, and the person speaks on.
      if (isReady || isStopped) stop();
    },
  });

  function handOverPiece(): void {
    if (piece.length > 0) options.onPiece(new Blob(piece, { type: PCM_TYPE }));
    piece = [];
  }

  function endCapture(): Pcm {
    const pcm = capture.stop();
    handOverPiece();
    return pcm;
  }

  function show(segments: string[]): void {
    liveText = joinTranscriptSegments(segments);
    onLiveText(liveText);
  }

  function stop(): void {
    isStopped = true;
    // First the capture, whose last chunk holds the last word.
    const pcm = endCapture();
    onRecorded();
    if (hasFailed) text.resolve(upload(pcm, options, liveText));
    else client.stop();
  }

  // A headset that is unplugged or switched off sends nothing more, and the person would speak to nobody.
  for (const track of capture.stream.getTracks()) track.addEventListener('ended', stop);
  onAbort(signal, () => {
    client.abort();
    endCapture();
    text.reject(signal.reason);
  });
  return { stream: capture.stream, stop, text: text.promise };
}

async function upload(recording: Blob | Pcm, options: DictationOptions, liveText = ''): Promise<string> {
  const { signal, onLiveText } = options;
  const text = await transcribeRecording(recording, signal, (textSoFar) => {
    if (textSoFar.length > liveText.length) onLiveText(textSoFar);
  });
  return text || liveText;
}

/** The view may have gone while the person was asked for the microphone. */
function onAbort(signal: AbortSignal, end: () => void): void {
  if (signal.aborted) end();
  else signal.addEventListener('abort', end);
}
