import { Eraser, Pencil, Trash2 } from 'lucide-react';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { ModelProvider } from '../../../../common/records/provider.ts';
import { confirmDelete, toastFailure } from '../../../base/forms/feedback.ts';
import { Button, Switch, toast } from '../../../base/kit/index.ts';
import { EllipsisText } from '../../../base/widgets/EllipsisText.tsx';
import { IconButton } from '../../../base/widgets/IconButton.tsx';
import { ModelRow } from './ModelRow.tsx';
import styles from './ProviderCard.module.css';
import { changeProvider, deleteProvider } from './provider-actions.ts';
import { getPlatformName, splitKeys } from './provider-form.ts';

/** A gateway may list hundreds. */
const MODELS_SHOWN_AT_FIRST = 6;
const MODELS_SHOWN_PER_STEP = 50;

export function ProviderCard({ provider, onEdit }: { provider: ModelProvider; onEdit(): void }) {
  const { t } = useTranslation();
  const { id, name, models } = provider;
  const [shownCount, setShownCount] = useState(MODELS_SHOWN_AT_FIRST);
  const saveFailed = toastFailure('settings.saveModelConfigFailed');
  const facts = [
    getPlatformName(provider.platform),
    t('settings.providerModels', { count: models.length }),
    t('settings.providerKeys', { count: splitKeys(provider.api_key).length }),
  ];

  function clearHealth(): void {
    const cleared = changeProvider(id, () => ({ model_health: {} }));
    cleared.then(() => toast.success(t('settings.healthStatusCleared')), saveFailed);
  }

  function askToDelete(): void {
    confirmDelete({ name, question: t('settings.deleteAllModelConfirm'), remove: () => deleteProvider(id) });
  }

  return (
    <section className={styles.card} aria-label={name}>
      <header className={styles.header}>
        <div className={styles.heading}>
          <h2 className={styles.name}>
            <EllipsisText>{name}</EllipsisText>
          </h2>
          <p className={styles.facts}>{facts.join(' · ')}</p>
        </div>
        <div className={styles.actions}>
          {Object.keys(provider.model_health ?? {}).length > 0 && (
            <IconButton icon={Eraser} label={t('settings.clearStatus')} onClick={clearHealth} />
          )}
          <IconButton icon={Pencil} label={t('settings.editModel')} onClick={onEdit} />
          <IconButton icon={Trash2} label={t('common.delete')} isDanger onClick={askToDelete} />
          <span className={styles.switch}>
            <Switch
              aria-label={name}
              checked={provider.enabled}
              onChange={(enabled) => changeProvider(id, () => ({ enabled })).catch(saveFailed)}
            />
          </span>
        </div>
      </header>
      <ul className={styles.models}>
        {models.slice(0, shownCount).map((model) => (
          <ModelRow key={model} provider={provider} model={model} />
        ))}
      </ul>
      <footer className={styles.footer}>
        {models.length === 0 && <p className={styles.facts}>{t('settings.addModelNoExisting')}</p>}
        {models.length > shownCount && (
          <Button type="text" size="small" onClick={() => setShownCount(shownCount + MODELS_SHOWN_PER_STEP)}>
            {t('settings.addModelMoreCount', { count: models.length - shownCount })}
          </Button>
        )}
      </footer>
    </section>
  );
}
