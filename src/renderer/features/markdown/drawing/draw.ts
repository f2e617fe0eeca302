import { fitSvgToWidth } from '../diagrams/svg-size.ts';
import { keepToItself } from './keep-to-itself.ts';
import type { News, Order } from './order.ts';

/** Null for what can't be drawn or takes too long; nothing when it is no longer wanted, or a library did not arrive. */
type Answer = string | null | undefined;

/** Diagrams have a worker of their own, so that nothing waits for them. */
const drawDiagram = createDrawer(5_000);
const drawText = createDrawer(1_000);
/** Formulas with commands of their own have a worker, too: only these can ask for much more than they are long. */
const drawDefinitions = createDrawer(1_000);
const DEFINITION = /\\([egx]?def|let|futurelet|(re)?newcommand|providecommand)\b/;

/** A reply may hold any number of drawings without end. After two, all are shown as their source for a while. */
const MOST_IN_VAIN = 2;
const VAIN_MEMORY_MS = 60_000;

/** Has a worker draw what stands in a text, since a few characters can ask for a drawing without end. */
export async function draw(order: Order, isWanted: () => boolean): Promise<Answer> {
  try {
    switch (order.kind) {
      case 'code':
        return await drawText(order, isWanted);
      case 'formula': {
        const drawFormula = DEFINITION.test(order.source) ? drawDefinitions : drawText;
        const [markup] = await Promise.all([drawFormula(order, isWanted), import('./formula-rules.ts')]);
        return markup;
      }
      case 'mermaid': {
        const svg = await drawDiagram(order, isWanted);
        return svg && fitSvgToWidth(keepToItself(svg));
      }
      case 'wavedrom': {
        const svg = await drawDiagram(order, isWanted);
        return svg && fitSvgToWidth(keepToItself((await import('./clean-svg.ts')).cleanSvg(svg)));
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
  let vainMs = 0;

  async function ask(order: Order): Promise<Answer> {
    worker ??= new Worker(new URL('./worker.ts', import.meta.url), { type: 'module' });
    const current = worker;
    const answer = Promise.withResolvers<Answer>();
    let timer: ReturnType<typeof setTimeout> | undefined;
    let startedAt = 0;
    function giveUp(result: null | undefined): void {
      current.terminate();
      worker = undefined;
      answer.resolve(result);
    }
    current.onerror = () => giveUp(undefined);
    current.onmessage = ({ data: news }: MessageEvent<News>) => {
      if (news === 'no library') giveUp(undefined);
      else if (news === 'begun') {
        startedAt = performance.now();
        timer = setTimeout(lookAgain, limitMs);
      } else answer.resolve(news.markup);
    };
    /** If the page itself was busy, the answer is waiting behind the timer. */
    function lookAgain(): void {
      timer = setTimeout(giveUp, 0, null);
    }
    current.postMessage(order);
    try {
      const markup = await answer.promise;
      if (markup === null) spendInVain(performance.now() - startedAt);
      return markup;
    } finally {
      clearTimeout(timer);
    }
  }

  function spendInVain(ms: number): void {
    vainMs += ms;
    setTimeout(() => {
      vainMs -= ms;
    }, VAIN_MEMORY_MS);
  }

  return (order: Order, isWanted: () => boolean): Promise<Answer> => {
    const mayAsk = () => isWanted() && vainMs < MOST_IN_VAIN * limitMs;
    const answer = latest.then(() => (mayAsk() ? ask(order) : undefined));
    latest = answer.catch(() => {});
    return answer;
  };
}
