import { DEEPGRAM_STT_MODELS, OPENAI_STT_MODELS, type SpeechToTextConfig } from '../../../common/records/speech.ts';
import { readStoredTexts, writeStored } from '../../base/platform/local-storage.ts';

const UNSUPPORTED_KEY = 'kestui.sttStreamUnsupported';

export type SpeechSource = 'openai' | 'deepgram' | 'custom';

export function getSpeechSource({ provider, openai }: SpeechToTextConfig): SpeechSource {
  return provider === 'openai' && openai.base_url.trim() ? 'custom' : provider;
}

export function getSttStreamingSupport(source: SpeechSource, model: string): 'supported' | 'unsupported' | 'unknown' {
  if (source === 'openai' && model === 'whisper-1') return 'unsupported';
  const known: readonly string[] = { openai: OPENAI_STT_MODELS, deepgram: DEEPGRAM_STT_MODELS, custom: [] }[source];
  return known.includes(model) ? 'supported' : 'unknown';
}

export function shouldTryStreaming(config: SpeechToTextConfig): boolean {
  const { provider, deepgram } = config;
  // A stream has no detection of the language, and this model's "multi" is Spanish and English only.
  if (provider === 'deepgram' && deepgram.model === 'nova-2' && !deepgram.language) return false;
  const support = getSttStreamingSupport(getSpeechSource(config), config[config.provider].model);
  return support !== 'unsupported' && !readStoredTexts(UNSUPPORTED_KEY).includes(getSttConfigKey(config));
}

export function rememberStreamUnsupported(config: SpeechToTextConfig): void {
  writeStored(
    UNSUPPORTED_KEY,
    JSON.stringify([...new Set([...readStoredTexts(UNSUPPORTED_KEY), getSttConfigKey(config)])]),
  );
}

function getSttConfigKey({ provider, openai, deepgram }: SpeechToTextConfig): string {
  return provider === 'deepgram' ? `deepgram||${deepgram.model}` : `openai|${openai.base_url}|${openai.model}`;
}
