import { Cpu } from 'lucide-react';
import type { ReactNode } from 'react';
import { useTranslation } from 'react-i18next';
import type { ModelProvider } from '../../../../common/records/provider.ts';
import { EmptyState, FailedState, Skeleton } from '../../../base/widgets/states.tsx';
import { useProvidersQuery } from '../../../state/models/model-providers.ts';
import { ProviderCard } from './ProviderCard.tsx';

export function TextModels({ addButton, onEdit }: { addButton: ReactNode; onEdit(provider: ModelProvider): void }) {
  const { t } = useTranslation();
  const { data: providers, error, mutate } = useProvidersQuery();
  return (
    <>
      {Boolean(error) && <FailedState error={error} onRetry={() => mutate()} />}
      {!providers && !error && <Skeleton rows={4} />}
      {providers?.length === 0 && (
        <EmptyState icon={Cpu} text={t('settings.noConfiguredModels')}>
          {addButton}
        </EmptyState>
      )}
      {providers?.map((provider) => (
        <ProviderCard key={provider.id} provider={provider} onEdit={() => onEdit(provider)} />
      ))}
    </>
  );
}
