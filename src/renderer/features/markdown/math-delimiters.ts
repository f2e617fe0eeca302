/** A fence may run to the end of the text: it is still being written. */
const CODE_OR_FORMULA = new RegExp(
  [
    /(`{3,}|~{3,})[\s\S]*?(?:\1|$)/,
    /`[^`\n]*`/,
    /\\\[((?:(?!```|~~~|\\\[)[\s\S])*?)\\\]/,
    /\\\(((?:(?!```|~~~|\\\()[\s\S])*?)\\\)/,
  ]
    .map((pattern) => pattern.source)
    .join('|'),
  'g',
);

/** Turns `\[…\]` into `$$…$$` and `\(…\)` into `$…$`, except in code. */
export function convertMathDelimiters(text = ''): string {
  if (!/\\[[(]/.test(text)) return text;
  return text.replace(CODE_OR_FORMULA, (code: string, _marks?: string, display?: string, inline?: string) => {
    if (display !== undefined) return `$$${fitBetweenDollars(display)}$$`;
    return inline === undefined ? code : `$${inline}$`;
  });
}

/** A formula over several lines ends only at a `$$` on a line of its own, and would take the rest of the text. */
function fitBetweenDollars(formula: string): string {
  return /^[ \t]*\n/.test(formula) && /\n[ \t>]*$/.test(formula) ? formula : formula.replaceAll('\n', ' ');
}
