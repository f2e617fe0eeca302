/*
 * Wraps a CodeMirror editor in a React component. The editor is created once per mount and kept in
 * state; effects then pass it settings, new text and the place to jump to, while typing and
 * scrolling travel back through the props. Text that grows from outside scrolls the view to its
 * end and shows a badge for a moment.
 */
import { foldGutter, type LanguageSupport } from '@codemirror/language';
import { EditorState } from '@codemirror/state';
import { EditorView, placeholder as showWhenEmpty } from '@codemirror/view';
import { memo, useEffect, useEffectEvent, useLayoutEffect, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { type ScrollSyncProps, scrollToFraction, useScrollPercentObserver } from '../../base/split/scroll-sync.ts';
import { useDocumentTheme } from '../../base/theme/document-theme.ts';
import styles from './CodeEditor.module.css';
import { createEditor, type Editor } from './editor/create-editor.ts';
import { isLargePreviewContent, loadEditorLanguage } from './editor/languages.ts';
import { getColors } from './editor/look.ts';

const WRITING_BADGE_MS = 1_200;
const FOLD_GUTTER = foldGutter();

export interface CodeEditorProps extends ScrollSyncProps {
  value: string;
  /** Hears only what the user types. */
  onChange?(text: string): void;
  language?: string;
  fileName?: string;
  readOnly?: boolean;
  /** Names what is edited, so that undo outlives a look at something else. */
  historyKey?: string;
  /** Shown while there is no text. */
  placeholder?: string;
  /** Where to put the cursor, counted from 1. */
  targetLine?: number;
  /**
   * Left out, it means the first column; a column beyond the line's end puts the cursor at the
   * end.
   */
  targetColumn?: number;
  /** Another value goes to the same place once more. */
  targetedAtMs?: number;
}

/** Fills its parent. Another file gets another editor, so that undo never reaches into the last one. */
export const CodeEditor = memo(function CodeEditor(props: CodeEditorProps) {
  return <FileEditor key={`${props.language}:${props.fileName}`} {...props} />;
});

function FileEditor(props: CodeEditorProps) {
  const { value, language, fileName, readOnly = false, placeholder, targetLine, targetColumn, targetedAtMs } = props;
  const { t } = useTranslation();
  const ownBox = useRef<HTMLDivElement>(null);
  // A parent that passes its own ref gets the same element that the editor is mounted in.
  const box = props.containerRef ?? ownBox;
  const [editor, setEditor] = useState<Editor>();
  const [growths, setGrowths] = useState(0);

  const onTyped = useEffectEvent((text: string) => props.onChange?.(text));
  const onScroll = useEffectEvent(({ scrollTop, scrollHeight, clientHeight }: HTMLElement) =>
    props.onScroll?.(scrollTop, scrollHeight, clientHeight),
  );
  // Read through an effect event, so that a new `value` or `historyKey` does not rebuild the
  // editor. Both count here only at the moment of creation.
  const getStart = useEffectEvent(() => ({ text: value, historyKey: props.historyKey }));
  useLayoutEffect(() => {
    if (!box.current) return;
    const start = getStart();
    const created = createEditor(box.current, start.text, (text) => onTyped(text), start.historyKey);
    created.scroller.addEventListener('scroll', () => onScroll(created.scroller), { passive: true });
    // State and not a ref: the effects below have to run again once the editor exists.
    setEditor(created);
    // On unmount this also stores the undo history under its key, before the view goes away.
    return created.destroy;
  }, [box]);
  useScrollPercentObserver(box, (fraction) => scrollToFraction(editor?.scroller, fraction));

  const appearance = useDocumentTheme();
  const isLarge = isLargePreviewContent(value.length);
  // For a large text the empty object leaves name and file undefined, so the hook resolves to null
  // and highlighting is taken away.
  const support = useLanguageSupport(isLarge ? {} : props);
  const label = fileName ?? language ?? t('preview.editor');
  // Each run replaces the whole set of settings, so all of them must be listed. Document and undo
  // history stay, and a language that loads late simply causes another run.
  useLayoutEffect(() => {
    editor?.configure([
      EditorState.readOnly.of(readOnly),
      EditorView.contentAttributes.of({ 'aria-label': label }),
      getColors(appearance, support?.language.name === 'markdown'),
      isLarge ? [] : FOLD_GUTTER,
      support ?? [],
      placeholder ? showWhenEmpty(placeholder) : [],
    ]);
  }, [editor, readOnly, label, appearance, isLarge, support, placeholder]);

  useLayoutEffect(() => {
    // False for text the editor already has, such as typing handed back by the parent, and for
    // outside text that is no longer than the last. Only growth gets past this line.
    if (!editor?.setText(value)) return;
    editor.followEnd();
    setGrowths((count) => count + 1);
  }, [editor, value]);
  // Growths are counted because each new number restarts the timer; a flag that stayed true would
  // let the badge vanish 1,200 ms after the first growth instead of the last.
  useEffect(() => {
    if (growths === 0) return;
    const timer = setTimeout(() => setGrowths(0), WRITING_BADGE_MS);
    return () => clearTimeout(timer);
  }, [growths]);

  const reachedTarget = useRef('');
  // After every render, since the line may come only with a later text.
  useEffect(() => {
    const target = `${targetLine}:${targetColumn}:${targetedAtMs}`;
    // The target is marked as reached only when the jump succeeds, so a line that is not there yet
    // is tried again after later renders, and a reached one does not pull the cursor back.
    if (targetLine && target !== reachedTarget.current && editor?.jumpTo(targetLine, targetColumn)) {
      reachedTarget.current = target;
    }
  });

  return (
    <div className={styles.editor} data-testid="code-editor">
      <div ref={box} className={styles.box} dir="ltr" />
      {growths > 0 && (
        <span className={styles.badge} role="status">
          {t('preview.aiWriting')}
        </span>
      )}
    </div>
  );
}

function useLanguageSupport({ language, fileName }: Pick<CodeEditorProps, 'language' | 'fileName'>) {
  const [support, setSupport] = useState<LanguageSupport | null>(null);
  useEffect(() => {
    // Loading may finish after the language has changed; the flag keeps the late result from
    // replacing the newer one.
    let isWanted = true;
    void loadEditorLanguage(language, fileName).then((loaded) => isWanted && setSupport(loaded));
    return () => {
      isWanted = false;
    };
  }, [language, fileName]);
  return support;
}
