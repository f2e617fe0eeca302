import { closeBrackets, closeBracketsKeymap } from '@codemirror/autocomplete';
import { defaultKeymap, history, historyField, historyKeymap, indentWithTab } from '@codemirror/commands';
import { bracketMatching, foldKeymap, indentOnInput } from '@codemirror/language';
import { Compartment, type Extension, Prec, Transaction } from '@codemirror/state';
import {
  EditorView,
  highlightActiveLine,
  highlightActiveLineGutter,
  highlightSpecialChars,
  keymap,
  lineNumbers,
} from '@codemirror/view';
import { clamp } from '../../../base/values/clamp.ts';
import { followIndentation } from './indentation.ts';
import { getLineBreaks, keepLineBreaks, readWithBreaks, replaceLineBreaks } from './line-breaks.ts';
import { SHARED_LOOK } from './look.ts';
import { findReplacement, takeApart } from './text-change.ts';

const BASIC_SETUP: Extension = [
  lineNumbers(),
  highlightActiveLine(),
  highlightActiveLineGutter(),
  highlightSpecialChars(),
  history(),
  followIndentation,
  indentOnInput(),
  bracketMatching(),
  closeBrackets(),
  keymap.of([...closeBracketsKeymap, ...defaultKeymap, ...historyKeymap, ...foldKeymap]),
];

/** Only where other ways lead out of the editor. In a dialog, Tab has to reach the buttons. */
const INDENT_WITH_TAB = keymap.of([indentWithTab]);

/** The browser undoes over the whole page: when the composer is empty, it would go on in the file beside it. */
const UNDO_WITH_FOCUS: Extension = Prec.highest(
  EditorView.domEventHandlers({
    beforeinput(event, view) {
      if (view.hasFocus || !event.inputType.startsWith('history')) return false;
      event.preventDefault();
      return true;
    },
  }),
);

const REMEMBERED_EDITORS = 20;

/** What can be undone in the editors that were left, by their key. It fits only the text that they had. */
const leftHistories = new Map<string, { text: string; breaks: readonly string[]; past: unknown }>();

export type Editor = ReturnType<typeof createEditor>;

/** With a `historyKey`, undo still works when the person has looked at something else in between. */
export function createEditor(
  parent: HTMLElement,
  initialText: string,
  onTyped: (text: string) => void,
  historyKey?: string,
) {
  const settings = new Compartment();
  let text = initialText;
  let parts = takeApart(text);

  const reportTyping = EditorView.updateListener.of(({ docChanged, state, transactions }) => {
    if (!docChanged || transactions.some((each) => each.annotation(Transaction.remote))) return;
    text = parts.mark + readWithBreaks(state);
    onTyped(text);
  });
  const last = leftHistories.get(historyKey ?? '');
  const left = last?.text === text ? last : undefined;
  const view = new EditorView({
    parent,
    doc: parts.lines,
    extensions: [
      left ? historyField.init(() => left.past) : [],
      UNDO_WITH_FOCUS,
      BASIC_SETUP,
      parent.closest('[role="dialog"]') ? [] : INDENT_WITH_TAB,
      SHARED_LOOK,
      keepLineBreaks(left?.breaks ?? parts.breaks),
      settings.of([]),
      reportTyping,
    ],
  });

  /** Takes a text that was not typed here, and says whether it is longer than the last. */
  function setText(next: string): boolean {
    if (next === text) return false;
    const hasGrown = next.length > text.length;
    [text, parts] = [next, takeApart(next)];
    view.dispatch({
      changes: findReplacement(view.state.doc.toString(), parts.lines),
      effects: replaceLineBreaks.of(parts.breaks),
      annotations: [Transaction.remote.of(true), Transaction.addToHistory.of(false)],
    });
    return hasGrown;
  }

  /** False while the text has no such line. Both count from 1. */
  function jumpTo(lineNumber: number, column = 1): boolean {
    if (lineNumber < 1 || lineNumber > view.state.doc.lines) return false;
    const line = view.state.doc.line(lineNumber);
    const anchor = line.from + clamp(column - 1, 0, line.length);
    view.dispatch({ selection: { anchor }, effects: EditorView.scrollIntoView(anchor, { y: 'center' }) });
    return true;
  }

  function followEnd(): void {
    if (!view.hasFocus) view.dispatch({ effects: EditorView.scrollIntoView(view.state.doc.length) });
  }

  function destroy(): void {
    if (historyKey) {
      leftHistories.delete(historyKey);
      leftHistories.set(historyKey, { text, breaks: getLineBreaks(view.state), past: view.state.field(historyField) });
      for (const old of [...leftHistories.keys()].slice(0, -REMEMBERED_EDITORS)) leftHistories.delete(old);
    }
    view.destroy();
  }

  return {
    scroller: view.scrollDOM,
    setText,
    jumpTo,
    followEnd,
    configure: (extension: Extension) => view.dispatch({ effects: settings.reconfigure(extension) }),
    destroy,
  };
}
