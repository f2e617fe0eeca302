import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { ModelProvider } from '../../../../common/records/provider.ts';
import { Field } from '../../../base/forms/Field.tsx';
import { FormDialog } from '../../../base/forms/FormDialog.tsx';
import { Select } from '../../../base/kit/index.ts';
import { configureModel, type ModelConfiguration, readConfiguration, speaksOpenAi } from './model-changes.ts';
import { changeProvider } from './provider-actions.ts';
import { getPlatformName } from './provider-form.ts';

const PROTOCOLS = ['openai', 'anthropic', 'gemini'];

interface ModelDialogProps {
  provider: ModelProvider;
  model: string;
  onClosed(): void;
}

/** How one model is spoken to. */
export function ModelDialog({ provider, model, onClosed }: ModelDialogProps) {
  const { t } = useTranslation();
  const [configuration, setConfiguration] = useState(readConfiguration(provider, model));
  const automatic = { value: 'auto', label: t('settings.modelSettingAuto') };
  const choosesProtocol = provider.platform === 'new-api' || provider.model_protocols?.[model] !== undefined;

  function bind<Name extends keyof ModelConfiguration>(name: Name) {
    const onChange = (value: ModelConfiguration[Name]) => setConfiguration({ ...configuration, [name]: value });
    return { value: configuration[name], onChange };
  }

  async function save(): Promise<boolean> {
    await changeProvider(provider.id, (saved) => configureModel(saved, model, configuration));
    return true;
  }

  return (
    <FormDialog
      title={t('settings.configureModel')}
      subtitle={model}
      failureTitle={t('settings.saveModelConfigFailed')}
      onSave={save}
      onClosed={onClosed}
    >
      {choosesProtocol && (
        <Field label={t('settings.modelProtocol')} hint={t('settings.modelProtocolTip')}>
          {(control) => (
            <Select
              {...control}
              {...bind('protocol')}
              options={[automatic, ...PROTOCOLS.map((value) => ({ value, label: getPlatformName(value) }))]}
            />
          )}
        </Field>
      )}
      <Field label={t('settings.imageInput')} hint={t('settings.imageInputTip')}>
        {(control) => (
          <Select
            {...control}
            {...bind('imageInput')}
            options={[
              automatic,
              { value: 'on', label: t('settings.imageInputSupported') },
              { value: 'off', label: t('settings.imageInputUnsupported') },
            ]}
          />
        )}
      </Field>
      <Field label={t('settings.openAiApiMode')} hint={t('settings.openAiApiModeTip')}>
        {(control) => (
          <Select
            {...control}
            {...bind('apiMode')}
            disabled={!speaksOpenAi(provider, configuration)}
            options={[
              automatic,
              { value: 'chat_completions', label: t('settings.openAiApiModeChatCompletions') },
              { value: 'responses', label: t('settings.openAiApiModeResponses') },
            ]}
          />
        )}
      </Field>
    </FormDialog>
  );
}
