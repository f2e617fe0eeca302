import { clsx } from 'clsx';
import { ChevronRight } from 'lucide-react';
import { type ComponentProps, type PropsWithChildren, type ReactNode, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { findDirection } from '../../../base/values/text.ts';
import card from './card.module.css';
import styles from './Disclosure.module.css';

interface DisclosureProps extends Omit<ComponentProps<'button'>, 'onToggle'> {
  isOpen: boolean;
  onToggle(isOpen: boolean): void;
  /** Called before it opens. */
  onInspect?(): void;
  icon?: ReactNode;
  /** A glimpse of what is folded away. */
  preview?: string;
  /** Stays in sight when the text is cut. */
  suffix?: ReactNode;
}

/** The quiet line that folds and unfolds what stands below it. */
export function Disclosure(props: DisclosureProps) {
  const { isOpen, onToggle, onInspect, icon, preview, suffix, children, ...buttonProps } = props;

  function toggle(): void {
    if (!isOpen) onInspect?.();
    onToggle(!isOpen);
  }

  return (
    <button type="button" className={styles.button} aria-expanded={isOpen} onClick={toggle} {...buttonProps}>
      {icon && <span className={styles.slot}>{icon}</span>}
      {/* A command or a file name is cut at its own end, also on a page that runs the other way. */}
      <span className={styles.text} dir="auto">
        {children}
      </span>
      {preview && !isOpen && (
        <bdi className={clsx(styles.text, styles.preview)} dir={findDirection(preview)}>
          {preview}
        </bdi>
      )}
      {suffix && <span className={styles.slot}>{suffix}</span>}
      {!buttonProps.disabled && (
        <span className={styles.slot}>
          <ChevronRight size={14} className={styles.arrow} aria-hidden />
        </span>
      )}
    </button>
  );
}

/** A section under a label, "Technical Details" unless another is given. */
export function Details(props: PropsWithChildren<{ label?: string; isOpenAtFirst?: boolean }>) {
  const { t } = useTranslation();
  const [isOpen, setOpen] = useState(props.isOpenAtFirst ?? false);
  return (
    <div>
      <Disclosure isOpen={isOpen} onToggle={setOpen}>
        {props.label ?? t('common.technical_details')}
      </Disclosure>
      {isOpen && <div className={card.stack}>{props.children}</div>}
    </div>
  );
}
