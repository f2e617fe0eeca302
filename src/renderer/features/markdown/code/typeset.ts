import 'katex/dist/katex.min.css';
import { renderToString } from 'katex';
import { adoptMathRules } from '../view/shadow-sheets.ts';

adoptMathRules();

/** Markup that shows mistakes inside the formula; nothing when even that fails. */
export function typesetFormula(tex: string, displayMode: boolean): string | undefined {
  try {
    return renderToString(tex, { displayMode, throwOnError: false, strict: false, errorColor: 'var(--danger)' });
  } catch {
    // The source is shown in its place.
    return undefined;
  }
}
