import type { ModelChoice } from '../../../../common/records/model.ts';
import type { ModelProvider } from '../../../../common/records/provider.ts';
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

/** Opens also without a single model, because the way to add one is inside. */
export function ProviderModelPicker({ providers, current, onSelect, ...pill }: ProviderModelPickerProps) {
  return (
    <ModelPicker
      {...pill}
      offersAddModel
      disabled={pill.loading}
      groups={buildProviderGroups(providers)}
      currentModelId={current && toModelEntryId(current)}
      onSelect={(entryId) => {
        const found = findProviderModel(providers, entryId);
        if (found) onSelect(found.provider, found.model);
      }}
    />
  );
}
