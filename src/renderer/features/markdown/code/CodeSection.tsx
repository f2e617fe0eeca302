import { memo } from 'react';
import { createModuleHook } from '../view/lazy-module.ts';
import { diffLineBackground } from './code-text.ts';

const useHighlighter = createModuleHook(() => import('./highlight.ts'));

export const CodeSection = memo(function CodeSection({ code, language }: { code: string; language: string }) {
  const highlighter = useHighlighter(language !== 'text' && language !== 'diff');
  const lines = code.split('\n');
  // The highlighter escapes the code.
  const html = highlighter?.highlightCode(`${code}\n`, language);
  const box = { className: 'markdown-code-section', style: { containIntrinsicBlockSize: `auto ${lines.length}lh` } };

  if (html !== undefined) return <span {...box} dangerouslySetInnerHTML={{ __html: html }} />;
  return <span {...box}>{language === 'diff' ? lines.map(drawDiffLine) : `${code}\n`}</span>;
});

function drawDiffLine(line: string, index: number) {
  return (
    <span key={index} className="markdown-diff-line" style={{ background: diffLineBackground(line) }}>
      {`${line}\n`}
    </span>
  );
}
