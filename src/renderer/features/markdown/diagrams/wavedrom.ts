import DOMPurify from 'dompurify';
import JSON5 from 'json5';
import { onml, renderAny, waveSkin } from 'wavedrom';
import { isRecord } from '../../../../common/values.ts';
import { fitSvgToWidth } from './svg-size.ts';

/** Gives every drawing element ids of its own. */
let waveDromInstanceCounter = 0;

/** Null for a source that can't be drawn. */
export function renderWaveDromSvg(source: string): string | null {
  try {
    const value: unknown = JSON5.parse(source);
    if (!isRecord(value) || ![value.signal, value.assign, value.reg].some(Array.isArray)) return null;
    return fitSvgToWidth(clean(onml.stringify(renderAny(waveDromInstanceCounter++, value, waveSkin))));
  } catch {
    // Half-written and wrong sources are everyday; the block shows them as code.
    return null;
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
