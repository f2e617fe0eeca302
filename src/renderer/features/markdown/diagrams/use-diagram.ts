import { useEffect, useState } from 'react';
import type { ThemeAppearance } from '../../../../common/records/theme.ts';
import { doUnlessFatal, forgiveFatal, isFatal } from '../../../base/platform/fatal-work.ts';
import { useDocumentTheme } from '../../../base/theme/document-theme.ts';

export type DiagramKind = 'mermaid' | 'wavedrom';

const DIAGRAM_RENDER_DEBOUNCE_MS = 300;
const REMEMBERED_DRAWINGS = 30;

/** A row that scrolls back into view has its height at once. */
const drawings = new Map<string, string | null>();

export function getDiagramKind(language: string): DiagramKind | undefined {
  if (language === 'mermaid') return language;
  return language === 'wavedrom' || language === 'wavejson' ? 'wavedrom' : undefined;
}

interface Diagram {
  /** Of a source that has come to rest: nothing while it is being made, null when there is none. */
  svg: string | null | undefined;
  /** Present when the drawing is left out because an earlier one never ended. */
  drawAnyway?: () => void;
}

export function useDiagram(kind: DiagramKind, code: string): Diagram {
  const theme = useDocumentTheme();
  const appearance = kind === 'mermaid' ? theme : 'light';
  const [source, setSource] = useState(code.trim());
  useEffect(() => {
    const timer = setTimeout(() => setSource(code.trim()), DIAGRAM_RENDER_DEBOUNCE_MS);
    return () => clearTimeout(timer);
  }, [code]);

  const key = `${kind}:${appearance}:${source}`;
  const [drawn, setDrawn] = useState({ key, svg: drawings.get(key) });
  const [attempt, setAttempt] = useState(0);
  useEffect(() => {
    let isWanted = true;
    void draw(kind, source, appearance).then((svg) => {
      if (svg !== undefined) drawings.set(key, svg);
      for (const old of [...drawings.keys()].slice(0, -REMEMBERED_DRAWINGS)) drawings.delete(old);
      if (isWanted) setDrawn({ key, svg: svg ?? null });
    });
    return () => {
      isWanted = false;
    };
  }, [key, kind, source, appearance, attempt]);

  function drawAnyway(): void {
    forgiveFatal(nameSource(source));
    setDrawn({ key, svg: undefined });
    setAttempt(attempt + 1);
  }
  const svg = drawn.key === key ? drawn.svg : undefined;
  const isLeftOut = svg === null && kind === 'mermaid' && isFatal(nameSource(source));
  return { svg, ...(isLeftOut && { drawAnyway }) };
}

/** Nothing when the library did not arrive, which says nothing of the source. */
async function draw(
  kind: DiagramKind,
  source: string,
  appearance: ThemeAppearance,
): Promise<string | null | undefined> {
  try {
    if (!source) return null;
    if (kind === 'wavedrom') return (await import('./wavedrom.ts')).renderWaveDromSvg(source);
    const { renderMermaidSvg } = await import('./mermaid.ts');
    // It draws in the page itself, where nothing could end it.
    return (await doUnlessFatal(nameSource(source), () => renderMermaidSvg(source, appearance))) ?? null;
  } catch (error) {
    console.error('[MarkdownView] Failed to draw a diagram:', error);
    return undefined;
  }
}

/** Short, since it is stored, and different enough. */
function nameSource(source: string): string {
  return `${source.length}:${source.slice(0, 100)}…${source.slice(-100)}`;
}
