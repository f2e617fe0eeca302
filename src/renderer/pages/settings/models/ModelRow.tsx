import { HeartPulse, Settings2, Trash2 } from 'lucide-react';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { ModelProvider } from '../../../../common/records/provider.ts';
import { confirmDelete, toastFailure } from '../../../base/forms/feedback.ts';
import { FailureDetail, Status } from '../../../base/forms/Status.tsx';
import { Switch } from '../../../base/kit/index.ts';
import { formatNumber } from '../../../base/language/format.ts';
import { EllipsisText } from '../../../base/widgets/EllipsisText.tsx';
import { IconButton } from '../../../base/widgets/IconButton.tsx';
import { ModelDialog } from './ModelDialog.tsx';
import { removeModel, switchModel } from './model-changes.ts';
import styles from './ProviderCard.module.css';
import { changeProvider, checkModelHealth } from './provider-actions.ts';

const MILLISECONDS: Intl.NumberFormatOptions = { style: 'unit', unit: 'millisecond' };

export function ModelRow({ provider, model }: { provider: ModelProvider; model: string }) {
  const { t, i18n } = useTranslation();
  const [isChecking, setChecking] = useState(false);
  const [isConfiguring, setConfiguring] = useState(false);
  const isEnabled = provider.model_enabled?.[model] !== false;
  const health = provider.model_health?.[model];

  async function check(): Promise<void> {
    setChecking(true);
    await checkModelHealth(provider.id, model).catch(toastFailure('common.failed'));
    setChecking(false);
  }

  function setEnabled(isOn: boolean): void {
    changeProvider(provider.id, (saved) => switchModel(saved, model, isOn)).catch(
      toastFailure('settings.saveModelConfigFailed'),
    );
  }

  function askToDelete(): void {
    const remove = () => changeProvider(provider.id, (saved) => removeModel(saved, model));
    confirmDelete({ name: model, question: t('settings.deleteModelConfirm'), remove });
  }

  return (
    <li className={styles.model}>
      <div className={styles.line}>
        <div className={styles.summary} aria-live="polite">
          <EllipsisText data-off={!isEnabled || !provider.enabled}>{model}</EllipsisText>
          {health?.status === 'healthy' && (
            <Status tone="success">
              {t('settings.latency')} {formatNumber(health.latency ?? 0, i18n.language, MILLISECONDS)}
            </Status>
          )}
          {health?.status === 'unhealthy' && <Status tone="danger">{t('common.failed')}</Status>}
        </div>
        <div className={styles.actions}>
          <IconButton icon={HeartPulse} label={t('settings.healthCheck')} isBusy={isChecking} onClick={check} />
          <IconButton icon={Settings2} label={t('settings.configureModel')} onClick={() => setConfiguring(true)} />
          <IconButton icon={Trash2} label={t('common.remove')} isDanger onClick={askToDelete} />
          <span className={styles.switch}>
            <Switch aria-label={model} checked={isEnabled} onChange={setEnabled} />
          </span>
        </div>
      </div>
      {health?.error && <FailureDetail text={health.error} />}
      {isConfiguring && <ModelDialog provider={provider} model={model} onClosed={() => setConfiguring(false)} />}
    </li>
  );
}
