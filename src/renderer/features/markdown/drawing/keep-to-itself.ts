const LOADING_CSS = /url\((?!\s*["']?#)|image-set\(|@import|\\/i;

/**
 * Whatever a drawing names outside of itself would be loaded as the signed-in user, with no click. Some browsers even run
 * what stands in a file that it takes a part from.
 */
export function keepToItself(svg: string): string {
  const inert = document.createElement('template');
  inert.innerHTML = svg;
  for (const element of inert.content.querySelectorAll('*')) {
    if (element.localName === 'style' && LOADING_CSS.test(element.textContent ?? '')) element.remove();
    for (const { name, value } of [...element.attributes]) {
      const isAddress = /^(.*:)?href$|^src/.test(name);
      // A link loads nothing by itself.
      const loads = isAddress ? element.localName !== 'a' && !value.startsWith('#') : LOADING_CSS.test(value);
      if (loads) element.removeAttribute(name);
    }
  }
  return inert.innerHTML;
}
