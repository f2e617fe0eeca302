import type { ReactNode } from 'react';
import { useTranslation } from 'react-i18next';
import { Popup } from '../../base/menus/Popup.tsx';
import { RuntimeSelectorPill } from '../../base/menus/RuntimeSelectorPill.tsx';
import type { RuntimeSelectOption } from '../../base/menus/select-option.ts';
import { RuntimeThoughtLevelControl } from './RuntimeThoughtLevelControl.tsx';
import { formatRuntimeSelectorLabel, nameTopLevel } from './thought-levels.ts';

interface RuntimeSelectorProps {
  modelLabel: string;
  thoughtLevel?: RuntimeSelectOption | null;
  disabled?: boolean;
  thoughtDisabled?: boolean;
  loading?: boolean;
  onSelect(thoughtLevel: string): unknown;
  /** The model control. It stands alone when the model has no thought levels. */
  children: ReactNode;
}

/** Model and thought level as one pill. */
export function RuntimeSelector(props: RuntimeSelectorProps) {
  const { modelLabel, thoughtLevel, disabled, thoughtDisabled, loading, onSelect, children } = props;
  const { t } = useTranslation();
  if (!thoughtLevel?.options.length) return children;

  const option = nameTopLevel(thoughtLevel, t);
  const label = formatRuntimeSelectorLabel({ modelLabel, thoughtLevel: option });
  return (
    <Popup
      kind="dialog"
      label={label}
      align="end"
      renderTrigger={(trigger) => (
        <RuntimeSelectorPill
          {...trigger}
          testId="runtime-model-trigger"
          label={label}
          loading={loading}
          disabled={disabled}
        />
      )}
    >
      {() => (
        <RuntimeThoughtLevelControl
          option={option}
          disabled={disabled || thoughtDisabled}
          onSelect={onSelect}
          modelControl={children}
        />
      )}
    </Popup>
  );
}
