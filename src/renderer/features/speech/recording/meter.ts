/*
 * Turns the loudness of a microphone stream into a moving waveform. Every 80 ms a timer drops the
 * oldest of 40 levels, adds a new one, and shows them with the time that has passed. If the audio
 * context can't be set up, the timer runs all the same: the time counts on, and each new level is
 * the lowest.
 */
import { clamp } from '../../../base/values/clamp.ts';
import { closeContext } from './capture.ts';

const SPEECH_WAVEFORM_BARS = 40;
const SPEECH_LEVEL_INTERVAL_MS = 80;
const LOWEST_LEVEL = 0.015;
const LEVEL_GAIN = 5.6;

export const RESTING_METER = {
  recordingDurationMs: 0,
  recordingLevels: Array.from({ length: SPEECH_WAVEFORM_BARS }, (_, index): number =>
    index % 6 === 5 ? 0.04 : LOWEST_LEVEL,
  ),
};

/** Returns the function that ends it. */
export function startLevelMeter(stream: MediaStream, show: (meter: typeof RESTING_METER) => void): () => void {
  const startedAt = Date.now();
  let { recordingLevels } = RESTING_METER;
  let context: AudioContext | undefined;
  let analyser: AnalyserNode | undefined;
  try {
    context = new AudioContext();
    analyser = new AnalyserNode(context, { fftSize: 128, smoothingTimeConstant: 0.82 });
    context.createMediaStreamSource(stream).connect(analyser);
  } catch (error) {
    console.warn('[speech] The level meter stays flat:', error);
  }
  const timer = setInterval(() => {
    // Copied rather than changed, because the first array is the one in `RESTING_METER`.
    recordingLevels = [...recordingLevels.slice(1), analyser ? readLevel(analyser) : LOWEST_LEVEL];
    show({ recordingLevels, recordingDurationMs: Date.now() - startedAt });
  }, SPEECH_LEVEL_INTERVAL_MS);
  return () => {
    clearInterval(timer);
    closeContext(context);
  };
}

/**
 * The root mean square around 128, which is silence in byte samples. A steady distance of 16 gives
 * 0.125 * 5.6 = 0.7; the top is reached at about 0.18.
 */
function readLevel(analyser: AnalyserNode): number {
  const bytes = new Uint8Array(analyser.fftSize);
  analyser.getByteTimeDomainData(bytes);
  const power = bytes.reduce((sum, byte) => sum + ((byte - 128) / 128) ** 2, 0) / bytes.length;
  return clamp(Math.sqrt(power) * LEVEL_GAIN, LOWEST_LEVEL, 1);
}
