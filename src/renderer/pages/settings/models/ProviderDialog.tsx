import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { ModelProvider } from '../../../../common/records/provider.ts';
import { Field } from '../../../base/forms/Field.tsx';
import { FormDialog } from '../../../base/forms/FormDialog.tsx';
import { Input, Select, type SelectProps, toast } from '../../../base/kit/index.ts';
import { AccessFields } from './AccessFields.tsx';
import { addProvider, changeProvider } from './provider-actions.ts';
import {
  EMPTY_PROVIDER_FORM,
  findAccessErrors,
  findFormErrors,
  type ProviderForm,
  type ProviderFormErrors,
  suggestName,
  toProviderChanges,
  toProviderDraft,
  toProviderForm,
} from './provider-form.ts';
import { useOfferedModels } from './use-offered-models.ts';

type Sorting = NonNullable<Exclude<SelectProps['showSearch'], boolean | undefined>['filterSort']>;

/** Adds a provider, or edits the given one. */
export function ProviderDialog({ provider, onClosed }: { provider?: ModelProvider; onClosed(): void }) {
  const { t } = useTranslation();
  const [form, setForm] = useState(provider ? toProviderForm(provider) : EMPTY_PROVIDER_FORM);
  // A field is not called wrong before the user has gone past it.
  const [passed, setPassed] = useState<'nothing' | 'access' | 'all'>('nothing');
  const errors: ProviderFormErrors = { nothing: {}, access: findAccessErrors(form), all: findFormErrors(form) }[passed];
  const change = (changes: Partial<ProviderForm>) => setForm((current) => ({ ...current, ...changes }));

  const offer = useOfferedModels(form, provider?.id, (base_url) => {
    change({ base_url });
    toast.info(t('settings.baseUrlAutoFix', { base_url }));
  });
  const isKeyRefused = /\(HTTP 40[13]\)$|api.key/i.test(offer.error ?? '');
  const hasMoved = provider !== undefined && form.base_url !== provider.base_url;
  const lostModel = hasMoved ? form.models.find((model) => offer.models?.includes(model) === false) : undefined;

  /** Enter takes the first option: the model whose whole name was typed, or one that it begins, before the text itself. */
  const filterSort: Sorting = (first, second, { searchValue }) => {
    const textRank = offer.models?.includes(searchValue) ? -1 : 1;
    const rank = ({ value }: typeof first) => (value === searchValue ? textRank : 0);
    return rank(first) - rank(second);
  };

  function loadModels(): void {
    if (passed === 'nothing') setPassed('access');
    if (isEmpty(findAccessErrors(form))) void offer.load();
  }

  async function save(): Promise<boolean> {
    setPassed('all');
    if (!isEmpty(findFormErrors(form))) return false;
    if (provider) await changeProvider(provider.id, (saved) => toProviderChanges(form, provider, saved));
    else await addProvider(toProviderDraft(form));
    return true;
  }

  return (
    <FormDialog
      title={t(provider ? 'settings.editModel' : 'settings.addModel')}
      failureTitle={t('settings.saveModelConfigFailed')}
      onSave={save}
      onClosed={onClosed}
    >
      <AccessFields
        form={form}
        errors={errors}
        keyRefusal={isKeyRefused ? offer.error : undefined}
        isSaved={provider !== undefined}
        onChange={(changes) => {
          change(changes);
          offer.forget();
        }}
      />
      <Field
        label={t('settings.modelName')}
        hint={lostModel && t('settings.modelNotFoundAfterUrlChange', { model: lostModel })}
        error={(isKeyRefused ? undefined : offer.error) ?? (errors.models && t(errors.models))}
      >
        {(control) => (
          <Select
            {...control}
            mode="tags"
            showSearch={{ filterSort }}
            value={form.models}
            options={offer.models?.map((value) => ({ value }))}
            placeholder={t('settings.addModelPlaceholder')}
            // Routers have names such as "provider,model", and list none. There a blank must follow the comma.
            tokenSeparators={[offer.models ? ',' : ', ', '\n']}
            maxTagCount={20}
            loading={offer.isLoading}
            notFoundContent={offer.isLoading ? t('common.loading') : null}
            onOpenChange={(isOpen) => isOpen && loadModels()}
            onChange={(models) => change({ models })}
          />
        )}
      </Field>
      <Field label={`${t('settings.platformName')} ${t('common.optional')}`}>
        {(control) => (
          <Input
            {...control}
            value={form.name}
            placeholder={suggestName(form)}
            onChange={({ target }) => change({ name: target.value })}
          />
        )}
      </Field>
    </FormDialog>
  );
}

function isEmpty(errors: object): boolean {
  return Object.keys(errors).length === 0;
}
