import { CODE_PASSAGE } from '../../../common/code-passages.ts';

/** Each reads on only to the next that may open, so that a long text without ends costs no more than another. */
const CODE_OR_FORMULA = new RegExp(
  [
    CODE_PASSAGE,
    // "\\[4pt]" is a line break inside a formula.
    /(?<!\\)\\\[(?<display>(?:(?!```|~~~|(?<!\\)\\\[)[\s\S])*?)\\\]/,
    /\\\((?<inline>(?:(?!```|~~~|\\\()[\s\S])*?)\\\)/,
    // Several lines that begin and end with "$$". Words may follow.
    /\$\$(?!\$)(?<=(?:^|\n)(?<margin>[ \t>]*)\$\$)(?<lines>(?:(?!```|~~~|\$\$|\n[ \t>]*\n)[\s\S])*)\$\$(?!\$)(?<mark>[.,;:]?)[ \t]*(?=(?<word>\S)?)/,
    // A formula behind words. Its end must not pass for the beginning of the next one.
    /(?<!\$)\$\$(?=[ \t]*[^\s$])(?:(?!```|~~~|\$\$|\n[ \t>]*\n)[\s\S])*\$\$(?!\$)/,
    // "That makes $$", with the formula on the next lines.
    /(?<!\$)\$\$(?=[ \t]*\n)(?<hanging>(?:(?!```|~~~|\$\$|\n[ \t>]*\n)[\s\S])*\n[ \t>]*)\$\$(?!\$)/,
    /(?<![\\$\d])\$(?=[^\s$])(?<priced>(?:[^$\\\n]|\\[^$\n])*\\\$(?:[^$\\\n]|\\.)*)(?<=\S)\$(?![\d$])/,
  ]
    .map((pattern) => pattern.source)
    .join('|'),
  'g',
);

/** Escaped brackets around a link, nothing, or nothing but words: "Dear \[Name\]". */
const PLAIN_BRACKETS = /\]\(|^$|^(?=.*\p{L}{3})[\p{L}\p{N} |,.'’&-]+$/u;
/** Models forget that a formula needs "\$" for it. */
const BARE_PRICE = /(?<!\\)\$(?=\d)/g;

/**
 * Writes the formulas outside of code as the parser reads them: `\[…\]` becomes `$$…$$`, and `\(…\)` becomes `$…$`.
 */
export function convertMathDelimiters(text = ''): string {
  if (!/\\[[($]|\$\$/.test(text)) return text;
  return text.replace(CODE_OR_FORMULA, (source: string, ...rest) => {
    const groups: Record<string, string | undefined> = rest.at(-1);
    const { display = groups.hanging, inline, margin, lines, mark, word, priced } = groups;
    if (display !== undefined) {
      if (PLAIN_BRACKETS.test(display)) return source;
      const at: number = rest.at(-3);
      const before = text.slice(text.lastIndexOf('\n', at) + 1, at);
      return `$$${fitBetweenDollars(escapePrices(display), before)}$$`;
    }
    if (lines?.includes('\n')) {
      const isOpen = /^[ \t]*\n/.test(lines);
      // "$$ – cheap" and "$$ – fair" on the next line
      if (word && !isOpen) return source;
      const formula = escapePrices(lines.replace(/\n[ \t>]*$/, '')) + mark;
      return ['$$', isOpen ? '' : `\n${margin}`, formula, `\n${margin}$$`, word ? `\n${margin}` : ''].join('');
    }

    const formula = inline ?? priced;
    if (formula === undefined) return source;
    // A single dollar would end at the one of a price.
    return formula.includes('$') ? `$$$ ${escapePrices(formula)} $$$` : `$${formula}$`;
  });
}

function escapePrices(formula: string): string {
  return formula.replace(BARE_PRICE, '\\$&');
}

/**
 * A formula over several lines begins and ends only at a `$$` on a line of its own. Any other would take the rest of the
 * text.
 */
function fitBetweenDollars(formula: string, before: string): string {
  const isOnOwnLines = /^[ \t>]*$/.test(before) && /^[ \t]*\n/.test(formula) && /\n[ \t>]*$/.test(formula);
  return isOnOwnLines ? formula : formula.replaceAll('\n', ' ');
}
