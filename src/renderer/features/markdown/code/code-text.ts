import { parseJson } from '../../../../common/values.ts';

export const CODE_BLOCK_COLLAPSED_LINES = 12;

const CODE_DOWNLOAD_EXTENSIONS = new Map([
  ['javascript', 'js'],
  ['typescript', 'ts'],
  ['python', 'py'],
  ['bash', 'sh'],
  ['shell', 'sh'],
  ['text', 'txt'],
]);

/** A section is highlighted on its own, so it ends between two definitions where it can. */
const SECTION_LINES = { least: 30, most: 100 };

const JSON_TOKEN = /"[^"\\]*(?:\\.[^"\\]*)*"|\{\s*\}|\[\s*\]|[{}[\],:]|[^\s{}[\],:]+/g;

export function getCodeLanguage(className: string | undefined): string {
  return /language-(\w+)/.exec(className ?? '')?.[1]?.toLowerCase() ?? 'text';
}

export function getCodeFileName(language: string): string {
  return `code.${CODE_DOWNLOAD_EXTENSIONS.get(language) ?? language}`;
}

/** A whole LaTeX document is no formula, and is shown as code. */
export function isFormula(language: string, code: string): boolean {
  return ['latex', 'math', 'tex'].includes(language) && !/\\(documentclass|begin\{document\}|usepackage)/.test(code);
}

/** The text that a block shows, copies and saves. */
export function formatCodeText(code: string): string {
  const text = code.endsWith('\n') ? code.slice(0, -1) : code;
  return parseJson(text) === undefined ? text : indentJson(text);
}

/** Mixed from the theme's colours, so it suits the light and the dark appearance. */
export function diffLineBackground(line: string): string | undefined {
  const tint = (color: string) => `color-mix(in srgb, var(${color}) 14%, transparent)`;
  if (/^\+(?!\+\+)/.test(line)) return tint('--success');
  if (/^-(?!--)/.test(line)) return tint('--danger');
  return line.startsWith('@@') ? tint('--info') : undefined;
}

/** Joins lines into sections. While lines are added, only the last section changes. */
export function joinIntoSections(lines: readonly string[]): string[] {
  const sections: string[] = [];
  let start = 0;
  for (const [index, line] of lines.entries()) {
    const count = index - start;
    const startsDefinition = count >= SECTION_LINES.least && lines[index - 1] === '' && /^\S/.test(line);
    if (!startsDefinition && count < SECTION_LINES.most) continue;
    sections.push(lines.slice(start, index).join('\n'));
    start = index;
  }
  return [...sections, lines.slice(start).join('\n')];
}

/** Changes white space only. Writing the parsed value again would round numbers and drop doubled keys. */
function indentJson(json: string): string {
  let depth = 0;
  const newLine = () => `\n${'  '.repeat(depth)}`;
  const pieces = (json.match(JSON_TOKEN) ?? []).map((token) => {
    if (token === '{' || token === '[') {
      depth += 1;
      return token + newLine();
    }
    if (token === '}' || token === ']') {
      depth -= 1;
      return newLine() + token;
    }
    if (token === ',') return token + newLine();
    if (token === ':') return ': ';
    return token.startsWith('"') ? token : token.replace(/\s/g, '');
  });
  return pieces.join('');
}
