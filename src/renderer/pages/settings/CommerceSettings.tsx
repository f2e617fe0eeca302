import { Cpu, Plus } from 'lucide-react';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { useSearchParams } from 'react-router';
import type { ModelProvider } from '../../../common/records/provider.ts';
import { Button } from '../../base/kit/index.ts';
import { EmptyState, FailedState, Skeleton } from '../../base/widgets/states.tsx';
import { SettingsPageWrapper } from '../../features/settings-frame/SettingsPageWrapper.tsx';
import { useProvidersQuery } from '../../state/models/model-providers.ts';
import { ProviderCard } from './models/ProviderCard.tsx';
import { ProviderDialog } from './models/ProviderDialog.tsx';

/** The Model page: the user's providers and their models. */
export function CommerceSettings() {
  const { t } = useTranslation();
  const { data: providers, error, mutate } = useProvidersQuery();
  const [query, setQuery] = useSearchParams();
  const [editing, setEditing] = useState<{ provider?: ModelProvider } | undefined>(query.has('add') ? {} : undefined);
  const isEmpty = providers?.length === 0;

  function closeDialog(): void {
    setEditing(undefined);
    if (query.has('add')) setQuery({}, { replace: true });
  }

  const addButton = (
    <Button type="primary" icon={<Plus size={16} />} onClick={() => setEditing({})}>
      {t('settings.addModel')}
    </Button>
  );

  return (
    <SettingsPageWrapper
      title={t('settings.model')}
      description={t('settings.modelDescription')}
      actions={providers && !isEmpty && addButton}
    >
      {Boolean(error) && <FailedState error={error} onRetry={() => mutate()} />}
      {!providers && !error && <Skeleton rows={4} />}
      {isEmpty && (
        <EmptyState icon={Cpu} text={t('settings.noConfiguredModels')}>
          {addButton}
        </EmptyState>
      )}
      {providers?.map((provider) => (
        <ProviderCard key={provider.id} provider={provider} onEdit={() => setEditing({ provider })} />
      ))}
      {editing && <ProviderDialog provider={editing.provider} onClosed={closeDialog} />}
    </SettingsPageWrapper>
  );
}
