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

/**
 * A label may hold any markup. And the skin's rules are for every `text` of the page, so they are confined to their
 * drawing, as the source's own styles must be.
 */
function clean(svg: string): string {
  const options = { USE_PROFILES: { svg: true }, ADD_TAGS: ['use'], FORBID_TAGS: ['a', 'image'] };
  const root = DOMPurify.sanitize(svg, { ...options, RETURN_DOM_FRAGMENT: true })?.querySelector('svg');
  if (!root) throw new Error('Nothing is left of the drawing');
  for (const style of root.querySelectorAll('style')) {
    const sheet = new CSSStyleSheet();
    sheet.replaceSync(style.textContent);
    const rules = [...sheet.cssRules].filter((rule) => rule instanceof CSSStyleRule).map((rule) => rule.cssText);
    style.textContent = `@scope { ${rules.join(' ').replaceAll('<', '\\3c ')} }`;
  }
  return root.outerHTML;
}
