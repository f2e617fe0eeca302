import { clsx } from 'clsx';
import type { ComponentProps, PointerEvent } from 'react';
import { findDirection } from '../values/text.ts';
import styles from './EllipsisText.module.css';

/** One line, cut with "…" and then shown whole on hover. Cheap enough for every row of a long list. */
export function EllipsisText({ className, dir, ...spanProps }: ComponentProps<'span'>) {
  const { children } = spanProps;
  const isTurned = dir !== 'ltr' && typeof children === 'string' && findDirection(children) === 'rtl';
  return (
    <span
      className={clsx(styles.text, className)}
      dir={isTurned ? 'rtl' : dir}
      onPointerEnter={titleIfCut}
      {...spanProps}
    />
  );
}

function titleIfCut({ currentTarget: element }: PointerEvent<HTMLElement>): void {
  if (element.scrollWidth > element.clientWidth) element.title = element.textContent ?? '';
  else element.removeAttribute('title');
}
