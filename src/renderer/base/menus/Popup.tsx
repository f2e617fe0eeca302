import { clsx } from 'clsx';
import {
  type ComponentProps,
  type KeyboardEvent,
  type ReactElement,
  type ReactNode,
  useEffect,
  useRef,
  useState,
} from 'react';
import { useTranslation } from 'react-i18next';
import { Popover } from '../kit/index.ts';
import { getTextDirection } from '../language/direction.ts';
import styles from './Popup.module.css';
import { focusFirstControl, moveFocus } from './popup-focus.ts';

export type PopupTriggerProps = Pick<ComponentProps<'button'>, 'ref' | 'aria-haspopup' | 'aria-expanded'>;

/** Makes a handler that closes the popup, gives the focus back to its trigger and then runs `action`. */
export type Closing = <Args extends unknown[]>(action: (...args: Args) => unknown) => (...args: Args) => void;

interface PopupProps {
  /** The accessible name of what opens. */
  label: string;
  kind?: 'menu' | 'dialog';
  /** It takes the other side when there is no room. */
  side?: 'top' | 'bottom';
  /** Which edge of the trigger it is aligned with. */
  align?: 'start' | 'end';
  className?: string;
  testId?: string;
  isDisabled?: boolean;
  renderTrigger(props: PopupTriggerProps): ReactElement;
  /** Mounted anew at each opening. */
  children(closing: Closing): ReactNode;
}

const POPOVER_STYLES = { root: { filter: 'none' }, container: { padding: 0, background: 'none', boxShadow: 'none' } };
const FIT_WINDOW = { overflow: { adjustX: true, adjustY: true, shiftX: true, shiftY: true } };

/** A menu or small panel that a button opens. It takes the focus, and arrow keys move through it. */
export function Popup(props: PopupProps) {
  const {
    label,
    kind = 'menu',
    side = 'top',
    align = 'start',
    className,
    testId,
    isDisabled,
    renderTrigger,
    children,
  } = props;
  const isRightToLeft = getTextDirection(useTranslation().i18n.language) === 'rtl';
  const [isOpen, setOpen] = useState(false);
  const [openings, setOpenings] = useState(0);
  const trigger = useRef<HTMLButtonElement>(null);

  function changeOpen(next: boolean): void {
    if (next && isDisabled) return;
    if (next) setOpenings(openings + 1);
    setOpen(next);
  }

  function close(): void {
    setOpen(false);
    trigger.current?.focus();
  }

  const closing: Closing =
    (action) =>
    (...args) => {
      close();
      action(...args);
    };

  function handleKey(event: KeyboardEvent<HTMLElement>): void {
    // Keys bubble through portals: to a popup around this one, and to the composer.
    event.stopPropagation();
    if (event.nativeEvent.isComposing) return;
    if (event.key === 'Escape' || (event.key === 'Tab' && kind === 'menu')) close();
    else if (!moveFocus(event.currentTarget, event)) return;
    event.preventDefault();
  }

  const edge = (align === 'start') !== isRightToLeft ? 'Left' : 'Right';
  return (
    <Popover
      open={isOpen}
      onOpenChange={changeOpen}
      trigger="click"
      placement={`${side}${edge}`}
      align={FIT_WINDOW}
      arrow={false}
      destroyOnHidden
      styles={POPOVER_STYLES}
      content={
        <Surface
          key={openings}
          role={kind}
          aria-label={label}
          data-testid={testId}
          className={clsx(styles.surface, className)}
          onKeyDown={handleKey}
          onClick={(event) => event.stopPropagation()}
        >
          {children(closing)}
        </Surface>
      }
    >
      {renderTrigger({ ref: trigger, 'aria-haspopup': kind, 'aria-expanded': isOpen })}
    </Popover>
  );
}

function Surface(props: ComponentProps<'div'>) {
  const surface = useRef<HTMLDivElement>(null);
  useEffect(() => {
    // The kit shows the popup only once it has placed it.
    let frame = requestAnimationFrame(function focusWhenShown() {
      if (surface.current && !focusFirstControl(surface.current)) frame = requestAnimationFrame(focusWhenShown);
    });
    return () => cancelAnimationFrame(frame);
  }, []);
  return <div ref={surface} tabIndex={-1} {...props} />;
}
