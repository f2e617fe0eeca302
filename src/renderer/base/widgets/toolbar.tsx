/*
 * Supplies a plain toolbar button and, built from two of them, a switch between source and
 * preview. Neither keeps state: the caller passes the current mode and hears of clicks through
 * `onChange`, and the pressed look follows from `aria-pressed`.
 */
import { clsx } from 'clsx';
import type { LucideIcon } from 'lucide-react';
import type { ComponentProps } from 'react';
import { useTranslation } from 'react-i18next';
import styles from './toolbar.module.css';

interface ToolbarButtonProps extends ComponentProps<'button'> {
  icon?: LucideIcon;
  tone?: 'primary' | 'warning';
  /** It looks disabled and ignores clicks, but its tooltip can still say why. */
  isInert?: boolean;
}

/** A quiet button for the bar above a document. `aria-pressed` draws it as active. */
export function ToolbarButton({
  icon: Icon,
  tone,
  isInert,
  onClick,
  className,
  children,
  ...props
}: ToolbarButtonProps) {
  // Unlike `disabled`, `aria-disabled` leaves the button focusable and open to hovering, so the
  // click handler has to be dropped separately. `|| undefined` leaves the attribute out instead of
  // writing "false".
  return (
    <button
      type="button"
      className={clsx(styles.button, className)}
      data-tone={tone}
      aria-disabled={isInert || undefined}
      onClick={isInert ? undefined : onClick}
      {...props}
    >
      {Icon && <Icon size={14} aria-hidden />}
      {children && <span>{children}</span>}
    </button>
  );
}

interface ViewModeSwitchProps {
  mode: 'source' | 'preview';
  sourceLabel?: string;
  onChange(mode: 'source' | 'preview'): void;
}

/**
 * A click on the mode that is already active calls `onChange` again with the same value.
 */
export function ViewModeSwitch({ mode, sourceLabel, onChange }: ViewModeSwitchProps) {
  const { t } = useTranslation();
  return (
    <div className={styles.choices}>
      <ToolbarButton aria-pressed={mode === 'source'} onClick={() => onChange('source')}>
        {sourceLabel ?? t('preview.source')}
      </ToolbarButton>
      <ToolbarButton aria-pressed={mode === 'preview'} onClick={() => onChange('preview')}>
        {t('preview.preview')}
      </ToolbarButton>
    </div>
  );
}
