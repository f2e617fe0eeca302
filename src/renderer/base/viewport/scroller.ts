/** The closest element around this one that can be scrolled now, or itself. */
export function findScroller(element: Element | null): Element | null {
  if (!element) return null;
  const scrolls =
    /auto|scroll/.test(getComputedStyle(element).overflowY) && element.scrollHeight > element.clientHeight;
  return scrolls ? element : findScroller(element.parentElement);
}

/** For a control whose change makes the text above it larger or smaller: it stays where the finger is. */
export function keepInPlace(control: Element, change: () => void): void {
  const { top } = control.getBoundingClientRect();
  change();
  findScroller(control)?.scrollBy(0, control.getBoundingClientRect().top - top);
}
