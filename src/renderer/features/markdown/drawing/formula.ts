import { renderToString } from 'katex';
import { MISTAKE_COLOR, type OrderOf } from './order.ts';

/** The library escapes the formula, allows no links or HTML in it, and marks mistakes by their colour. */
export function typesetFormula({ source, isDisplay }: OrderOf<'formula'>): string {
  return renderToString(source, {
    displayMode: isDisplay,
    throwOnError: false,
    strict: false,
    errorColor: MISTAKE_COLOR,
  });
}
