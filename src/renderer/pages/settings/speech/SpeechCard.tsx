import { useEffect, useEffectEvent, useState } from 'react';
import { useTranslation } from 'react-i18next';
import {
  DEEPGRAM_STT_MODELS,
  OPENAI_STT_MODELS,
  readSpeechConfig,
  SPEECH_SETTING,
  type SpeechToTextConfig,
} from '../../../../common/records/speech.ts';
import { parseUrl } from '../../../../common/values.ts';
import { Field } from '../../../base/forms/Field.tsx';
import { toastFailure } from '../../../base/forms/feedback.ts';
import { Section } from '../../../base/forms/Section.tsx';
import { withoutSaved } from '../../../base/forms/unsaved.ts';
import { AutoComplete, Input, Switch, toast } from '../../../base/kit/index.ts';
import { KestSelect } from '../../../base/widgets/KestSelect.tsx';
import { SecretInput } from '../../../base/widgets/SecretInput.tsx';
import {
  getSpeechSource,
  getSttStreamingSupport,
  type SpeechSource,
} from '../../../features/speech/streaming-support.ts';
import { changeClientSetting, useClientSetting } from '../../../state/settings/client-setting.ts';
import { SpeechTest } from './SpeechTest.tsx';
import styles from './speech.module.css';

const SOURCE_NAMES = { openai: 'OpenAI', deepgram: 'Deepgram', custom: 'Custom' };
/** Each in its own words. What is spoken need not be the language of the window. */
const LANGUAGES = [
  { value: 'zh-CN', label: '中文（简体）' },
  { value: 'zh-TW', label: '中文（繁體）' },
  { value: 'en', label: 'English' },
  { value: 'ja', label: '日本語' },
  { value: 'ko', label: '한국어' },
  { value: 'es', label: 'Español' },
  { value: 'fr', label: 'Français' },
  { value: 'de', label: 'Deutsch' },
  { value: 'pt', label: 'Português' },
  { value: 'ru', label: 'Русский' },
  { value: 'tr', label: 'Türkçe' },
  { value: 'uk', label: 'Українська' },
];
/** OpenAI knows only "zh", and writes in the script of its prompt. */
const TRADITIONAL_CHINESE_PROMPT = '以下是普通話的句子。';

export function SpeechCard() {
  const { t } = useTranslation();
  const config = readSpeechConfig(useClientSetting(SPEECH_SETTING));
  return (
    <Section
      title={t('settings.speechToText')}
      description={t('settings.speechToTextDescription')}
      action={
        <Switch
          aria-label={t('settings.speechToText')}
          checked={config.enabled}
          onChange={(enabled) => store((stored) => ({ ...stored, enabled })).catch(toastFailure())}
        />
      }
    >
      {config.enabled && <SpeechFields stored={config} />}
    </Section>
  );
}

/** Answers what the backend shows afterwards: masks, and no key for an address that has changed. */
async function store(change: (stored: SpeechToTextConfig) => SpeechToTextConfig): Promise<SpeechToTextConfig> {
  return readSpeechConfig(await changeClientSetting(SPEECH_SETTING, (stored) => change(readSpeechConfig(stored))));
}

