import { clsx } from 'clsx';
import {
  type ComponentProps,
  type KeyboardEvent,
  type MouseEvent,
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

export type PopupTriggerProps = Pick<ComponentProps<'button'>, 'aria-haspopup' | 'aria-expanded'>;

/** Makes a handler that closes the popup, gives the focus back and then runs `action`. */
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
/**
 * While it grows, an item can slip away under a press, which then chooses nothing. While it fades, the kit would take
 * Escape for it, and not for the dialog that was opened from it.
 */
const AT_ONCE = { motionName: '' };
const FIT_WINDOW = { overflow: { adjustX: true, adjustY: true, shiftX: true, shiftY: true } };

/**
 * A menu or small panel that a button opens. It takes the focus, and arrow keys move through it. Afterwards the focus
 * goes back to where it was: after a click, that is the text which the person is writing.
 */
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
  const opener = useRef<Element>(null);

  function changeOpen(next: boolean): void {
    if (next && isDisabled) return;
    if (next) setOpenings(openings + 1);
    if (next) opener.current = document.activeElement;
    setOpen(next);
  }

  function close(): void {
    setOpen(false);
    focusOpener();
  }

  function focusOpener(): void {
    if (opener.current instanceof HTMLElement) opener.current.focus({ preventScroll: true });
  }

  const closing: Closing =
    (action) =>
    (...args) => {
      close();
      action(...args);
    };

  // A panel stays open for further choices. Who writes on instead is done with it.
  useEffect(() => {
    if (!isOpen) return;
    const listening = new AbortController();
    const options = { capture: true, signal: listening.signal };
    function closeAtTyping(event: Event): void {
      if (!(event.target instanceof HTMLTextAreaElement)) return;
      setOpen(false);
      if (event instanceof window.KeyboardEvent && event.key === 'Escape') event.stopPropagation();
    }
    // The keys of an input method never come here.
    for (const type of ['keydown', 'compositionstart']) document.addEventListener(type, closeAtTyping, options);
    return () => listening.abort();
  }, [isOpen]);

  function handleKey(event: KeyboardEvent<HTMLElement>): void {
    // Keys bubble through portals: to a popup around this one, and to the composer.
    event.stopPropagation();
    if (event.key === 'Escape' || (event.key === 'Tab' && kind === 'menu')) close();
    else if (!moveFocus(event.currentTarget, event)) return;
    event.preventDefault();
  }

  function handleClick(event: MouseEvent<HTMLElement>): void {
    event.stopPropagation();
    // A choice by keyboard, which has no clicks to count, may be followed by the next one.
    const isByPointer =
      event.detail > 0 && !(event.target instanceof HTMLInputElement && event.target.type !== 'range');
    const isInside = event.currentTarget.contains(document.activeElement);
    if (isByPointer && isInside && opener.current instanceof HTMLTextAreaElement) focusOpener();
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
      motion={AT_ONCE}
      styles={POPOVER_STYLES}
      content={
        <Surface
          key={openings}
          role={kind}
          aria-label={label}
          data-testid={testId}
          className={clsx(styles.surface, className)}
          onKeyDown={handleKey}
          onClick={handleClick}
        >
          {children(closing)}
        </Surface>
      }
    >
      {renderTrigger({ 'aria-haspopup': kind, 'aria-expanded': isOpen })}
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
