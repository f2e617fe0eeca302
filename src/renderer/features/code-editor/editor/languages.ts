import { LanguageDescription, type LanguageSupport } from '@codemirror/language';
import { languages } from '@codemirror/language-data';

const LARGE_PREVIEW_CONTENT_CHARS = 30_000;

/** A large text gets neither highlighting nor folding. */
export function isLargePreviewContent(length: number): boolean {
  return length > LARGE_PREVIEW_CONTENT_CHARS;
}

/** A loose match of the name comes last: it would take "mts" or "text" for whatever language it resembles. */
export function findEditorLanguage(name?: string, fileName?: string): LanguageDescription | null {
  const byName = (isLoose: boolean) => (name ? LanguageDescription.matchLanguageName(languages, name, isLoose) : null);
  const byFile = fileName ? LanguageDescription.matchFilename(languages, fileName) : null;
  return byName(false) ?? byFile ?? (name === 'text' ? null : byName(true));
}

export async function loadEditorLanguage(name?: string, fileName?: string): Promise<LanguageSupport | null> {
  try {
    // The catalogue's Markdown knows no tables and no strikethrough.
    const found = findEditorLanguage(name, fileName);
    if (found?.name !== 'Markdown') return (await found?.load()) ?? null;
    const { markdown, markdownLanguage } = await import('@codemirror/lang-markdown');
    return markdown({ base: markdownLanguage });
  } catch (error) {
    console.warn('[CodeEditor] A language could not be loaded:', error);
    return null;
  }
}
