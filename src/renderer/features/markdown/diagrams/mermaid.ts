import mermaid from 'mermaid';
import type { ThemeAppearance } from '../../../../common/records/theme.ts';
import { generateId } from '../../../base/values/id.ts';
import { fitSvgToWidth } from './svg-size.ts';

let initializedFor: ThemeAppearance | undefined;

/** Null for a source that can't be drawn. */
export async function renderMermaidSvg(source: string, appearance: ThemeAppearance): Promise<string | null> {
  initMermaidForTheme(appearance);
  try {
    return fitSvgToWidth((await mermaid.render(`mermaid-${generateId()}-${Date.now()}`, source)).svg);
  } catch {
    // Half-written and wrong sources are everyday; the block shows them as code.
    return null;
  }
}

function initMermaidForTheme(appearance: ThemeAppearance): void {
  if (appearance === initializedFor) return;
  initializedFor = appearance;
  mermaid.initialize({
    startOnLoad: false,
    securityLevel: 'strict',
    suppressErrorRendering: true,
    theme: appearance === 'dark' ? 'dark' : 'default',
    fontFamily: 'inherit',
  });
}
