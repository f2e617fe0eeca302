/*
 * Connects the model picker to configured providers. Providers become groups of entries with
 * combined ids, and a chosen id is turned back into the provider and model that the caller
 * expects.
 */
import type { ModelChoice } from '../../../../common/records/model.ts';
import type { ModelProvider } from '../../../../common/records/provider.ts';
import { useAuth } from '../../../base/auth/AuthProvider.tsx';
import { buildProviderGroups, findProviderModel, toModelEntryId } from '../model-menu.ts';
import { ModelPicker } from './ModelPicker.tsx';

interface ProviderModelPickerProps {
  label: string;
  testId: string;
  providers: readonly ModelProvider[];
  current: ModelChoice | undefined;
  loading?: boolean;
  onSelect(provider: ModelProvider, model: string): void;
}

/** Opens also without a single model, because the way to add one is inside. An account has no such way. */
export function ProviderModelPicker({ providers, current, onSelect, ...pill }: ProviderModelPickerProps) {
  // Decides two things below: whether adding a model is offered, and whether an empty provider
  // list disables the picker.
  const { commercial } = useAuth();
  return (
    <ModelPicker
      {...pill}
      offersAddModel={!commercial}
      disabled={pill.loading || (commercial && providers.length === 0)}
      groups={buildProviderGroups(providers)}
      currentModelId={current && toModelEntryId(current)}
      onSelect={(entryId) => {
        // For provider `p1` and model `m` the menu reports `p1::m`, which is looked up in the
        // present `providers`. An id that is no longer found there is ignored.
        const found = findProviderModel(providers, entryId);
        if (found) onSelect(found.provider, found.model);
      }}
    />
  );
}
