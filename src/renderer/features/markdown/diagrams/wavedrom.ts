import DOMPurify from 'dompurify';
import { fitSvgToWidth } from './svg-size.ts';
import type { WaveDromOrder } from './wavedrom-worker.ts';

/** A few characters can ask for a drawing of any size, so each is made where it can be ended. */
const DRAWING_LIMIT_MS = 5_000;

let waveDromInstanceCounter = 0;

/** Null for a source that can't be drawn. */
export async function renderWaveDromSvg(source: string): Promise<string | null> {
  const worker = new Worker(new URL('./wavedrom-worker.ts', import.meta.url), { type: 'module' });
  const drawing = Promise.withResolvers<string | null>();
  worker.onmessage = ({ data }: MessageEvent<string | null>) => drawing.resolve(data);
  worker.onerror = () => drawing.resolve(null);
  const timer = setTimeout(() => drawing.resolve(null), DRAWING_LIMIT_MS);
  worker.postMessage({ index: waveDromInstanceCounter++, source } satisfies WaveDromOrder);
  try {
    const svg = await drawing.promise;
    return svg && fitSvgToWidth(clean(svg));
  } finally {
    clearTimeout(timer);
    worker.terminate();
  }
}

/** A label may hold any markup. And a drawing's rules would hold for the whole page, so they move into its elements. */
function clean(svg: string): string {
  const options = { USE_PROFILES: { svg: true }, ADD_TAGS: ['use'], FORBID_TAGS: ['a', 'image'] };
  const root = DOMPurify.sanitize(svg, { ...options, RETURN_DOM_FRAGMENT: true })?.querySelector('svg');
  if (!root) throw new Error('Nothing is left of the drawing');
  const styles = [...root.querySelectorAll('style')];
  const sheet = new CSSStyleSheet();
  sheet.replaceSync(styles.map((style) => style.textContent).join('\n'));
  for (const style of styles) style.remove();
  // Each goes in front of what the element has, so the last rule goes first.
  for (const rule of [...sheet.cssRules].filter((each) => each instanceof CSSStyleRule).reverse()) {
    for (const element of root.querySelectorAll(rule.selectorText)) {
      element.setAttribute('style', `${rule.style.cssText} ${element.getAttribute('style') ?? ''}`);
    }
  }
  return root.outerHTML;
}
