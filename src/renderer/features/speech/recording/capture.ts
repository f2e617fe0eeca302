/*
 * Opens the microphone in one of two ways: as raw samples from an audio worklet, cut into chunks
 * of equal length, or as encoded pieces from a MediaRecorder. Both ways answer the stream and a
 * way to stop, and both release the microphone when the setup fails after it was opened. Where
 * worklets are missing the first way throws an error of its own, by which a caller knows to take
 * the second.
 */
import { STT_SAMPLE_RATE } from '../../../../common/records/speech.ts';
import { joinPcm, type Pcm, toPcm } from './pcm.ts';

const STT_CHUNK_SAMPLES = 4800;
/**
 * At 24 kHz a chunk lasts 4800 * 1000 / 24000 = 200 ms.
 */
export const STT_CHUNK_MS = (STT_CHUNK_SAMPLES * 1000) / STT_SAMPLE_RATE;
export const PIECE_MS = 5_000;
const PROCESSOR_NAME = 'kestui-pcm-capture';
/**
 * Loaded as a module of its own, since it runs on the audio thread. The samples are copied because
 * the browser may use their buffer again, and `true` keeps the processor alive.
 */
const PROCESSOR_SOURCE = `
registerProcessor('${PROCESSOR_NAME}', class PcmCaptureProcessor extends AudioWorkletProcessor {
  process(inputs) {
    const samples = inputs[0]?.[0];
    if (samples?.length) this.port.postMessage(samples.slice());
    return true;
  }
});`;
const RECORDER_TYPES = ['audio/webm;codecs=opus', 'audio/webm', 'audio/mp4', 'audio/ogg;codecs=opus'];

export class AudioWorkletUnavailableError extends Error {}

/** `stop` hands the last, shorter chunk to `onChunk`, releases the microphone, and answers all that was heard. */
export async function startPcmCapture(onChunk: (chunk: Pcm) => void) {
  const stream = await navigator.mediaDevices.getUserMedia({ audio: true });
  let context: AudioContext | undefined;
  function release(): void {
    releaseMicrophone(stream);
    closeContext(context);
  }

  try {
    context = new AudioContext({ sampleRate: STT_SAMPLE_RATE });
    const { sampleRate } = context;
    const worklet = await connectWorklet(context, stream);
    // Counted at the rate the context really has: at 48 kHz, 9600 samples are taken, which `toPcm`
    // brings down to 4800.
    const chunkLength = Math.max(1, Math.round((STT_CHUNK_SAMPLES * sampleRate) / STT_SAMPLE_RATE));
    const queued: number[] = [];
    const chunks: Pcm[] = [];
    let all: Pcm | undefined;

    const emit = (samples: number[]) => {
      if (samples.length === 0) return;
      const chunk = toPcm(samples, sampleRate);
      chunks.push(chunk);
      onChunk(chunk);
    };
    worklet.port.onmessage = ({ data }: MessageEvent<Float32Array>) => {
      queued.push(...data);
      while (queued.length >= chunkLength) emit(queued.splice(0, chunkLength));
    };
    const stop = (): Pcm => {
      // The button, an unplugged headset and an abort can each lead here, so a second call answers
      // the same samples.
      if (all) return all;
      worklet.port.onmessage = null;
      worklet.disconnect();
      release();
      // What is left is shorter than a chunk. It must go out before the join, or the end of the
      // speech would be missing.
      emit(queued);
      all = joinPcm(chunks);
      return all;
    };
    return { stream, stop };
  } catch (error) {
    release();
    throw error;
  }
}

/** `recorded` also settles when the microphone goes away by itself. */
export async function startRecorder(onPiece: (piece: Blob) => void) {
  const stream = await navigator.mediaDevices.getUserMedia({ audio: true });
  try {
    const mimeType = pickRecorderMimeType();
    const recorder = new MediaRecorder(stream, { mimeType });
    const pieces: Blob[] = [];
    const recorded = new Promise<Blob>((resolve, reject) => {
      recorder.ondataavailable = ({ data }) => {
        pieces.push(data);
        onPiece(data);
      };
      recorder.onerror = () => reject(new Error('The recorder failed'));
      // The browser hands over its last piece before it reports the stop, so the recording is
      // whole here.
      recorder.onstop = () => resolve(new Blob(pieces, { type: pieces[0]?.type || mimeType || 'audio/webm' }));
    }).finally(() => releaseMicrophone(stream));
    // Without an interval there would be a single piece at the very end, and nothing to keep until
    // then.
    recorder.start(PIECE_MS);
    return { stream, recorded, stop: () => recorder.stop() };
  } catch (error) {
    releaseMicrophone(stream);
    throw error;
  }
}

export function closeContext(context: AudioContext | undefined): void {
  context?.close().catch(() => {
    // It was closed already.
  });
}

function releaseMicrophone(stream: MediaStream): void {
  for (const track of stream.getTracks()) track.stop();
}

function pickRecorderMimeType(): string | undefined {
  return RECORDER_TYPES.find((type) => MediaRecorder.isTypeSupported(type));
}

async function connectWorklet(context: AudioContext, stream: MediaStream): Promise<AudioWorkletNode> {
  if (!context.audioWorklet)
    throw new AudioWorkletUnavailableError('AudioWorklet is not available in this environment');
  const address = URL.createObjectURL(new Blob([PROCESSOR_SOURCE], { type: 'text/javascript' }));
  await context.audioWorklet.addModule(address).finally(() => URL.revokeObjectURL(address));
  const worklet = new AudioWorkletNode(context, PROCESSOR_NAME, { channelCount: 1, channelCountMode: 'explicit' });
  // A graph runs only while it leads to the output; the gain keeps it unheard.
  context
    .createMediaStreamSource(stream)
    .connect(worklet)
    .connect(new GainNode(context, { gain: 0 }))
    .connect(context.destination);
  return worklet;
}