function SpeechFields({ stored }: { stored: SpeechToTextConfig }) {
  const { t } = useTranslation();
  const [source, setSource] = useState(getSpeechSource(stored));
  /** Text fields that are being typed in; they are stored when they lose the focus, and stay here until they are. */
  const [typed, setTyped] = useState<{ base_url?: string; api_key?: string; model?: string }>({});
  const provider = source === 'deepgram' ? source : 'openai';
  const fields = { base_url: '', ...stored[provider], ...typed };
  const lacksAddress = source === 'custom' && !/^https?:$/.test(parseUrl(fields.base_url)?.protocol ?? '');
  const models: readonly string[] = provider === 'openai' ? OPENAI_STT_MODELS : DEEPGRAM_STT_MODELS;

  /** Resolves to nothing when it was not stored. Without an address, the key of a custom service would go to OpenAI. */
  async function save(changes: Partial<SpeechToTextConfig['openai']> = {}): Promise<SpeechToTextConfig | undefined> {
    const sent = { ...typed, ...changes };
    setTyped(sent);
    if (lacksAddress) return undefined;
    try {
      const saved = await store((current) => ({
        ...current,
        provider,
        [provider]: { ...current[provider], ...sent },
      }));
      setTyped((latest) => withoutSaved(latest, sent));
      return saved;
    } catch (error) {
      // A choice goes back to what is stored. A key would have to be found and pasted again.
      setTyped((latest) => withoutSaved(latest, changes));
      return void toastFailure()(error);
    }
  }

  const leave = useEffectEvent(() => void (Object.keys(typed).length > 0 && save()));
  // A notification or a key leads to another page while a field has the focus.
  useEffect(() => () => leave(), []);

  function changeSource(next: SpeechSource): void {
    setSource(next);
    setTyped({});
    store(({ openai, ...others }) => {
      const model = OPENAI_STT_MODELS.find((one) => one === openai.model) ?? OPENAI_STT_MODELS[0];
      return {
        ...others,
        provider: next === 'deepgram' ? next : 'openai',
        openai: next === 'openai' ? { ...openai, base_url: '', model } : openai,
      };
    }).catch(toastFailure());
  }

  async function prepareTest(): Promise<boolean> {
    if (lacksAddress) toast.warning(t('settings.speechToTextBaseUrlInvalid'));
    const saved = await save();
    const lacksKey = saved && source !== 'custom' && !saved[provider].api_key;
    if (lacksKey) toast.warning(t('settings.speechToTextTestMissingKey'));
    return saved !== undefined && !lacksKey;
  }

  const editing = (name: keyof typeof typed) => ({
    value: fields[name],
    onChange: ({ target }: { target: { value: string } }) => setTyped({ ...typed, [name]: target.value }),
    onBlur: () => name in typed && void save(),
  });
  const badgeOf = (model: string) =>
    t(
      getSttStreamingSupport(source, model) === 'supported'
        ? 'settings.speechToTextStreamingBadge'
        : 'settings.speechToTextWholeBadge',
    );
  const labelOf = (key: string, isRequired: boolean) =>
    `${t(key)} (${t(isRequired ? 'settings.speechToTextRequired' : 'settings.speechToTextOptional')})`;

  return (
    <div className={styles.fields}>
      <Field label={t('settings.speechToTextSource')}>
        {(control) => (
          <KestSelect<SpeechSource>
            {...control}
            value={source}
            onChange={changeSource}
            options={Object.entries(SOURCE_NAMES).map(([value, name]) => ({
              value,
              label: t(`settings.speechToTextSource${name}`),
            }))}
          />
        )}
      </Field>
      {source === 'custom' && (
        <Field
          label={labelOf('settings.speechToTextBaseUrl', true)}
          error={lacksAddress && fields.base_url ? t('settings.speechToTextBaseUrlInvalid') : undefined}
        >
          {(control) => (
            <Input
              {...control}
              {...editing('base_url')}
              dir="ltr"
              placeholder={t('settings.speechToTextBaseUrlPlaceholder')}
            />
          )}
        </Field>
      )}
      <Field label={labelOf('settings.speechToTextApiKey', source !== 'custom')}>
        {(control) => <SecretInput {...control} {...editing('api_key')} onFocus={({ target }) => target.select()} />}
      </Field>
      <Field label={t('settings.speechToTextModel')}>
        {(control) =>
          source === 'custom' ? (
            <AutoComplete
              {...control}
              {...editing('model')}
              options={models.map((value) => ({ value }))}
              placeholder={t('settings.speechToTextModelPlaceholder')}
              onChange={(model) => setTyped({ ...typed, model })}
            />
          ) : (
            <KestSelect<string>
              {...control}
              value={fields.model}
              options={models.map((value) => ({ value, label: `${value} · ${badgeOf(value)}` }))}
              onChange={(model) => save({ model })}
            />
          )
        }
      </Field>
      <Field label={t('settings.speechToTextLanguage')}>
        {(control) => (
          <KestSelect<string>
            {...control}
            value={fields.language}
            options={[{ value: '', label: t('settings.speechToTextLanguageAuto') }, ...LANGUAGES]}
            onChange={(language) => save({ language, prompt: language === 'zh-TW' ? TRADITIONAL_CHINESE_PROMPT : '' })}
          />
        )}
      </Field>
      <SpeechTest prepare={prepareTest} />
    </div>
  );
}
