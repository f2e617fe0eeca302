import { getBaseUrl } from '../../../../common/backend-client/address.ts';
import { STT_MAX_UPLOAD_BYTES, STT_SAMPLE_RATE } from '../../../../common/records/speech.ts';
import { isRecord, parseJson } from '../../../../common/values.ts';
import { asText } from '../../../base/values/fields.ts';
import { classifySpeechError } from '../errors.ts';
import { encodeWavFromPcm, PCM_TYPE, type Pcm, splitPcm, toPcm } from './pcm.ts';
import { joinTranscriptSegments } from './transcript.ts';

const EXTENSIONS: Record<string, string> = {
  'audio/mp4': 'm4a',
  'audio/x-m4a': 'm4a',
  'audio/mpeg': 'mp3',
  'audio/ogg': 'ogg',
  'audio/wav': 'wav',
  'audio/wave': 'wav',
  'audio/x-wav': 'wav',
};
/** OpenAI takes no more than this in one file. */
const MAX_WHOLE_RECORDING_BYTES = 24_000_000;
const FIRST_PAUSE_MS = 1_000;
const LONGEST_PAUSE_MS = 15_000;

/** Fails with an error whose message begins with a code, as `classifySpeechError` reads it. */
export async function uploadSpeechAudio(audio: Blob, signal: AbortSignal): Promise<{ text: string }> {
  if (audio.size > STT_MAX_UPLOAD_BYTES) throw new Error('STT_FILE_TOO_LARGE');
  const body = new FormData();
  const fileName = getSpeechUploadFileName(audio.type);
  body.set('file', audio, fileName);
  body.set('fileName', fileName);
  body.set('mimeType', audio.type || 'audio/webm');

  const response = await fetch(`${getBaseUrl()}/api/stt`, { method: 'POST', body, signal }).catch((cause: unknown) => {
    throw new Error(signal.aborted ? 'STT_ABORTED' : 'STT_NETWORK_ERROR', { cause });
  });
  if (response.status === 413) throw new Error('STT_FILE_TOO_LARGE');
  const answer = parseJson(await response.text());
  const { success, data, code, error, msg } = isRecord(answer) ? answer : {};
  if (!response.ok) {
    const reason = [code, error ?? msg].flatMap((part) => asText(part) || []).join(': ');
    throw new Error(reason || `STT_REQUEST_FAILED:${response.status} ${response.statusText}`);
  }
  if (success !== true || !isRecord(data)) throw new Error(asText(msg) || 'STT_REQUEST_FAILED');
  return { text: asText(data.text) ?? '' };
}

/** What the person has just said is never refused for its length: it goes up in parts. */
export async function transcribeRecording(
  recording: Blob | Pcm,
  signal: AbortSignal,
  onProgress: (textSoFar: string) => void,
  patienceMs = 0,
): Promise<string> {
  const isPcm = !(recording instanceof Blob) || recording.type === PCM_TYPE;
  if (!isPcm && recording.size <= MAX_WHOLE_RECORDING_BYTES) return uploadPatiently(recording, signal, patienceMs);
  const pcm = recording instanceof Blob ? await decode(recording) : recording;
  if (pcm.length === 0) return '';
  const texts: string[] = [];
  for (const part of splitPcm(pcm)) {
    texts.push(await uploadPatiently(encodeWavFromPcm(part), signal, patienceMs));
    onProgress(joinTranscriptSegments(texts));
  }
  return joinTranscriptSegments(texts);
}

/** Tries again for so long while the service can't be reached or has too much to do. */
async function uploadPatiently(audio: Blob, signal: AbortSignal, patienceMs: number): Promise<string> {
  const end = Date.now() + patienceMs;
  for (let pauseMs = FIRST_PAUSE_MS; ; pauseMs = Math.min(pauseMs * 2, LONGEST_PAUSE_MS)) {
    try {
      return (await uploadSpeechAudio(audio, signal)).text;
    } catch (error) {
      if (signal.aborted || !classifySpeechError(error).isPassing || Date.now() + pauseMs > end) throw error;
      await new Promise((resolve) => setTimeout(resolve, pauseMs));
    }
  }
}

async function decode(recording: Blob): Promise<Pcm> {
  if (recording.type === PCM_TYPE) return new Int16Array(await recording.arrayBuffer());
  const decoded = await new OfflineAudioContext(1, 1, STT_SAMPLE_RATE).decodeAudioData(await recording.arrayBuffer());
  return toPcm(decoded.getChannelData(0), decoded.sampleRate);
}

function getSpeechUploadFileName(mimeType: string): string {
  return `speech-input.${EXTENSIONS[mimeType.replace(/;.*/, '')] ?? 'webm'}`;
}
