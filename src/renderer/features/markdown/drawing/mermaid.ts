import mermaid from 'mermaid';
import { generateId } from '../../../base/values/id.ts';
import type { OrderOf } from './order.ts';

/** Between the scale and the edge of the drawing, in a reply of ordinary width. */
const GANTT_WIDTH_PX = 640;

export async function drawMermaid({ source, appearance, fontFamily }: OrderOf<'mermaid'>): Promise<string> {
  const { svg } = await mermaid.render(`mermaid-${generateId()}`, source, {
    config: {
      securityLevel: 'strict',
      theme: appearance === 'dark' ? 'dark' : 'default',
      // Labels are measured in it, so it has to be the real one.
      fontFamily,
      gantt: { useWidth: GANTT_WIDTH_PX },
    },
  });
  return svg;
}
