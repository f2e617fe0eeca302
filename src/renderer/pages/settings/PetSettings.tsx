import { useTranslation } from 'react-i18next';
import useSWR from 'swr';
import { ipcBridge } from '../../../common/api/ipc-bridge.ts';
import { PET_SIZES } from '../../../common/pet.ts';
import { toastFailure } from '../../base/forms/feedback.ts';
import { SettingRow } from '../../base/forms/Section.tsx';
import { Radio, Switch } from '../../base/kit/index.ts';
import { isDesktopApp } from '../../base/platform/platform.ts';
import { EmptyState, FailedState, Skeleton } from '../../base/widgets/states.tsx';
import { SettingsPageWrapper } from '../../features/settings-frame/SettingsPageWrapper.tsx';

const { systemSettings } = ipcBridge;

async function loadPetSettings() {
  const [enabled, size, dnd, confirmEnabled] = await Promise.all([
    systemSettings.getPetEnabled.invoke(),
    systemSettings.getPetSize.invoke(),
    systemSettings.getPetDnd.invoke(),
    systemSettings.getPetConfirmEnabled.invoke(),
  ]);
  return { enabled, size, dnd, confirmEnabled };
}

export function PetSettings() {
  const { t } = useTranslation();
  return (
    <SettingsPageWrapper title={t('pet.desktopPet')}>
      {isDesktopApp() ? <PetRows /> : <EmptyState text={t('pet.desktopOnly')} />}
    </SettingsPageWrapper>
  );
}

function PetRows() {
  const { t } = useTranslation();
  const { data: settings, error, mutate } = useSWR('pet.settings', loadPetSettings);
  if (!settings) return error ? <FailedState error={error} onRetry={mutate} /> : <Skeleton rows={4} />;

  const change = (changes: Partial<typeof settings>, stored: Promise<void>) =>
    mutate(stored.then(loadPetSettings), { optimisticData: { ...settings, ...changes } }).catch(toastFailure());
  const disabled = !settings.enabled;
  return (
    <div>
      <SettingRow label={t('pet.enable')}>
        {(id) => (
          <Switch
            id={id}
            checked={settings.enabled}
            onChange={(enabled) => change({ enabled }, systemSettings.setPetEnabled.invoke({ enabled }))}
          />
        )}
      </SettingRow>
      <SettingRow label={t('pet.size')}>
        <Radio.Group
          aria-label={t('pet.size')}
          disabled={disabled}
          value={settings.size}
          options={PET_SIZES.map(({ px, label }) => ({ value: px, label: t(label, { px }) }))}
          onChange={({ target: { value: size } }) => change({ size }, systemSettings.setPetSize.invoke({ size }))}
        />
      </SettingRow>
      <SettingRow label={t('pet.dnd')} description={t('pet.dndDescription')}>
        {(id) => (
          <Switch
            id={id}
            disabled={disabled}
            checked={settings.dnd}
            onChange={(dnd) => change({ dnd }, systemSettings.setPetDnd.invoke({ dnd }))}
          />
        )}
      </SettingRow>
      <SettingRow label={t('pet.confirmBubble')} description={t('pet.confirmBubbleDescription')}>
        {(id) => (
          <Switch
            id={id}
            disabled={disabled}
            checked={settings.confirmEnabled}
            onChange={(enabled) =>
              change({ confirmEnabled: enabled }, systemSettings.setPetConfirmEnabled.invoke({ enabled }))
            }
          />
        )}
      </SettingRow>
    </div>
  );
}
