import type { Processor } from 'unified';

const DOLLAR = '$'.charCodeAt(0);
/** Tested on what the parser takes for a formula, with the character after it: "$5-$10", "$HOME or $PATH". */
const TWO_OPENING_DOLLARS = /^\$(\d[^$]*\$\d|[^\s$][^$]*\s\$[\w{(])$/;

/** Follows the math plugin, which reads all between two dollar signs as a formula, also between two prices. */
export function keepPlainDollars(this: Processor): void {
  for (const extension of this.data().micromarkExtensions ?? []) {
    const formula = extension.text?.[DOLLAR];
    if (!formula || Array.isArray(formula)) continue;
    const { tokenize } = formula;
    formula.tokenize = function (effects, accept, refuse) {
      const start = this.now();
      const judge: typeof accept = (next) => {
        // Line ends and the end of the text have no character code.
        const source = this.sliceSerialize({ start, end: this.now() }) + String.fromCharCode(Math.max(next ?? 0, 0));
        return TWO_OPENING_DOLLARS.test(source) ? refuse(next) : accept(next);
      };
      return tokenize.call(this, effects, judge, refuse);
    };
  }
}
