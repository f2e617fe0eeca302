/*
 * Draws a code block with its header, its buttons and a fold for long code. The code is formatted
 * once, and the view, the copy and the download all start from that text. Only the lines needed
 * for the current fold are joined into sections, which are memoised, so a growing block draws
 * again just the sections whose text changed. Folding and wrapping are kept here and don't affect
 * each other.
 */
import { ChevronDown, ChevronsDownUp, ChevronsUpDown, ChevronUp, Copy, Download, WrapText } from 'lucide-react';
import { memo, use, useMemo, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { getTextDirection } from '../../../base/language/direction.ts';
import { MarkdownStreamingContext } from '../contexts.ts';
import { copyAndTell, downloadAndTell } from '../export-text.ts';
import { ActionButton } from '../view/ActionButton.tsx';
import type { ElementOptions } from '../view/options.ts';
import { CodeSection } from './CodeSection.tsx';
import { CODE_BLOCK_COLLAPSED_LINES, formatCodeText, getCodeFileName, joinIntoSections } from './code-text.ts';

interface CodeBlockProps extends Pick<ElementOptions, 'codeStyle' | 'hiddenCodeCopyButton'> {
  code: string;
  language: string;
}

/**
 * The memo holds only while codeStyle is the same object, since props are compared by identity.
 */
export const MarkdownCodeBlock = memo(function MarkdownCodeBlock(props: CodeBlockProps) {
  const { code, language, codeStyle, hiddenCodeCopyButton } = props;
  const { t, i18n } = useTranslation();
  const box = useRef<HTMLDivElement>(null);
  // Starts folded. A block that grows past the limit while it arrives therefore folds by itself,
  // unless the reader has expanded it before.
  const [isExpanded, setExpanded] = useState(false);
  const [isWrapped, setWrapped] = useState(false);

  // Copying uses this text as a whole, so a folded block is still copied with its hidden lines.
  const text = useMemo(() => formatCodeText(code), [code]);
  const lines = text.split('\n');
  // Zero or negative for code within the limit, which then has no fold buttons. One line over the
  // limit gives 1, and that number also appears on the lower button.
  const hiddenLineCount = lines.length - CODE_BLOCK_COLLAPSED_LINES;
  const isFoldable = hiddenLineCount > 0;
  const isFolded = isFoldable && !isExpanded;
  // Of the hidden lines only the top of the first can be seen.
  const sections = joinIntoSections(isFolded ? lines.slice(0, CODE_BLOCK_COLLAPSED_LINES + 1) : lines);

  // Serves both the header button and the one below the code.
  function toggleExpanded(): void {
    setExpanded(!isExpanded);
    // isExpanded is still the value from before the click, so true means that the block is being
    // folded. The scroll waits for the next frame, when the block has its smaller height;
    // otherwise a reader at the end of long code could be left far below it. With "nearest"
    // nothing moves if the block is in view already.
    if (isExpanded) requestAnimationFrame(() => box.current?.scrollIntoView({ block: 'nearest', behavior: 'instant' }));
  }

  return (
    <div ref={box} className="markdown-code-block" dir="ltr" style={codeStyle}>
      <div className="markdown-code-header">
        {language}
        <div className="markdown-content-actions">
          <ActionButton
            icon={WrapText}
            label={t('messages.codeWrap')}
            aria-pressed={isWrapped}
            onClick={() => setWrapped(!isWrapped)}
          />
          {isFoldable && (
            <ActionButton
              icon={isExpanded ? ChevronsDownUp : ChevronsUpDown}
              label={t(isExpanded ? 'common.collapse' : 'common.expand')}
              onClick={toggleExpanded}
            />
          )}
          {!hiddenCodeCopyButton && (
            <ActionButton icon={Copy} label={t('common.copy')} onClick={() => copyAndTell(text)} />
          )}
          <DownloadButton text={text} language={language} />
        </div>
      </div>
      <pre data-folded={isFolded || undefined} data-wrapped={isWrapped || undefined}>
        <code>
          {sections.map((section, index) => (
            <CodeSection key={index} code={section} language={language} />
          ))}
        </code>
      </pre>
      {isFoldable && (
        <button
          type="button"
          className="markdown-code-collapse"
          dir={getTextDirection(i18n.language)}
          aria-expanded={isExpanded}
          onClick={toggleExpanded}
        >
          {isExpanded ? t('common.collapse') : t('common.viewMoreLines', { count: hiddenLineCount })}
          {isExpanded ? <ChevronUp size={14} aria-hidden /> : <ChevronDown size={14} aria-hidden />}
        </button>
      )}
    </div>
  );
});

/** On its own, so that the end of a reply draws only this button again. */
function DownloadButton({ text, language }: { text: string; language: string }) {
  // The button stays disabled while the text arrives, so that half a file can't be saved. The file
  // name is derived from the language alone.
  const { t } = useTranslation();
  return (
    <ActionButton
      icon={Download}
      label={t('common.download')}
      disabled={use(MarkdownStreamingContext)}
      onClick={() => downloadAndTell(text, getCodeFileName(language))}
    />
  );
}
