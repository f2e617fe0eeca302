import { memo } from 'react';
import { createModuleHook } from '../view/lazy-module.ts';
import { diffLineBackground } from './code-text.ts';

const useHighlighter = createModuleHook(() => import('./highlight.ts'));

export const CodeSection = memo(function CodeSection({ code, language }: { code: string; language: string }) {
  const highlighter = useHighlighter(language !== 'text' && language !== 'diff');

  if (language === 'diff') {
    return code
      .split('\n')
      .map((line, index) => <span key={index} style={{ background: diffLineBackground(line) }}>{`${line}\n`}</span>);
  }
  const html = highlighter?.highlightCode(`${code}\n`, language);
  // The highlighter escapes the code.
  return html === undefined ? <span>{`${code}\n`}</span> : <span dangerouslySetInnerHTML={{ __html: html }} />;
});
