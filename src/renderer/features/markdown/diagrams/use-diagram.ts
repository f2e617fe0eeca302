import { type RefObject, useEffect, useLayoutEffect, useState } from 'react';
import { useDocumentTheme } from '../../../base/theme/document-theme.ts';
import { useDrawing } from '../drawing/use-drawing.ts';

export type DiagramKind = 'mermaid' | 'wavedrom';

const DIAGRAM_RENDER_DEBOUNCE_MS = 300;

export function getDiagramKind(language: string): DiagramKind | undefined {
  if (language === 'mermaid') return language;
  return language === 'wavedrom' || language === 'wavejson' ? 'wavedrom' : undefined;
}

/** The drawing of a source that has come to rest: nothing while it is being made, null when there is none. */
export function useDiagram(
  kind: DiagramKind,
  code: string,
  box: RefObject<HTMLElement | null>,
): string | null | undefined {
  const appearance = useDocumentTheme();
  const [source, setSource] = useState(code.trim());
  useEffect(() => {
    const timer = setTimeout(() => setSource(code.trim()), DIAGRAM_RENDER_DEBOUNCE_MS);
    return () => clearTimeout(timer);
  }, [code]);

  const [fontFamily, setFontFamily] = useState<string>();
  // The font of the text around it, which may be one of the user's.
  useLayoutEffect(() => {
    // Double quotes would end the attribute that the font will stand in.
    if (box.current) setFontFamily(getComputedStyle(box.current).fontFamily.replaceAll('"', "'"));
  });

  const mermaid = fontFamily ? ({ kind: 'mermaid', source, appearance, fontFamily } as const) : undefined;
  const drawing = useDrawing(kind === 'mermaid' ? mermaid : { kind, source });
  if (!source) return null;
  return drawing?.isCurrent ? drawing.markup : undefined;
}
