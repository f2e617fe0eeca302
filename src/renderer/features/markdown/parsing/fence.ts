interface Fence {
  language: string | undefined;
  code: string;
  /** Past the closing line; the length of the text while there is none. */
  end: number;
  isClosed: boolean;
}

/** The fenced code block at the very start of a text, read without the parser. */
export function readFence(text: string): Fence | undefined {
  const [opening, marks, info = ''] = /^(`{3,}(?=[^`\n]*\n)|~{3,})([^\n]*)\n/.exec(text) ?? [];
  if (!opening || !marks) return undefined;
  const closing = new RegExp(`\\n {0,3}${marks}+[ \\t]*(?:\\n|$)`).exec(text);
  const code = closing ? text.slice(opening.length, closing.index) : text.slice(opening.length).replace(/\n$/, '');
  return {
    language: /\S+/.exec(info)?.[0],
    code,
    end: closing ? closing.index + closing[0].length : text.length,
    isClosed: closing !== null,
  };
}
