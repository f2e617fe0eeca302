import { isRecord, readField } from '../values.ts';

export const SPEECH_SETTING = 'tools.speechToText';
export const STT_STREAM_PATH = '/api/stt/stream';
export const STT_SAMPLE_RATE = 24_000;
export const STT_MAX_UPLOAD_BYTES = 30 * 1024 * 1024;

export const OPENAI_STT_MODELS = [
  'gpt-transcribe',
  'gpt-4o-transcribe',
  'gpt-4o-mini-transcribe',
  'whisper-1',
] as const;
export const DEEPGRAM_STT_MODELS = ['nova-3', 'nova-2'] as const;

/** Windows get masks in place of the keys. A blank language means automatic, a blank address OpenAI's own. */
export interface SpeechToTextConfig {
  enabled: boolean;
  provider: 'openai' | 'deepgram';
  openai: { base_url: string; api_key: string; model: string; language: string; prompt: string };
  deepgram: { api_key: string; model: string; language: string };
}

/** What the backend sends on the stream's socket. */
export type SpeechStreamReply =
  | { type: 'ready' | 'done' }
  | { type: 'partial' | 'final'; text: string }
  | { type: 'error'; code: string; msg?: string };

/** Fills in whatever the stored setting lacks. Former versions wrote its fields in camelCase. */
export function readSpeechConfig(value: unknown): SpeechToTextConfig {
  const { enabled, provider, openai, deepgram } = isRecord(value) ? value : {};
  const text = (group: unknown, field: string) => {
    const value = readField(group, field);
    return typeof value === 'string' ? value : '';
  };
  const readShared = (group: unknown, defaultModel: string) => ({
    api_key: text(group, 'api_key'),
    model: text(group, 'model') || defaultModel,
    language: text(group, 'language'),
  });
  return {
    enabled: enabled === true,
    provider: provider === 'deepgram' ? provider : 'openai',
    openai: {
      ...readShared(openai, OPENAI_STT_MODELS[0]),
      base_url: text(openai, 'base_url'),
      prompt: text(openai, 'prompt'),
    },
    deepgram: readShared(deepgram, DEEPGRAM_STT_MODELS[0]),
  };
}
