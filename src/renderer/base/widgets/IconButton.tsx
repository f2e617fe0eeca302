import { clsx } from 'clsx';
import type { LucideIcon } from 'lucide-react';
import { type ComponentProps, type MouseEvent, useState } from 'react';
import { Tooltip, type TooltipProps } from '../kit/index.ts';
import styles from './IconButton.module.css';
import { Spinner } from './Spinner.tsx';

export interface IconButtonProps extends Omit<ComponentProps<'button'>, 'children' | 'title'> {
  icon: LucideIcon;
  /** The accessible name, and the tooltip unless another is given. */
  label: string;
  /** Null for none. */
  tooltip?: string | null;
  placement?: TooltipProps['placement'];
  /** "small" on rows and cards, "bar" in title and tool bars. */
  size?: 'small' | 'medium' | 'bar';
  isBusy?: boolean;
  isDanger?: boolean;
  /** For arrows and panels that point the other way in right-to-left languages. */
  isMirrored?: boolean;
}

/** It may lie over the next button, and would else stay open for as long as the pointer is on it. */
const UNTOUCHABLE: TooltipProps['styles'] = { root: { pointerEvents: 'none' } };
const ICON_SIZES = { small: 14, medium: 16, bar: 18 };

/** A button that is only an icon. `aria-pressed` or `aria-expanded` draws it as active. */
export function IconButton({
  icon: Icon,
  label,
  tooltip = label,
  placement,
  size = 'medium',
  isBusy = false,
  isDanger = false,
  isMirrored = false,
  className,
  onClick,
  ...buttonProps
}: IconButtonProps) {
  const [isHovered, setHovered] = useState(false);
  // Until the pointer comes again: the tooltip would lie over the menu or dialog that the click opens.
  const [wasClicked, setClicked] = useState(false);

  function click(event: MouseEvent<HTMLButtonElement>): void {
    setClicked(true);
    // Busy is not `disabled`, which would lose the keyboard's place.
    if (!isBusy) onClick?.(event);
  }

  return (
    <Tooltip
      title={tooltip}
      open={isHovered && !wasClicked && Boolean(tooltip)}
      onOpenChange={setHovered}
      placement={placement}
      mouseEnterDelay={0.4}
      arrow={false}
      styles={UNTOUCHABLE}
    >
      <button
        type="button"
        aria-label={label}
        aria-busy={isBusy || undefined}
        className={clsx(styles.button, size === 'small' && styles.small, isDanger && styles.danger, className)}
        onClick={click}
        onPointerEnter={() => setClicked(false)}
        {...buttonProps}
      >
        {isBusy ? (
          <Spinner size={ICON_SIZES[size]} />
        ) : (
          <Icon size={ICON_SIZES[size]} className={clsx(isMirrored && styles.mirrored)} aria-hidden />
        )}
      </button>
    </Tooltip>
  );
}
