const THINK_BLOCK = /<\s*think(?:ing)?\s*>.*?<\s*\/\s*think(?:ing)?\s*>/gis;

/** Some models write their reasoning into the reply, between tags. */
export function withoutThinkBlocks(text: string): string {
  return text.replace(THINK_BLOCK, '');
}
