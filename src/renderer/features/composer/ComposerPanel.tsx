import { clsx } from 'clsx';
import { ArrowUp, Square } from 'lucide-react';
import {
  type ComponentProps,
  type CSSProperties,
  type KeyboardEvent,
  type MouseEvent,
  type PointerEvent,
  useImperativeHandle,
  useRef,
} from 'react';
import { useComposition } from '../../base/keyboard/composition.ts';
import { isSendKey } from '../../base/viewport/send-key.ts';
import { IconButton, type IconButtonProps } from '../../base/widgets/IconButton.tsx';
import styles from './ComposerPanel.module.css';
import { canPartLines, getWritingDirection } from './long-text.ts';
import { useOwnHeight } from './use-own-height.ts';

/** The style's line height. Firefox has no unit for it before version 120, and would let a long text cover the chat. */
const LINE_EM = 1.5;

/** The card around a composer. It glows while its text has the focus. */
export function ComposerPanel({ className, ...divProps }: ComponentProps<'div'>) {
  return <div className={clsx('sendbox-panel', styles.panel, className)} {...KEEP_FOCUS} {...divProps} />;
}

/** A click beside the text puts the caret there. */
const KEEP_FOCUS = {
  onMouseDown(event: MouseEvent): void {
    const { target, currentTarget } = event;
    if (event.defaultPrevented || !(target instanceof Element)) return;
    if (!currentTarget.contains(target) || target.closest('button, input, textarea, a') || hasWords(target)) return;
    event.preventDefault();
    currentTarget.querySelector('textarea')?.focus();
  },
  /** All that a disabled button tells of, such as that of Stop when the turn has just ended. */
  onPointerDown(event: PointerEvent): void {
    if (event.target instanceof Element && event.target.closest('button:disabled')) event.preventDefault();
  },
};

/** Whether the element itself holds words, which somebody may want to select. */
function hasWords(element: Element): boolean {
  return [...element.childNodes].some((node) => node instanceof Text);
}

/** Grows with its text. */
export function ComposerTextArea({
  minRows = 1,
  maxRows = 10,
  className,
  onKeyDown,
  ref,
  ...textAreaProps
}: ComponentProps<'textarea'> & { value: string; minRows?: number; maxRows?: number }) {
  const areaRef = useRef<HTMLTextAreaElement>(null);
  useImperativeHandle<HTMLTextAreaElement | null, HTMLTextAreaElement | null>(ref, () => areaRef.current, []);
  useComposition(areaRef);
  const { value } = textAreaProps;
  useOwnHeight(areaRef, value);

  function handleKey(event: KeyboardEvent<HTMLTextAreaElement>): void {
    // Held down, it was meant for the title or menu that had the keyboard just before.
    if (event.repeat && isSendKey(event)) event.preventDefault();
    else onKeyDown?.(event);
  }

  const style: CSSProperties = {
    minBlockSize: `${minRows * LINE_EM}em`,
    maxBlockSize: `min(${maxRows * LINE_EM}em, 35vh)`,
    unicodeBidi: value && canPartLines(value) ? 'plaintext' : undefined,
  };
  return (
    <textarea
      ref={areaRef}
      rows={minRows}
      // Empty, it follows the page, so that the placeholder does.
      dir={value ? getWritingDirection(value) : undefined}
      className={clsx(styles.text, className)}
      style={style}
      onKeyDown={handleKey}
      {...textAreaProps}
    />
  );
}

/** The round button that sends, or with `isStop` stops. */
export function SendButton({ isStop = false, ...buttonProps }: Omit<IconButtonProps, 'icon'> & { isStop?: boolean }) {
  return (
    <IconButton
      icon={isStop ? Square : ArrowUp}
      className={clsx(styles.send, isStop && styles.stop)}
      {...buttonProps}
    />
  );
}
