import DOMPurify from 'dompurify';

/** A label may hold any markup. And a drawing's rules would hold for the whole page, so they move into its elements. */
export function cleanSvg(svg: string): string {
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
