import '../../../base/platform/stand-ins.ts';
import type { News, Order } from './order.ts';

type Draw = () => string | undefined | Promise<string>;

/** The page puts what is drawn into its document, which would take it long for more than this. */
const MARKUP_CHARS = { least: 50_000, perSourceChar: 300 };

addEventListener('message', ({ data }: MessageEvent<Order>) => void serve(data));

async function serve(order: Order): Promise<void> {
  let draw: Draw;
  try {
    draw = await prepare(order);
  } catch (error) {
    console.error('[MarkdownView] Failed to load a library:', error);
    return tell('no library');
  }
  tell('begun');
  tell({ markup: await drawWithinSize(draw, order.source.length) });
}

async function drawWithinSize(draw: Draw, sourceChars: number): Promise<string | null> {
  try {
    const markup = await draw();
    const limit = MARKUP_CHARS.least + MARKUP_CHARS.perSourceChar * sourceChars;
    return markup !== undefined && markup.length <= limit ? markup : null;
  } catch {
    // Half-written and wrong sources are everyday; their source is shown.
    return null;
  }
}

async function prepare(order: Order): Promise<Draw> {
  switch (order.kind) {
    case 'code': {
      const { highlightCode } = await import('./code.ts');
      return () => highlightCode(order);
    }
    case 'formula': {
      const { typesetFormula } = await import('./formula.ts');
      return () => typesetFormula(order);
    }
    case 'mermaid': {
      const { drawMermaid } = await import('./mermaid.ts');
      return () => drawMermaid(order);
    }
    case 'wavedrom': {
      const { drawWaveDrom } = await import('./wavedrom.ts');
      return () => drawWaveDrom(order);
    }
  }
}

function tell(news: News): void {
  postMessage(news);
}
