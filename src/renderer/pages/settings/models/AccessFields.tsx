import { useTranslation } from 'react-i18next';
import { Field } from '../../../base/forms/Field.tsx';
import { Checkbox, Input, Select } from '../../../base/kit/index.ts';
import { SecretInput } from '../../../base/widgets/SecretInput.tsx';
import {
  getPlatformAddress,
  getPlatformName,
  isKeyOptional,
  PLATFORMS,
  type ProviderForm,
  type ProviderFormErrors,
} from './provider-form.ts';

interface AccessFieldsProps {
  form: ProviderForm;
  errors: ProviderFormErrors;
  /** The provider's own words. */
  keyRefusal?: string;
  /** The keys are then masks, one a line, among which the user may add and remove. */
  isSaved: boolean;
  onChange(changes: Partial<ProviderForm>): void;
}

/** Platform, address and key. */
export function AccessFields({ form, errors, keyRefusal, isSaved, onChange }: AccessFieldsProps) {
  const { t } = useTranslation();
  const ownAddress = getPlatformAddress(form.platform);
  const markOptional = (label: string, isOptional: boolean) =>
    isOptional ? `${label} ${t('common.optional')}` : label;
  const keyProps = {
    dir: 'ltr',
    value: form.api_key,
    onChange: ({ target }: { target: { value: string } }) => onChange({ api_key: target.value }),
  };

  return (
    <>
      <Field label={t('settings.modelPlatform')}>
        {(control) => (
          <Select
            {...control}
            value={form.platform}
            options={PLATFORMS.map(({ id }) => ({ value: id, label: getPlatformName(id) }))}
            onChange={(platform) => onChange({ platform })}
          />
        )}
      </Field>
      <Field
        label={markOptional(t('settings.apiEndpoint'), ownAddress !== undefined)}
        aside={
          <Checkbox checked={form.is_full_url} onChange={({ target }) => onChange({ is_full_url: target.checked })}>
            {t('settings.fullUrl')}
          </Checkbox>
        }
        hint={t(form.is_full_url ? 'settings.fullUrlHint' : 'settings.baseUrlHint')}
        error={errors.base_url && t(errors.base_url)}
      >
        {(control) => (
          <Input
            {...control}
            dir="ltr"
            inputMode="url"
            value={form.base_url}
            placeholder={ownAddress ?? t('settings.speechToTextBaseUrlPlaceholder')}
            onChange={({ target }) => onChange({ base_url: target.value })}
          />
        )}
      </Field>
      <Field
        label={markOptional(t('settings.apiKey'), isKeyOptional(form.platform))}
        hint={isSaved ? t('settings.multiApiKeyEditTip') : undefined}
        error={errors.api_key ? t(errors.api_key) : keyRefusal}
      >
        {(control) =>
          isSaved ? (
            <Input.TextArea
              {...control}
              {...keyProps}
              autoSize={{ minRows: 2, maxRows: 6 }}
              // A single key is typed anew, not beside the old one, where the Tab key leaves the caret. Whoever comes back
              // from another window, and so from no other field, goes on where the caret was.
              onFocus={({ target, relatedTarget }) => relatedTarget && !target.value.includes('\n') && target.select()}
            />
          ) : (
            <SecretInput {...control} {...keyProps} />
          )
        }
      </Field>
    </>
  );
}
