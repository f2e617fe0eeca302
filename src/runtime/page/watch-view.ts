/**
 * Runs in every frame of an embedded view, in a world of its own that the page's scripts cannot reach, and tells what
 * the protocol does not. It travels as its source text, so it may use nothing from outside its own body.
 */
export function watchView(post: (json: string) => void): void {
  const report = (type: string, value: string) => post(JSON.stringify({ type, value }));

  // The system's list of a select is no part of the frames; this one is drawn in the page. At rest it keeps its look.
  const sheet = new CSSStyleSheet();
  sheet.replaceSync(`
    select:not([multiple], [size]):is(:active, :focus-within, :open), ::picker(select) { appearance: base-select !important }
    select::picker-icon { display: none }`);
  function restyle(root: Node): void {
    const isRoot = root instanceof Document || root instanceof ShadowRoot;
    if (isRoot && !root.adoptedStyleSheets.includes(sheet)) root.adoptedStyleSheets.push(sheet);
  }
  restyle(document);

  let hovered: Element | undefined;
  addEventListener('pointerout', () => (hovered = undefined), true);
  addEventListener(
    'pointermove',
    (event) => {
      const [target] = event.composedPath();
      if (!(target instanceof Element) || target === hovered) return;
      hovered = target;
      if (target instanceof HTMLSelectElement) restyle(target.getRootNode());
      const cursor = /[\w-]+$/.exec(getComputedStyle(target).cursor)?.[0] ?? 'auto';
      report('cursor', cursor === 'auto' && target.matches(':read-write') ? 'text' : cursor);
    },
    true,
  );

  for (const name of ['copy', 'cut'] as const) {
    addEventListener(name, ({ isTrusted, clipboardData, defaultPrevented }) => {
      const text = defaultPrevented ? clipboardData?.getData('text/plain') : getSelection()?.toString();
      if (isTrusted && text && !document.activeElement?.matches('[type="password"]')) report('copied', text);
    });
  }

  // From `adaptPage`. Cancelled means copied.
  addEventListener('view-copy', (event) => {
    if (!(event instanceof CustomEvent) || !navigator.userActivation.isActive) return;
    event.preventDefault();
    report('copied', String(event.detail));
  });

  if (window !== window.top) return;
  const told = { title: '', favicon: '' };
  function readHead(): void {
    const usual = location.protocol.startsWith('http') ? `${location.origin}/favicon.ico` : '';
    const favicon = document.querySelector<HTMLLinkElement>('link[rel~="icon" i]')?.href ?? usual;
    const title =
      document.title.slice(0, 500) || location.host || (location.protocol === 'file:' ? location.pathname : '');
    if (title !== told.title) report('title', title);
    if (favicon !== told.favicon) report('favicon', favicon);
    Object.assign(told, { title, favicon });
  }
  addEventListener('DOMContentLoaded', () => {
    readHead();
    const changes = { subtree: true, childList: true, characterData: true, attributeFilter: ['href'] };
    new MutationObserver(readHead).observe(document.head ?? document, changes);
  });
}
