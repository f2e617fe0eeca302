import { useTranslation } from 'react-i18next';
import { hasPrimaryModels } from '../../../common/models/capabilities.ts';
import type { ModelProvider } from '../../../common/records/provider.ts';
import type { RuntimeSelectOption } from '../../base/menus/select-option.ts';
import type { RuntimeModelInfo } from '../../state/agents/agent-runtime-catalog.ts';
import type { ProviderModel } from '../../state/models/model-providers.ts';
import { getProviderModelLabel } from './model-menu.ts';
import { ModelPicker, StaticModelPill } from './parts/ModelPicker.tsx';
import { ProviderModelPicker } from './parts/ProviderModelPicker.tsx';
import { RuntimeSelector } from './RuntimeSelector.tsx';

/** Our own engine runs on a model of the person's providers; any other agent on one of its own. */
export type GuidModels =
  | {
      kind: 'provider';
      providers: ModelProvider[];
      current: ProviderModel | undefined;
      isLoading: boolean;
      onSelect(provider: ModelProvider, model: string): void;
    }
  | { kind: 'agent'; info: RuntimeModelInfo | null; selectedId: string | undefined; onSelect(modelId: string): void };

interface GuidModelSelectorProps {
  models: GuidModels;
  thoughtLevelOption?: RuntimeSelectOption | null;
  onThoughtLevelSelect?(value: string): void;
}

const TEST_ID = 'guid-model-selector';

/** Model and thought level of a conversation that does not exist yet. */
export function GuidModelSelector({
  models,
  thoughtLevelOption,
  onThoughtLevelSelect = () => undefined,
}: GuidModelSelectorProps) {
  const { t } = useTranslation();
  const thought = { thoughtLevel: thoughtLevelOption, onSelect: onThoughtLevelSelect };

  if (models.kind === 'provider') {
    const { providers, current, isLoading, onSelect } = models;
    const hasChoice = providers.some(hasPrimaryModels);
    const withoutModel = isLoading
      ? 'common.loading'
      : hasChoice
        ? 'conversation.welcome.selectModel'
        : 'settings.noAvailableModels';
    const label = current ? getProviderModelLabel(current, current.use_model) : t(withoutModel);
    return (
      <RuntimeSelector modelLabel={label} {...thought}>
        <ProviderModelPicker testId={TEST_ID} loading={isLoading} {...{ label, providers, current, onSelect }} />
      </RuntimeSelector>
    );
  }

  const { info, selectedId, onSelect } = models;
  const selected = info?.available_models.find(({ id }) => id === selectedId);
  const label = selected?.label || selectedId || info?.current_model_label || t('common.defaultModel');
  return (
    <RuntimeSelector modelLabel={label} {...thought}>
      {info ? (
        <ModelPicker
          testId={TEST_ID}
          label={label}
          models={info.available_models}
          currentModelId={selectedId}
          onSelect={onSelect}
        />
      ) : (
        <StaticModelPill testId={TEST_ID} label={label} tooltip={t('conversation.welcome.modelSwitchNotSupported')} />
      )}
    </RuntimeSelector>
  );
}
