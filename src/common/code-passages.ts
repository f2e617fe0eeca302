/** Code in Markdown, which may run to the end of the text: it is still being written. */
export const CODE_PASSAGE = /(?<fence>`{3,}|~{3,})[\s\S]*?(?:\k<fence>|$)|`[^`\n]*(?:`|$)/;
