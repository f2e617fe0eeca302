import mermaid from 'mermaid';
import { generateId } from '../../../base/values/id.ts';
import type { OrderOf } from './order.ts';

/** About that of a reply: a wider one would be shrunk with its texts. */
const GANTT_WIDTH_PX = 640;
/** On the library's own red, its dark texts can't be read. */
const LIGHT_COLORS = { critBkgColor: '#ffc2c2' };
const SCALE_NAME = /(<g class="tick".*?)<text x="([\d.]+)"[^>]*>([^<]+)<\/text>/g;
const SCALE_CHAR_PX = 7;

export async function drawMermaid({ source, appearance, fontFamily }: OrderOf<'mermaid'>): Promise<string> {
  const isDark = appearance === 'dark';
  const { svg, diagramType } = await mermaid.render(`mermaid-${generateId()}`, source, {
    config: {
      securityLevel: 'strict',
      theme: isDark ? 'dark' : 'default',
      themeVariables: isDark ? {} : LIGHT_COLORS,
      // The colours that a source brings are made for paper: in dark its lines would be black on black.
      secure: isDark ? ['theme', 'themeVariables'] : [],
      // Labels are measured in it, so it has to be the real one.
      fontFamily,
      gantt: { useWidth: GANTT_WIDTH_PX },
      // Otherwise notes run over their boxes, and long messages make the whole diagram small.
      sequence: { wrap: true },
    },
  });
  return diagramType === 'gantt' ? nameWhereThereIsRoom(svg) : svg;
}

/** The library names each line of a scale, and lets the names run into each other. */
function nameWhereThereIsRoom(svg: string): string {
  let latest = Number.NEGATIVE_INFINITY;
  return svg.replace(SCALE_NAME, (tick: string, line: string, x: string, name: string) => {
    const distance = Number(x) - latest;
    // A second scale begins anew at the left.
    if (distance >= 0 && distance < name.length * SCALE_CHAR_PX) return line;
    latest = Number(x);
    return tick;
  });
}
