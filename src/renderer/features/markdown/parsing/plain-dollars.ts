import type { Processor } from 'unified';

const DOLLAR = '$'.charCodeAt(0);
const SPACE = ' '.charCodeAt(0);
/** In the parser's own codes, where line ends come below it. */
const TAB = -2;

/** Tested on what the parser takes for a formula, with the character after it. */
const NO_FORMULA = [
  // "$5-$10", "$HOME or $PATH", "from $[Lowest] to $[Highest]"
  /^\$(\d[^$]*\$\d|[^\s$][^$]*\s\$[\w{([])$/,
  // "bar ($$), terrace ($$)", "USD ($) or CAD ($)", "$20 ($$) or $"
  /^\$(\$\)|\)[^$]*\(\$\)|[^$]+\$\$)/,
];
/** Tested with the two characters in front, too: "5 $ or 10 $". */
const PRICES_WITH_SIGN_BEHIND = /^(.?\d|\d\s)\$[^\w$\\^_([{][^$\\]*\d\s?\$.$/s;

/** Follows the math plugin, which reads all between two dollar signs as a formula, also between two prices. */
export function keepPlainDollars(this: Processor): void {
  for (const { text, flow } of this.data().micromarkExtensions ?? []) {
    const [formula, block] = [text?.[DOLLAR], flow?.[DOLLAR]];
    if (!formula || Array.isArray(formula) || !block || Array.isArray(block)) continue;

    const readFormula = formula.tokenize;
    formula.tokenize = function (effects, accept, refuse) {
      const start = this.now();
      const judge: typeof accept = (next) => {
        // Line ends and the end of the text have no character code.
        const source = this.sliceSerialize({ start, end: this.now() }) + String.fromCharCode(Math.max(next ?? 0, 0));
        const margin = { ...start, _bufferIndex: Math.max(start._bufferIndex - 2, 0) };
        const isPlain =
          NO_FORMULA.some((pattern) => pattern.test(source)) ||
          PRICES_WITH_SIGN_BEHIND.test(this.sliceSerialize({ start: margin, end: start }) + source);
        return isPlain ? refuse(next) : accept(next);
      };
      return readFormula.call(this, effects, judge, refuse);
    };

    // "$$ = 15 to 40" would take the rest of the text.
    const readBlock = block.tokenize;
    block.tokenize = function (effects, accept, refuse) {
      const opening: typeof block = {
        partial: true,
        tokenize: (line, acceptLine, refuseLine) => {
          const readOn: typeof accept = (next) => {
            if (next === null || next < TAB) return acceptLine(next);
            if (next !== DOLLAR && next !== SPACE && next >= 0) return refuseLine(next);
            line.consume(next);
            return readOn;
          };
          return readOn;
        },
      };
      return effects.check(opening, readBlock.call(this, effects, accept, refuse), refuse);
    };
  }
}
