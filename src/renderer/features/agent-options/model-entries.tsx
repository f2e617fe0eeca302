import type { TFunction } from 'i18next';
import { Brain, Cpu } from 'lucide-react';
import type { RuntimeSelectOption } from '../../base/menus/select-option.ts';
import { buildChoiceEntry, type MobileActionSheetEntry } from '../../base/menus/sheet-entries.ts';
import type { ModelEntry } from './model-menu.ts';

interface ModelTools {
  models: readonly ModelEntry[];
  currentModelId: string | null | undefined;
  /** Shown when the current model is not among `models`. */
  currentLabel?: string;
  /** Keeps the row of the model also when there are none. */
  noModelsText?: string;
  selectModel(id: string): void;
  thoughtLevel: RuntimeSelectOption | null;
  selectThoughtLevel(value: string): void;
  disabled?: boolean;
}

/** The model and the thought level as rows of a phone's action sheet. */
export function buildModelEntries(tools: ModelTools, t: TFunction): MobileActionSheetEntry[] {
  const { thoughtLevel, disabled } = tools;
  const modelEntries = buildChoiceEntry({
    key: 'model',
    label: t('common.model'),
    icon: <Cpu />,
    choices: tools.models.map(({ id, label, description }) => ({ value: id, label: label || id, description })),
    emptyText: tools.noModelsText,
    current: tools.currentModelId,
    disabled,
    onSelect: tools.selectModel,
  });
  return [
    ...modelEntries.map((entry) => ({ ...entry, meta: entry.meta ?? tools.currentLabel })),
    ...buildChoiceEntry({
      key: 'thought-level',
      label: t('agent.thoughtLevel.label'),
      icon: <Brain />,
      choices: thoughtLevel?.options ?? [],
      current: thoughtLevel?.currentValue,
      disabled,
      onSelect: tools.selectThoughtLevel,
    }),
  ];
}
