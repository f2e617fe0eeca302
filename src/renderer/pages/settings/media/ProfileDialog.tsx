import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { ipcBridge } from '../../../../common/api/ipc-bridge.ts';
import { ARK_BASE_URL, getMediaPreset } from '../../../../common/media-presets.ts';
import type { MediaKind, MediaPlatform, MediaProfile, MediaProfileDraft } from '../../../../common/records/media.ts';
import { Field } from '../../../base/forms/Field.tsx';
import { FormDialog } from '../../../base/forms/FormDialog.tsx';
import { AutoComplete, Button, Input, Select } from '../../../base/kit/index.ts';
import { unwrapBridgeResult } from '../../../base/transport/bridge-result.ts';
import { getErrorMessage } from '../../../base/values/error-message.ts';
import { SecretInput } from '../../../base/widgets/SecretInput.tsx';
import { InterfaceFields } from './InterfaceFields.tsx';

const PLATFORMS: MediaPlatform[] = ['compatible', 'ark'];

interface Props {
  kind: MediaKind;
  profile: MediaProfile | undefined;
  onSaved(): Promise<unknown>;
  onClosed(): void;
}

export function ProfileDialog({ kind, profile, onSaved, onClosed }: Props) {
  const { t } = useTranslation(undefined, { keyPrefix: 'settings.media' });
  const { t: tGlobal } = useTranslation();
  const blank = { kind, name: '', model: '', enabled: true, ...startPlatform(kind, 'compatible') };
  const [draft, setDraft] = useState<MediaProfileDraft>({ ...(profile ?? blank), apiKey: '' });
  const [offer, setOffer] = useState<{ isLoading?: boolean; models?: string[]; failure?: string }>({});
  const change = (changes: Partial<MediaProfileDraft>) => setDraft((former) => ({ ...former, ...changes }));
  /** Who looks at the other platform and comes back finds the address and the templates again. */
  const [left, setLeft] = useState<Partial<Record<MediaPlatform, MediaProfileDraft>>>({});
  const baseUrl = draft.baseUrl.trim();
  const hasAccess = baseUrl !== '' && (draft.apiKey.trim() !== '' || profile?.hasKey);

  function changePlatform(platform: MediaPlatform): void {
    setLeft({ ...left, [draft.platform]: draft });
    const { name, model, apiKey } = draft;
    change({ ...(left[platform] ?? startPlatform(kind, platform)), name, model, apiKey });
  }

  async function fetchModels(): Promise<void> {
    setOffer({ isLoading: true });
    try {
      const answer = await ipcBridge.mediaStudio.discover.invoke({
        id: draft.id,
        baseUrl,
        apiKey: draft.apiKey.trim(),
      });
      setOffer({ models: unwrapBridgeResult(answer) });
    } catch (error) {
      setOffer({ failure: getErrorMessage(error) });
    }
  }

  async function save(): Promise<boolean> {
    if (!hasAccess || !draft.model.trim()) throw new Error(t('requiredFields'));
    const name = draft.name.trim() || draft.model;
    unwrapBridgeResult(await ipcBridge.mediaStudio.saveProfile.invoke({ ...draft, baseUrl, name }));
    await onSaved();
    return true;
  }

  return (
    <FormDialog
      title={t(profile ? 'edit' : 'add')}
      subtitle={t(kind)}
      failureTitle={tGlobal('common.saveFailed')}
      onSave={save}
      onClosed={onClosed}
    >
      <Field label={t('platform')}>
        {(control) => (
          <Select
            {...control}
            value={draft.platform}
            options={PLATFORMS.map((value) => ({ value, label: t(`${value}Platform`) }))}
            onChange={changePlatform}
          />
        )}
      </Field>
      <Field label={t('baseUrl')}>
        {(control) => (
          <Input
            {...control}
            dir="ltr"
            inputMode="url"
            placeholder="https://api.example.com/v1"
            value={draft.baseUrl}
            onChange={({ target }) => change({ baseUrl: target.value })}
          />
        )}
      </Field>
      <Field label={t('apiKey')}>
        {(control) => (
          <SecretInput
            {...control}
            dir="ltr"
            placeholder={t(profile?.hasKey ? 'keepKey' : 'keyPlaceholder')}
            value={draft.apiKey}
            onChange={({ target }) => change({ apiKey: target.value })}
          />
        )}
      </Field>
      <Field
        label={t('model')}
        hint={offer.models?.length === 0 ? t('enterModel') : undefined}
        error={offer.failure}
        aside={
          <Button type="link" size="small" disabled={!hasAccess} loading={offer.isLoading} onClick={fetchModels}>
            {t('fetchModels')}
          </Button>
        }
      >
        {(control) => (
          <AutoComplete
            // A list that has arrived opens by itself.
            key={offer.models?.length}
            {...control}
            autoFocus={Boolean(offer.models)}
            defaultOpen={Boolean(offer.models?.length)}
            showSearch={{ filterOption: true }}
            placeholder={t('modelPlaceholder')}
            options={offer.models?.map((value) => ({ value }))}
            value={draft.model}
            onChange={(model) => change({ model })}
          />
        )}
      </Field>
      <Field label={`${t('name')} ${tGlobal('common.optional')}`}>
        {(control) => (
          <Input
            {...control}
            placeholder={draft.model}
            value={draft.name}
            onChange={({ target }) => change({ name: target.value })}
          />
        )}
      </Field>
      <InterfaceFields draft={draft} onChange={change} />
    </FormDialog>
  );
}

function startPlatform(kind: MediaKind, platform: MediaPlatform) {
  return { ...getMediaPreset(kind, platform), platform, baseUrl: platform === 'ark' ? ARK_BASE_URL : '' };
}
