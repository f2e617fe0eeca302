import { OPENAI_STT_MODELS, readSpeechConfig, SPEECH_SETTING } from '../../../common/records/speech.ts';
import { ApiError } from '../../base/errors.ts';
import { maskSecret, type Secrets } from '../../base/secrets/service.ts';
import type { SettingsService } from '../settings/service.ts';
import type { SpeechAccess } from './contract.ts';

export type SpeechService = ReturnType<typeof createSpeechService>;

/** The speech setting is a client setting like others, but its keys are kept sealed and windows get masks. */
export function createSpeechService(
  settings: Pick<SettingsService, 'guardClientValue' | 'getClientValue' | 'updateClient'>,
  secrets: Secrets,
) {
  const readStored = settings.guardClientValue(SPEECH_SETTING, {
    toStored(value, former) {
      const [next, last] = [readSpeechConfig(value), readSpeechConfig(former)];
      function seal(shown: string, kept: string): string {
        // A new key may stand beside the dots of the stored one, or some of the dots be gone.
        const typed = shown.replaceAll('•', '').trim();
        return typed ? secrets.seal(typed) : shown.trim() && kept;
      }
      // A key that was saved for one address is never sent to another.
      const isSameService = originOf(next.openai.base_url) === originOf(last.openai.base_url);
      next.openai.api_key = seal(next.openai.api_key, isSameService ? last.openai.api_key : '');
      next.deepgram.api_key = seal(next.deepgram.api_key, last.deepgram.api_key);
      return next;
    },
    toShown(stored) {
      const config = readSpeechConfig(stored);
      for (const group of [config.openai, config.deepgram]) group.api_key &&= maskSecret('sealed');
      return config;
    },
  });

  function readAccess(): { provider: 'openai' | 'deepgram'; access: SpeechAccess } {
    const { enabled, provider, openai, deepgram } = readSpeechConfig(readStored());
    if (!enabled) throw new ApiError('STT_DISABLED', 'Speech to text is switched off');
    const { api_key, model, language } = provider === 'openai' ? openai : deepgram;
    const shared = { key: api_key && secrets.open(api_key), model, language };
    if (provider === 'deepgram') {
      if (!api_key) throw new ApiError('STT_DEEPGRAM_NOT_CONFIGURED', 'Deepgram needs a key');
      const baseUrl = process.env.KESTCORE_DEEPGRAM_API_URL || 'https://api.deepgram.com/v1';
      return { provider, access: { ...shared, baseUrl, prompt: '' } };
    }
    const custom = openai.base_url.trim().replace(/\/+$/, '');
    if (custom ? !/^https?:\/\//.test(originOf(custom) ?? '') : !api_key) {
      throw new ApiError('STT_OPENAI_NOT_CONFIGURED', custom ? 'The address is not valid' : 'OpenAI needs a key');
    }
    const baseUrl = custom || process.env.KESTCORE_OPENAI_API_URL || 'https://api.openai.com/v1';
    return { provider, access: { ...shared, baseUrl, prompt: openai.prompt } };
  }

  /** For a model that OpenAI has switched off: its successor is stored. Tells whether there is one. */
  function replaceModel(model: string): boolean {
    const config = readSpeechConfig(settings.getClientValue(SPEECH_SETTING));
    const [successor, ...former] = OPENAI_STT_MODELS;
    const isOwn = config.provider === 'openai' && !config.openai.base_url.trim();
    if (!isOwn || !former.some((one) => one === model)) return false;
    settings.updateClient({ [SPEECH_SETTING]: { ...config, openai: { ...config.openai, model: successor } } });
    return true;
  }

  return { readAccess, replaceModel };
}

function originOf(address: string): string | undefined {
  return URL.parse(address.trim())?.origin;
}
