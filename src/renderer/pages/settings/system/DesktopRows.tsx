import { useEffect } from 'react';
import { useTranslation } from 'react-i18next';
import useSWR from 'swr';
import { ipcBridge } from '../../../../common/api/ipc-bridge.ts';
import type { SuccessAnswer } from '../../../../common/records/host-answer.ts';
import { toastFailure } from '../../../base/forms/feedback.ts';
import { SettingRow } from '../../../base/forms/Section.tsx';
import { leaveApplication } from '../../../base/forms/unsaved.ts';
import { Button, dialog, Switch, toast } from '../../../base/kit/index.ts';
import { getErrorMessage } from '../../../base/values/error-message.ts';
import { restartApplication } from './restart.ts';

/** Rows that the host answers, which a page in a browser does not have. */

const { application, systemSettings } = ipcBridge;

export function StartOnBootRow() {
  const { t } = useTranslation();
  const { data: status, error, mutate } = useStartOnBootStatus();

  function setEnabled(enabled: boolean): void {
    mutate(application.setStartOnBoot.invoke({ enabled }).then(unwrap)).catch((failure: unknown) =>
      toast.error(getErrorMessage(failure) || t('settings.startOnBootUpdateFailed')),
    );
  }

  const description = t(status?.supported === false ? 'settings.startOnBootUnsupported' : 'settings.startOnBootDesc');
  return (
    <SettingRow label={t('settings.startOnBoot')} description={getErrorMessage(error) || description}>
      {(id) => (
        <Switch id={id} checked={status?.enabled ?? false} disabled={!status?.supported} onChange={setEnabled} />
      )}
    </SettingRow>
  );
}

export function CloseToTrayRow() {
  const { t } = useTranslation();
  const { data: isOn, mutate } = useSWR('system.closeToTray', () => systemSettings.getCloseToTray.invoke());

  const { data: hasIcon = true, mutate: askForIcon } = useSWR(isOn ? 'system.trayIcon' : null, () =>
    systemSettings.hasTrayIcon.invoke(),
  );

  function setEnabled(enabled: boolean): void {
    const stored = systemSettings.setCloseToTray.invoke({ enabled }).then(() => enabled);
    mutate(stored, { optimisticData: enabled })
      .then(() => askForIcon())
      .catch(toastFailure());
  }

  return (
    <SettingRow
      label={t('settings.closeToTray')}
      description={isOn && !hasIcon ? t('settings.closeToTrayMissing') : undefined}
    >
      {(id) => <Switch id={id} checked={isOn ?? false} disabled={isOn === undefined} onChange={setEnabled} />}
    </SettingRow>
  );
}

export function HardwareAccelerationRow() {
  const { t } = useTranslation();
  const { data: status, mutate } = useSWR('system.gpu', () => application.getGpuStatus.invoke().then(unwrap));
  if (!status) return null;
  const isOn = status.userOverride ? status.userOverride === 'force-on' : !status.autoDisabled;

  async function storeAndRestart(isWanted: boolean): Promise<void> {
    await mutate(application.setGpuOverride.invoke({ override: isWanted ? 'force-on' : 'force-off' }).then(unwrap));
    await restartApplication();
  }

  function confirm(isWanted: boolean): void {
    dialog.confirm({
      title: t('settings.updateConfirm'),
      content: t('settings.hardwareAccelerationRestartConfirm'),
      okText: t('common.confirm'),
      cancelText: t('common.cancel'),
      onOk: () =>
        leaveApplication(() =>
          storeAndRestart(isWanted).catch(() => toast.error(t('settings.hardwareAccelerationUpdateFailed'))),
        ),
    });
  }

  const description = t(`settings.hardwareAcceleration${status.autoDisabled ? 'AutoDisabled' : 'Desc'}`);
  return (
    <SettingRow label={t('settings.hardwareAcceleration')} description={description}>
      {(id) => <Switch id={id} checked={isOn} onChange={confirm} />}
    </SettingRow>
  );
}

/** Only in a development run. */
export function DevToolsRow() {
  const { t } = useTranslation();
  const isPackaged = useStartOnBootStatus().data?.isPackaged ?? true;
  const { data: isOpen, mutate } = useSWR('system.devTools', () => application.isDevToolsOpened.invoke());
  useEffect(() => application.devToolsStateChanged.on((state) => void mutate(state.isOpen)), [mutate]);
  if (isPackaged) return null;
  return (
    <SettingRow label={t('settings.devTools')}>
      <Button onClick={() => mutate(application.openDevTools.invoke()).catch(toastFailure('common.failed'))}>
        {t(isOpen ? 'settings.closeDevTools' : 'settings.openDevTools')}
      </Button>
    </SettingRow>
  );
}

function useStartOnBootStatus() {
  return useSWR('system.startOnBoot', () => application.getStartOnBootStatus.invoke().then(unwrap));
}

function unwrap<Data>({ success, data, msg }: SuccessAnswer<Data>): Data {
  if (!success || !data) throw new Error(msg);
  return data;
}
