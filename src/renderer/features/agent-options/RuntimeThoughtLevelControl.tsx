import { RotateCcw } from 'lucide-react';
import { type KeyboardEvent, type ReactNode, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { toast } from '../../base/kit/index.ts';
import { findChoice, type RuntimeSelectOption } from '../../base/menus/select-option.ts';
import { IconButton } from '../../base/widgets/IconButton.tsx';
import styles from './RuntimeThoughtLevelControl.module.css';
import { buildLevelChips, getThoughtLevelLabel } from './thought-levels.ts';

interface RuntimeThoughtLevelControlProps {
  option: RuntimeSelectOption;
  disabled?: boolean;
  onSelect(value: string): unknown;
  modelControl?: ReactNode;
}

const AUTO = 'auto';
const SLIDER_KEYS = /^(Arrow|Page|Home|End)/;

export function RuntimeThoughtLevelControl(props: RuntimeThoughtLevelControlProps) {
  const { option, disabled = false, onSelect, modelControl } = props;
  const { t } = useTranslation();
  // The level under the slider's thumb until it is applied. What is shown afterwards is the caller's answer.
  const [draft, setDraft] = useState<string>();
  const [isBusy, setBusy] = useState(false);
  if (option.options.length === 0) return null;

  const levels = modelControl ? option.options.filter(({ value }) => value !== AUTO) : option.options;
  const shownValue = draft ?? option.currentValue;
  const shown = findChoice(option.options, shownValue);
  const position = levels.findIndex(({ value }) => value === shownValue);
  const levelLabel = shown?.label ?? getThoughtLevelLabel(option);
  // Not `disabled`, which would lose the keyboard's place at every step.
  const isLocked = disabled || isBusy;

  async function apply(value: string | undefined): Promise<void> {
    if (isLocked) return;
    if (!value || value === option.currentValue) return setDraft(undefined);
    setDraft(value);
    setBusy(true);
    try {
      await onSelect(value);
    } catch {
      toast.error(t('agent.config.failed'));
    }
    setBusy(false);
    setDraft(undefined);
  }

  function moveTo(index: number): void {
    if (!isLocked) setDraft(levels[index]?.value);
  }

  function leaveAuto(event: KeyboardEvent): void {
    if (position >= 0 || !/^(Arrow|Home)/.test(event.key)) return;
    event.preventDefault();
    moveTo(0);
  }

  return (
    <fieldset
      className={styles.panel}
      aria-label={t('agent.thoughtLevel.label')}
      aria-busy={isBusy}
      data-testid={modelControl ? 'runtime-model-panel' : undefined}
      data-value={shownValue}
    >
      <div className={styles.header}>
        <span className={styles.level} title={shown?.description}>
          <span className={styles.caption}>{t('agent.thoughtLevel.label')}</span>
          <span>{isBusy ? t('common.loading') : levelLabel}</span>
        </span>
        {modelControl}
        {modelControl && findChoice(option.options, AUTO) && (
          <IconButton
            icon={RotateCcw}
            label={t('common.reset')}
            data-testid="runtime-thought-reset"
            className={styles.reset}
            aria-disabled={isLocked || option.currentValue === AUTO}
            onClick={() => apply(AUTO)}
          />
        )}
      </div>
      {levels.length > 1 && (
        <input
          type="range"
          className={styles.slider}
          max={levels.length - 1}
          value={Math.max(position, 0)}
          title={levelLabel}
          aria-label={t('agent.thoughtLevel.label')}
          aria-valuetext={levelLabel}
          aria-disabled={isLocked}
          data-unset={position < 0 || undefined}
          onChange={(event) => moveTo(event.target.valueAsNumber)}
          onPointerUp={(event) => apply(levels[event.currentTarget.valueAsNumber]?.value)}
          onKeyDown={leaveAuto}
          onKeyUp={(event) => SLIDER_KEYS.test(event.key) && apply(draft)}
        />
      )}
      {modelControl ? (
        <div className={styles.chips}>
          {buildLevelChips(levels, t).map(({ value, label, description, isSupported }) => (
            <button
              key={value}
              type="button"
              className={styles.chip}
              title={isSupported ? description || label : t('agent.thoughtLevel.unsupported')}
              disabled={!isSupported}
              aria-disabled={isLocked || undefined}
              aria-pressed={value === shownValue}
              onClick={() => apply(value)}
            >
              {label}
            </button>
          ))}
        </div>
      ) : (
        <p className={styles.caption}>{shown?.description}</p>
      )}
    </fieldset>
  );
}
