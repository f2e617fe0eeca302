/** What runs in a previewed page, and the markers of the console lines with which it answers. */

export const INSPECT_MARKER = '__INSPECT_ELEMENT__';
export const SCROLL_MARKER = '__SCROLL_SYNC__';

const DOCUMENT_HEIGHT = 'Math.max(document.documentElement.scrollHeight, document.body?.scrollHeight ?? 0)';

/** A scroll that we have asked for is not reported, or editor and page would push each other. */
export const SCROLL_REPORT_SCRIPT = `(() => {
  if (window.__scrollSyncInitialized) return;
  window.__scrollSyncInitialized = true;
  let timer;
  addEventListener('scroll', () => {
    clearTimeout(timer);
    timer = setTimeout(() => {
      if (scrollY === window.__scrollSyncTarget) return;
      window.__scrollSyncTarget = undefined;
      const place = { scrollTop: scrollY, scrollHeight: ${DOCUMENT_HEIGHT}, clientHeight: innerHeight };
      console.log('${SCROLL_MARKER}' + JSON.stringify(place));
    }, 16);
  }, { passive: true });
})()`;

export function buildScrollScript(fraction: number): string {
  return `scrollTo({ top: ${fraction} * (${DOCUMENT_HEIGHT} - innerHeight), behavior: 'instant' });
    window.__scrollSyncTarget = scrollY`;
}

/** With the flag off it only removes what an earlier run has installed. */
export function buildInspectModeScript(isEnabled: boolean, { copySuccess = '✓ Copied HTML snippet' } = {}): string {
  return `(() => {
  for (const id of ['style', 'overlay', 'menu']) document.getElementById('inspect-mode-' + id)?.remove();
  for (const [name, listener] of Object.entries(window.__inspectModeListeners ?? {})) removeEventListener(name, listener, true);
  window.__inspectModeListeners = undefined;
  if (!${isEnabled}) return;

  const add = (tag, fields) => document.documentElement.appendChild(Object.assign(document.createElement(tag), fields));
  add('style', { id: 'inspect-mode-style', textContent: \`
    * { cursor: crosshair !important }
    .inspect-overlay, #inspect-mode-menu { position: fixed; z-index: 2147483647; pointer-events: none }
    .inspect-overlay { box-sizing: border-box; border: 2px solid #3b82f6; background: #3b82f61a; transition: all 0.1s }
    #inspect-mode-menu {
      top: 16px; right: 16px; padding: 8px 12px; border-radius: 6px; background: #15803d; color: #fff; font: 13px system-ui;
    }\` });
  const overlay = add('div', { id: 'inspect-mode-overlay', className: 'inspect-overlay', hidden: true });

  function mousemove({ clientX, clientY }) {
    const box = document.elementFromPoint(clientX, clientY)?.getBoundingClientRect();
    if (!box) return;
    for (const side of ['top', 'left', 'width', 'height']) overlay.style[side] = box[side] + 'px';
    overlay.hidden = false;
  }

  function click(event) {
    event.preventDefault();
    event.stopImmediatePropagation();
    const element = document.elementFromPoint(event.clientX, event.clientY);
    if (!element) return;
    const [id, name] = [element.getAttribute('id'), element.classList[0]];
    const tag = element.tagName.toLowerCase() + (id ? '#' + id : '') + (name ? '.' + name : '');
    console.log('${INSPECT_MARKER}' + JSON.stringify({ html: element.outerHTML, tag }));
    const notice = add('div', { id: 'inspect-mode-menu', textContent: ${JSON.stringify(copySuccess)} });
    setTimeout(() => notice.remove(), 2000);
  }

  window.__inspectModeListeners = { mousemove, click };
  addEventListener('mousemove', mousemove, true);
  addEventListener('click', click, true);
})()`;
}
