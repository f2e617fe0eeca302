import type { LucideIcon } from 'lucide-react';
import type { ComponentProps, MouseEvent } from 'react';

interface ActionButtonProps extends ComponentProps<'button'> {
  label: string;
  icon?: LucideIcon;
}

/** The page's own buttons can't serve here: their styles don't reach into a shadow root. */
export function ActionButton({ label, icon: Icon, children, ...buttonProps }: ActionButtonProps) {
  return (
    <button type="button" className="markdown-action" title={label} aria-label={label} {...buttonProps}>
      {Icon ? <Icon size={16} strokeWidth={1.75} aria-hidden /> : children}
    </button>
  );
}

/** For a button that may stand inside a link. */
export function consumeClick(act: () => void) {
  return (event: MouseEvent): void => {
    event.preventDefault();
    event.stopPropagation();
    act();
  };
}
