/*
 * Shows the switch that keeps the computer awake and, while it is on, a notice if the system has
 * refused. The switch reflects the stored setting rather than a state of its own.
 */
import { Info } from 'lucide-react';
import { useId } from 'react';
import { useTranslation } from 'react-i18next';
import useSWR from 'swr';
import { ipcBridge } from '../../../../common/api/ipc-bridge.ts';
import { Switch, Tooltip, toast } from '../../../base/kit/index.ts';
import { getErrorMessage } from '../../../base/values/error-message.ts';
import { storeClientSetting, useClientSetting } from '../../../state/settings/client-setting.ts';
import styles from './list.module.css';

const KEEP_AWAKE_SETTING = 'system.keepAwake';

export function KeepAwakeBanner() {
  const { t } = useTranslation();
  const id = useId();
  const isOn = useClientSetting(KEEP_AWAKE_SETTING) === true;
  // With the switch off the key is false, so SWR asks nothing.
  const { data: isRefused } = useSWR(
    isOn && 'system.keepAwakeRefused',
    () => ipcBridge.systemSettings.isKeepAwakeRefused.invoke(),
    // Each turn of the switch is a new question.
    { dedupingInterval: 0 },
  );

  function change(value: boolean): void {
    // Storing is not awaited; a failure only surfaces as a toast.
    storeClientSetting(KEEP_AWAKE_SETTING, value).catch((error: unknown) => toast.error(getErrorMessage(error)));
  }

  return (
    <div className={styles.banner}>
      <p>
        <Info aria-hidden />
        {t('cron.page.awakeBanner')}
      </p>
      <Tooltip title={t('cron.page.keepAwakeTooltip')}>
        <label htmlFor={id}>
          {t('cron.page.keepAwake')}
          <Switch id={id} checked={isOn} onChange={change} />
        </label>
      </Tooltip>
      {isOn && isRefused && <p role="status">{t('cron.page.keepAwakeRefused')}</p>}
    </div>
  );
}
