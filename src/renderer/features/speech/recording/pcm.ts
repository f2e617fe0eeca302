import { STT_SAMPLE_RATE } from '../../../../common/records/speech.ts';
import { clamp } from '../../../base/values/clamp.ts';

export type Pcm = Int16Array<ArrayBuffer>;
/** The type of a `Blob` that holds nothing but samples. */
export const PCM_TYPE = 'audio/pcm';

/** Eight minutes are 23 MB: below our own limit, and below the 25 MB that OpenAI takes. */
const MAX_PART_SAMPLES = 8 * 60 * STT_SAMPLE_RATE;
const PAUSE_SEARCH_SAMPLES = 10 * STT_SAMPLE_RATE;
const PAUSE_SAMPLES = STT_SAMPLE_RATE / 5;
const WAV_HEADER_BYTES = 44;

/** Samples at any rate, as 16-bit ones at the rate of the stream. */
export function toPcm(samples: ArrayLike<number>, sampleRate: number): Pcm {
  const length = Math.max(1, Math.round((samples.length * STT_SAMPLE_RATE) / sampleRate));
  const pcm = new Int16Array(length);
  for (let index = 0; index < length; index += 1) {
    const position = length === 1 ? 0 : (index * (samples.length - 1)) / (length - 1);
    const before = samples[Math.floor(position)] ?? 0;
    const value = clamp(before + ((samples[Math.ceil(position)] ?? before) - before) * (position % 1), -1, 1);
    pcm[index] = Math.round(value * (value < 0 ? 32_768 : 32_767));
  }
  return pcm;
}

export function joinPcm(chunks: readonly Pcm[]): Pcm {
  const joined = new Int16Array(chunks.reduce((sum, { length }) => sum + length, 0));
  let offset = 0;
  for (const chunk of chunks) {
    joined.set(chunk, offset);
    offset += chunk.length;
  }
  return joined;
}

/** Parts that can be uploaded, each ending at the quietest moment near its limit so that no word is cut. */
export function splitPcm(pcm: Pcm): Pcm[] {
  if (pcm.length <= MAX_PART_SAMPLES) return [pcm];
  let cut = { at: MAX_PART_SAMPLES, loudness: Number.POSITIVE_INFINITY };
  for (let end = MAX_PART_SAMPLES; end > MAX_PART_SAMPLES - PAUSE_SEARCH_SAMPLES; end -= PAUSE_SAMPLES) {
    const loudness = pcm.subarray(end - PAUSE_SAMPLES, end).reduce((sum, sample) => sum + Math.abs(sample), 0);
    if (loudness < cut.loudness) cut = { at: end - PAUSE_SAMPLES / 2, loudness };
  }
  return [pcm.subarray(0, cut.at), ...splitPcm(pcm.subarray(cut.at))];
}

export function encodeWavFromPcm(pcm: Pcm, sampleRate = STT_SAMPLE_RATE, channels = 1): Blob {
  const header = new Uint8Array(WAV_HEADER_BYTES);
  const fields = new DataView(header.buffer);
  const write = (offset: number, text: string) => header.set(new TextEncoder().encode(text), offset);
  write(0, 'RIFF');
  fields.setUint32(4, WAV_HEADER_BYTES - 8 + pcm.byteLength, true);
  write(8, 'WAVEfmt ');
  fields.setUint32(16, 16, true);
  fields.setUint16(20, 1, true);
  fields.setUint16(22, channels, true);
  fields.setUint32(24, sampleRate, true);
  fields.setUint32(28, sampleRate * channels * 2, true);
  fields.setUint16(32, channels * 2, true);
  fields.setUint16(34, 16, true);
  write(36, 'data');
  fields.setUint32(40, pcm.byteLength, true);
  return new Blob([header, pcm], { type: 'audio/wav' });
}
