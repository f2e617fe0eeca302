import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import useSWR from 'swr';
import { ipcBridge } from '../../../../common/api/ipc-bridge.ts';
import type { ChannelPluginStatus, ExtensionChannelField } from '../../../../common/records/channel.ts';
import { Field } from '../../../base/forms/Field.tsx';
import { SettingRow } from '../../../base/forms/Section.tsx';
import { Input, InputNumber, Switch, toast } from '../../../base/kit/index.ts';
import { resolveAssetUrl } from '../../../base/platform/asset-url.ts';
import { asText } from '../../../base/values/fields.ts';
import { KestSelect } from '../../../base/widgets/KestSelect.tsx';
import { SecretInput } from '../../../base/widgets/SecretInput.tsx';
import styles from '../channels.module.css';
import { ChannelCard } from './ChannelCard.tsx';
import {
  type FieldValues,
  findMissingField,
  listCallbackAddresses,
  listFields,
  WECOM_BOT_TYPE,
  withDefaults,
} from './extension-values.ts';
import type { ChannelActions } from './statuses.ts';

/** A channel of an extension, with a form made from the fields that it declares. */
export function ExtensionCard({ status, actions }: { status: ChannelPluginStatus; actions: ChannelActions }) {
  const { t } = useTranslation();
  const { name, type, extensionMeta: meta } = status;
  const [typed, setTyped] = useState<FieldValues>({});
  const values = withDefaults(meta, typed);
  const fields = listFields(meta);
  const description = meta?.description || (fields.length === 0 && t('settings.channels.extension.noConfig'));

  async function toggleExtensionChannel(isOn: boolean): Promise<void> {
    const id = status.id || type;
    if (!isOn) return void (await actions.disable(id, 'settings.channels.extension.disabled'));
    const missing = findMissingField(meta, values);
    if (missing) return toast.warning(t('settings.channels.extension.requiredField', { field: missing.label }));
    await actions.enable(id, values, 'settings.channels.extension.enabled');
  }

  const logo = meta?.icon && <img src={resolveAssetUrl(meta.icon)} alt={name} width={14} height={14} />;
  return (
    <ChannelCard title={name} logo={logo} status={status} isOpenAtFirst onToggleEnabled={toggleExtensionChannel}>
      {description && <p className={styles.quiet}>{description}</p>}
      {type === WECOM_BOT_TYPE && fields.length > 0 && <CallbackNotice values={values} />}
      {fields.map((field) => (
        <ExtensionField
          key={field.key}
          field={field}
          value={values[field.key]}
          onChange={(value) => setTyped({ ...typed, [field.key]: value })}
        />
      ))}
    </ChannelCard>
  );
}

function ExtensionField({
  field,
  value,
  onChange,
}: {
  field: ExtensionChannelField;
  value: unknown;
  onChange(value: unknown): void;
}) {
  const { t } = useTranslation();
  const label = field.required ? `${field.label} *` : field.label;
  if (field.type === 'boolean') {
    return (
      <SettingRow label={label}>
        {(id) => <Switch id={id} checked={Boolean(value)} onChange={(isOn) => onChange(isOn)} />}
      </SettingRow>
    );
  }

  function renderControl(id: string) {
    if (field.type === 'number') {
      return (
        <InputNumber
          id={id}
          style={{ width: '100%' }}
          value={typeof value === 'number' ? value : null}
          onChange={(number) => onChange(number ?? 0)}
        />
      );
    }
    if (field.type === 'select') {
      const options = field.options?.map((option) => ({ value: option, label: option }));
      const placeholder = t('settings.channels.extension.selectPlaceholder');
      return (
        <KestSelect<string>
          allowClear
          {...{ id, options, placeholder }}
          value={asText(value)}
          onChange={(option) => onChange(option)}
        />
      );
    }
    const Text = field.type === 'password' ? SecretInput : Input;
    return (
      <Text
        id={id}
        autoComplete="off"
        placeholder={field.label}
        value={asText(value)}
        onChange={({ target }) => onChange(target.value)}
      />
    );
  }
  return <Field label={label}>{({ id }) => renderControl(id)}</Field>;
}

function CallbackNotice({ values }: { values: FieldValues }) {
  const { t } = useTranslation();
  const { data: server } = useSWR('webui.status', () => ipcBridge.webui.getStatus.invoke(), {
    shouldRetryOnError: false,
  });
  return (
    <div className={styles.box} data-tone="warning">
      <strong>{t('settings.wecom.callbackTitle')}</strong>
      {listCallbackAddresses(server, values).map(({ labelKey, url }) => (
        <p key={labelKey}>
          {t(labelKey)} Callback URL: <code dir="ltr">{url}</code>
        </p>
      ))}
      <p>{t('settings.wecom.callbackHint')}</p>
      <p>{t('settings.wecom.callbackRecommendation')}</p>
    </div>
  );
}
