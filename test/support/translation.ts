import type { Page } from 'playwright-core';

/**
 * Does to the page what the translation of browsers does to it: a moment after a text has appeared, other elements stand
 * in its place. React goes on writing into the text that was there, which nobody sees, and fails when it removes it.
 */
export async function translatePage(page: Page) {
  const faults: string[] = [];
  page.on('console', (message) => {
    if (/^Written in vain|NotFoundError/.test(message.text())) faults.push(message.text());
  });
  await page.addInitScript(translate);
  await page.reload();
  return { faults, waitUntilTranslated: () => page.locator('html[data-translated=true]').waitFor() };
}

/** Runs in the browser, so it brings all that it needs. */
function translate(): void {
  const places = new WeakMap<Node, string>();
  const writes = new MutationObserver((records) => {
    for (const { target } of records)
      console.error(`Written in vain: "${target.textContent}" in ${places.get(target)}`);
  });

  function translateTexts(): void {
    const walker = document.createTreeWalker(document.body, NodeFilter.SHOW_TEXT);
    const texts: Text[] = [];
    while (walker.nextNode()) if (walker.currentNode instanceof Text) texts.push(walker.currentNode);
    for (const text of texts) {
      const parent = text.parentElement;
      if (!text.data.trim() || !parent || parent.closest('font, script, style, textarea, svg, [translate=no]'))
        continue;
      places.set(text, `${parent.parentElement?.className} > ${parent.localName}.${parent.className}`);
      const translated = document.createElement('font');
      translated.appendChild(document.createElement('font')).textContent = text.data;
      text.replaceWith(translated);
      writes.observe(text, { characterData: true });
    }
  }

  let isWaiting = false;
  function translateSoon(): void {
    document.documentElement.dataset.translated = 'false';
    if (isWaiting) return;
    isWaiting = true;
    setTimeout(() => {
      translateTexts();
      changes.takeRecords();
      document.documentElement.dataset.translated = 'true';
      isWaiting = false;
    }, 100);
  }
  const changes = new MutationObserver(translateSoon);
  addEventListener('DOMContentLoaded', () => {
    changes.observe(document.body, { childList: true, characterData: true, subtree: true });
    translateSoon();
  });
}
