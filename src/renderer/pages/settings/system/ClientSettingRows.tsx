import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { toastFailure } from '../../../base/forms/feedback.ts';
import { SettingRow } from '../../../base/forms/Section.tsx';
import { InputNumber, Switch } from '../../../base/kit/index.ts';
import { storeClientSetting, useClientSetting } from '../../../state/settings/client-setting.ts';
import styles from './system.module.css';
import { clampTimeout, type Timeout } from './timeouts.ts';

interface SwitchRowProps {
  settingKey: string;
  label: string;
  isOnByDefault?: boolean;
}

export function ClientSwitchRow({ settingKey, label, isOnByDefault = false }: SwitchRowProps) {
  const value = useClientSetting(settingKey);
  return (
    <SettingRow label={label}>
      {(id) => (
        <Switch
          id={id}
          checked={typeof value === 'boolean' ? value : isOnByDefault}
          onChange={(isOn) => storeClientSetting(settingKey, isOn).catch(toastFailure())}
        />
      )}
    </SettingRow>
  );
}

/** Stores a number when it is complete: the "30" on the way to "3000" must not end a running turn. */
export function TimeoutRow({ timeout }: { timeout: Timeout }) {
  const { t } = useTranslation();
  const { key, label, description, min, max, step } = timeout;
  const stored = clampTimeout(timeout, useClientSetting(key));
  const [typed, setTyped] = useState<number | null>();

  function store(value: unknown): void {
    setTyped(undefined);
    const next = clampTimeout(timeout, value);
    if (next !== stored) storeClientSetting(key, next).catch(toastFailure());
  }

  const storeTyped = () => typed !== undefined && store(typed);

  return (
    <SettingRow label={t(label)} description={description && t(description)}>
      {(id) => (
        <InputNumber
          id={id}
          className={styles.number}
          aria-valuemin={min}
          aria-valuemax={max}
          step={step}
          value={typed === undefined ? stored : typed}
          onChange={setTyped}
          onStep={store}
          onBlur={storeTyped}
          onPressEnter={storeTyped}
        />
      )}
    </SettingRow>
  );
}
