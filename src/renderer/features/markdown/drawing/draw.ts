import { fitSvgToWidth } from '../diagrams/svg-size.ts';
import type { News, Order } from './order.ts';

/** Null for what can't be drawn or takes too long; nothing when it is no longer wanted, or a library did not arrive. */
type Answer = string | null | undefined;

/** Diagrams have a worker of their own, so that nothing waits for them. */
const drawDiagram = createDrawer(5_000);
const drawText = createDrawer(1_000);

/** Has a worker draw what stands in a text, since a few characters can ask for a drawing without end. */
export async function draw(order: Order, isWanted: () => boolean): Promise<Answer> {
  try {
    switch (order.kind) {
      case 'code':
        return await drawText(order, isWanted);
      case 'formula': {
        const [markup] = await Promise.all([drawText(order, isWanted), import('./formula-rules.ts')]);
        return markup;
      }
      case 'mermaid': {
        const svg = await drawDiagram(order, isWanted);
        return svg && fitSvgToWidth(svg);
      }
      case 'wavedrom': {
        const svg = await drawDiagram(order, isWanted);
        return svg && fitSvgToWidth((await import('./clean-svg.ts')).cleanSvg(svg));
      }
    }
  } catch (error) {
    console.error('[MarkdownView] Failed to draw:', error);
    return undefined;
  }
}

/** Draws one thing after another, so that each has its time for itself. */
function createDrawer(limitMs: number) {
  let worker: Worker | undefined;
  let latest: Promise<unknown> = Promise.resolve();

  async function ask(order: Order): Promise<Answer> {
    worker ??= new Worker(new URL('./worker.ts', import.meta.url), { type: 'module' });
    const current = worker;
    const answer = Promise.withResolvers<Answer>();
    let timer: ReturnType<typeof setTimeout> | undefined;
    function giveUp(result: null | undefined): void {
      current.terminate();
      worker = undefined;
      answer.resolve(result);
    }
    current.onerror = () => giveUp(undefined);
    current.onmessage = ({ data: news }: MessageEvent<News>) => {
      if (news === 'no library') giveUp(undefined);
      else if (news === 'begun') timer = setTimeout(lookAgain, limitMs);
      else answer.resolve(news.markup);
    };
    /** If the page itself was busy, the answer is waiting behind the timer. */
    function lookAgain(): void {
      timer = setTimeout(giveUp, 0, null);
    }
    current.postMessage(order);
    try {
      return await answer.promise;
    } finally {
      clearTimeout(timer);
    }
  }

  return (order: Order, isWanted: () => boolean): Promise<Answer> => {
    const answer = latest.then(() => (isWanted() ? ask(order) : undefined));
    latest = answer.catch(() => {});
    return answer;
  };
}
