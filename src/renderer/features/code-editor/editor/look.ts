/*
 * Holds the editor's look in two parts. The fixed part, with fonts, surfaces and line wrapping, is
 * the same for every editor, while the colours of the syntax are chosen by appearance and by
 * whether the text is Markdown. Most colours are CSS variables that the page resolves; the
 * Markdown ones are literal, which is why they exist once for light and once for dark.
 */
import { HighlightStyle, syntaxHighlighting } from '@codemirror/language';
import { EditorState, type Extension } from '@codemirror/state';
import { EditorView } from '@codemirror/view';
import { tags } from '@lezer/highlight';
import type { ThemeAppearance } from '../../../../common/records/theme.ts';

/**
 * The values after the commas apply where the page sets no variable, such as 13px for the size.
 * `tabSize` is only how wide a tab is drawn, not what a new line is indented by.
 */
const CODE_EDITOR_SETTINGS = {
  fontFamily: 'var(--code-font-family, var(--font-mono))',
  fontWeight: 'var(--code-font-weight, normal)',
  fontSize: 'var(--code-font-size, 13px)',
  lineHeight: '1.5',
  tabSize: 2,
};

const { fontFamily, fontWeight, fontSize, lineHeight, tabSize } = CODE_EDITOR_SETTINGS;

/**
 * Family and line height go on the scroller because CodeMirror's base theme sets them there, and
 * would win over values inherited from the outer element.
 */
const codeEditorFontTheme = EditorView.theme({
  '&': { fontSize },
  '.cm-scroller': { fontFamily, fontWeight, lineHeight },
});

/**
 * The full height makes long text scroll inside the editor; without it the editor would grow with
 * its text.
 */
const editorSurfaceTheme = EditorView.theme({
  '&': { height: '100%', backgroundColor: 'var(--bg-1)', color: 'var(--text-primary)' },
  '&.cm-focused': { outline: 'none' },
  '.cm-content': { caretColor: 'var(--text-primary)' },
  '.cm-gutters': {
    backgroundColor: 'var(--bg-1)',
    color: 'var(--text-secondary)',
    borderRight: '1px solid var(--border-light)',
  },
  '.cm-activeLine, .cm-activeLineGutter': { backgroundColor: 'var(--bg-2)' },
  '.cm-placeholder': { color: 'var(--text-secondary)' },
  '.cm-foldPlaceholder': { backgroundColor: 'var(--bg-3)', border: 'none', color: 'var(--text-secondary)' },
});

/** The colours of the code blocks in replies. */
const CODE_HIGHLIGHT = HighlightStyle.define([
  { tag: [tags.comment, tags.meta], color: 'var(--text-secondary)' },
  { tag: [tags.keyword, tags.tagName, tags.deleted, tags.invalid], color: 'var(--danger)' },
  { tag: [tags.string, tags.regexp, tags.inserted], color: 'var(--success)' },
  { tag: [tags.number, tags.bool, tags.null, tags.atom, tags.typeName, tags.className], color: 'var(--warning)' },
  {
    tag: [tags.function(tags.variableName), tags.propertyName, tags.attributeName, tags.heading, tags.link],
    color: 'var(--info)',
  },
]);

/**
 * Six plain strings in a fixed order: heading, strong, link, code, quote, mark. The type checker
 * would not notice two that are swapped. The call can stand above the function only because
 * function declarations are hoisted.
 */
const MARKDOWN_HIGHLIGHT_LIGHT = defineMarkdownStyle('#0550ae', '#1f2328', '#0969da', '#0d9488', '#6e7781', '#8c959f');
const MARKDOWN_HIGHLIGHT_DARK = defineMarkdownStyle('#79c0ff', '#e6edf3', '#79c0ff', '#4ec9b0', '#8b949e', '#8b949e');

export const SHARED_LOOK: Extension = [
  EditorView.lineWrapping,
  EditorState.tabSize.of(tabSize),
  codeEditorFontTheme,
  editorSurfaceTheme,
];

export function getColors(appearance: ThemeAppearance, isMarkdown: boolean): Extension {
  const style = isMarkdown ? getMarkdownHighlightStyle(appearance) : CODE_HIGHLIGHT;
  // The flag tells CodeMirror which of its own light or dark base styles to use for whatever is
  // not styled here.
  return [EditorView.darkTheme.of(appearance === 'dark'), syntaxHighlighting(style)];
}

function getMarkdownHighlightStyle(appearance: ThemeAppearance): HighlightStyle {
  // Both styles are built once at load, so switching the appearance picks one and defines no new
  // CSS classes.
  return appearance === 'dark' ? MARKDOWN_HIGHLIGHT_DARK : MARKDOWN_HIGHLIGHT_LIGHT;
}

/**
 * List text shares the heading colour, and `mark` colours the syntax characters themselves.
 */
function defineMarkdownStyle(heading: string, strong: string, link: string, code: string, quote: string, mark: string) {
  return HighlightStyle.define([
    { tag: tags.heading, color: heading, fontWeight: 'bold' },
    { tag: tags.strong, color: strong, fontWeight: 'bold' },
    { tag: tags.emphasis, fontStyle: 'italic' },
    { tag: tags.strikethrough, textDecoration: 'line-through' },
    { tag: [tags.link, tags.url], color: link, textDecoration: 'underline' },
    { tag: tags.monospace, color: code },
    { tag: tags.quote, color: quote, fontStyle: 'italic' },
    { tag: tags.list, color: heading },
    { tag: [tags.meta, tags.processingInstruction, tags.contentSeparator], color: mark },
  ]);
}
