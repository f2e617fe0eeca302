import { clsx } from 'clsx';
import type { LucideIcon } from 'lucide-react';
import type { ComponentProps } from 'react';
import { EllipsisText } from './EllipsisText.tsx';
import styles from './SiderNavEntry.module.css';

interface SiderNavEntryProps extends Omit<ComponentProps<'button'>, 'children'> {
  icon: LucideIcon;
  label: string;
  isCurrent?: boolean;
  /** For arrows, which point the other way in right-to-left languages. */
  isMirrored?: boolean;
}

export function SiderNavEntry({
  icon: Icon,
  label,
  isCurrent,
  isMirrored,
  className,
  ...buttonProps
}: SiderNavEntryProps) {
  return (
    <button
      type="button"
      className={clsx('orvel-nav-entry', styles.entry, className)}
      aria-current={isCurrent ? 'page' : undefined}
      {...buttonProps}
    >
      <Icon className={clsx(styles.icon, isMirrored && styles.mirrored)} aria-hidden />
      <EllipsisText>{label}</EllipsisText>
    </button>
  );
}
