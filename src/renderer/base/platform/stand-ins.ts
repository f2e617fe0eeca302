/**
 * What the oldest browsers that we serve lack, and what is worth having. Newer ones keep their own. Pages and workers
 * import it before all else; the `lib` of this folder's project names what is here, and refuses whatever is still newer.
 */

Promise.withResolvers ??= <Value>() => {
  const handles = { resolve(_value: Value | PromiseLike<Value>): void {}, reject(_reason?: unknown): void {} };
  const promise = new Promise<Value>((resolve, reject) => Object.assign(handles, { resolve, reject }));
  return { promise, ...handles };
};

Map.groupBy ??= <Key, Item>(items: Iterable<Item>, keyOf: (item: Item, index: number) => Key) => {
  const groups = new Map<Key, Item[]>();
  for (const [index, item] of [...items].entries()) {
    const key = keyOf(item, index);
    const group = groups.get(key);
    if (group) group.push(item);
    else groups.set(key, [item]);
  }
  return groups;
};

String.prototype.toWellFormed ??= function () {
  return this.replace(/\p{Surrogate}/gu, '\uFFFD');
};

if ('Element' in globalThis) {
  Element.prototype.checkVisibility ??= function ({ checkOpacity, checkVisibilityCSS } = {}) {
    if (this.getClientRects().length === 0) return false;
    if (checkVisibilityCSS && getComputedStyle(this).visibility !== 'visible') return false;
    let element: Element | null = checkOpacity ? this : null;
    while (element && getComputedStyle(element).opacity !== '0') element = element.parentElement;
    return element === null;
  };
}
