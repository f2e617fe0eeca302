import type { IncomingMessage } from 'node:http';
import { WebSocket } from 'ws';
import { limitAnswers } from '../../../common/limited-fetch.ts';
import { findReason } from '../../../common/models/refusal.ts';
import { type SpeechStreamReply, STT_MAX_UPLOAD_BYTES, STT_SAMPLE_RATE } from '../../../common/records/speech.ts';
import { errorMessage, isRecord, parseJson, readField, rootMessage } from '../../../common/values.ts';
import { ApiError } from '../../base/errors.ts';
import { readBody } from '../../base/http/input.ts';
import { withoutSecrets } from '../../base/secrets/service.ts';
import type { LiveDialogue } from './contract.ts';
import { deepgram } from './deepgram.ts';
import { openai } from './openai.ts';
import type { SpeechService } from './service.ts';

const PROVIDERS = { openai, deepgram };
const FORM_OVERHEAD_BYTES = 64 * 1024;
const UPLOAD_TIMEOUT_MS = 300_000;
const HANDSHAKE_TIMEOUT_MS = 10_000;
const MAX_REASON_LENGTH = 300;
/** How a service answers that has no such socket. Any other refusal may pass. */
const NO_STREAM_STATUSES = [200, 404, 405, 501];

export async function transcribeUpload(
  speech: SpeechService,
  request: IncomingMessage,
  signal: AbortSignal,
): Promise<string> {
  // Before the audio: who has no key need not wait for that.
  speech.readAccess();
  return transcribe(speech, await readAudio(request), signal);
}

async function transcribe(speech: SpeechService, audio: File, signal: AbortSignal): Promise<string> {
  const { provider: name, access } = speech.readAccess();
  const provider = PROVIDERS[name];
  const { url, body } = provider.describeUpload(access, audio);
  const fail = (code: 'STT_UNAVAILABLE' | 'STT_REQUEST_FAILED', reason: string) =>
    new ApiError(code, withoutSecrets(reason, [access.key]).slice(0, MAX_REASON_LENGTH));

  const { ok, status, answer } = await limitAnswers()(url, {
    method: 'POST',
    headers: provider.authorize(access.key),
    body,
    signal: AbortSignal.any([signal, AbortSignal.timeout(UPLOAD_TIMEOUT_MS)]),
  })
    .then(async (response) => ({
      ok: response.ok,
      status: response.status,
      answer: parseJson(await response.text()),
    }))
    .catch((error: unknown) => {
      throw fail('STT_UNAVAILABLE', rootMessage(error));
    });
  const text = ok ? provider.readTranscript(answer) : undefined;
  if (text !== undefined) return text;
  if (ok) throw fail('STT_REQUEST_FAILED', 'The answer holds no transcript');
  const code = String(readField(readField(answer, 'error'), 'code'));
  if (code === 'model_not_found' && speech.replaceModel(access.model)) return transcribe(speech, audio, signal);
  // An account without credit is told as 429, too, and no pause ends that.
  const mayPass = status >= 500 || (status === 429 && code !== 'insufficient_quota');
  throw fail(mayPass ? 'STT_UNAVAILABLE' : 'STT_REQUEST_FAILED', `HTTP ${status} ${findReason(answer) ?? ''}`.trim());
}

/** Passes a window's audio on to the provider as it comes, and the provider's words back. */
export function relayStream(speech: SpeechService, client: WebSocket): void {
  let upstream: WebSocket | undefined;
  let dialogue: LiveDialogue | undefined;
  /** What came before the provider was ready: a window that stops at once does not wait for that. */
  let early: ((dialogue: LiveDialogue) => void)[] | undefined = [];

  const reply = (frame: SpeechStreamReply) => client.readyState === client.OPEN && client.send(JSON.stringify(frame));
  const fail = (code: string, msg: string) => end({ type: 'error', code, msg });

  function end(frame: SpeechStreamReply): void {
    reply(frame);
    client.close();
    upstream?.terminate();
  }

  function whenReady(step: (dialogue: LiveDialogue) => void): void {
    if (early) early.push(step);
    else if (dialogue) step(dialogue);
  }

  function start({ format, sampleRate, channels, languageHint }: Record<string, unknown>): void {
    if (format !== 'pcm16' || sampleRate !== STT_SAMPLE_RATE || channels !== 1) {
      throw new ApiError('BAD_REQUEST', `Only pcm16 at ${STT_SAMPLE_RATE} Hz in one channel is taken`);
    }
    const { provider: name, access } = speech.readAccess();
    if (typeof languageHint === 'string') access.language ||= languageHint;
    const provider = PROVIDERS[name];
    const url = String(provider.getLiveUrl(access));
    const socket = new WebSocket(url, {
      headers: provider.authorize(access.key),
      handshakeTimeout: HANDSHAKE_TIMEOUT_MS,
    });
    const interrupt = (reason: string) => fail('STT_STREAM_INTERRUPTED', withoutSecrets(reason, [access.key]));
    const talk = provider.beginDialogue(
      access,
      (message) => socket.send(Buffer.isBuffer(message) ? message : JSON.stringify(message)),
      {
        ready() {
          reply({ type: 'ready' });
          for (const step of early ?? []) step(talk);
          early = undefined;
        },
        partial: (text) => reply({ type: 'partial', text }),
        final: (text) => reply({ type: 'final', text }),
        done: () => end({ type: 'done' }),
        failed: interrupt,
      },
    );
    socket.on('open', talk.opened);
    socket.on('message', (data) => talk.received(parseJson(String(data))));
    socket.on('unexpected-response', (_request, { statusCode = 0 }) =>
      fail(
        NO_STREAM_STATUSES.includes(statusCode) ? 'STT_STREAM_UNSUPPORTED' : 'STT_REQUEST_FAILED',
        `HTTP ${statusCode}`,
      ),
    );
    socket.on('error', (error) => interrupt(error.message));
    socket.on('close', (code) => {
      talk.closed?.(code);
      interrupt('The provider closed the connection');
    });
    [upstream, dialogue] = [socket, talk];
  }

  client.on('close', () => upstream?.terminate());
  client.on('message', (data, isBinary) => {
    if (client.readyState !== client.OPEN) return;
    if (isBinary && upstream && Buffer.isBuffer(data)) return whenReady((talk) => talk.audio(data));
    const frame = isBinary ? undefined : parseJson(String(data));
    try {
      if (isRecord(frame) && frame.type === 'start' && !upstream) start(frame);
      else if (isRecord(frame) && frame.type === 'stop' && upstream) whenReady((talk) => talk.finish());
      else fail('BAD_REQUEST', 'A stream is "start", then audio, then "stop"');
    } catch (error) {
      fail(error instanceof ApiError ? error.code : 'STT_REQUEST_FAILED', errorMessage(error));
    }
  });
}

async function readAudio(request: IncomingMessage): Promise<File> {
  const bytes = await readBody(request, STT_MAX_UPLOAD_BYTES + FORM_OVERHEAD_BYTES);
  const form = await new Response(bytes, { headers: { 'content-type': request.headers['content-type'] ?? '' } })
    .formData()
    .catch((cause: unknown) => {
      throw new ApiError('BAD_REQUEST', 'The form cannot be read', { cause });
    });
  const file = form.get('file');
  if (!(file instanceof File)) throw new ApiError('BAD_REQUEST', 'The form holds no file');
  if (file.size > STT_MAX_UPLOAD_BYTES) throw new ApiError('PAYLOAD_TOO_LARGE', 'The audio is too large');
  return new File([file], String(form.get('fileName') ?? file.name), {
    type: String(form.get('mimeType') ?? file.type),
  });
}
