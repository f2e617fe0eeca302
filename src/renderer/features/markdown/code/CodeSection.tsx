/*
 * Draws one section of a code block, coloured once its markup is there and as plain text until
 * then. Diffs are drawn line by line with a background instead.
 */
import { memo } from 'react';
import { useDrawing } from '../drawing/use-drawing.ts';
import { diffLineBackground } from './code-text.ts';

export const CodeSection = memo(function CodeSection({ code, language }: { code: string; language: string }) {
  const isPlain = language === 'text' || language === 'diff';
  const coloured = useDrawing(isPlain ? undefined : { kind: 'code', source: code, language });
  const lines = code.split('\n');
  // Gives the browser a height to assume for a section that it skips: three lines make 3lh.
  const box = { className: 'markdown-code-section', style: { containIntrinsicBlockSize: `auto ${lines.length}lh` } };

  // Half of the closing marks was taken for code, and goes again.
  if (coloured?.markup && (code.startsWith(coloured.source) || coloured.source.startsWith(code))) {
    // While code grows, the older markup stays and the rest follows uncoloured: markup for "ab"
    // and code "abc" leave "c". If the code became shorter, the rest is empty.
    return (
      <span {...box}>
        {/* The highlighter escapes the code. */}
        <span dangerouslySetInnerHTML={{ __html: coloured.markup }} />
        {`${code.slice(coloured.source.length)}\n`}
      </span>
    );
  }
  return <span {...box}>{language === 'diff' ? lines.map(drawDiffLine) : `${code}\n`}</span>;
});

function drawDiffLine(line: string, index: number) {
  return (
    <span key={index} className="markdown-diff-line" style={{ background: diffLineBackground(line) }}>
      {`${line}\n`}
    </span>
  );
}
