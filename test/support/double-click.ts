import type { Locator } from 'playwright-core';

/** Clicks the first of these buttons and, as the rest of a double click, the one that then takes its place. */
export async function doubleClickFirst(buttons: Locator): Promise<void> {
  await buttons.first().click({ trial: true });
  await buttons.first().evaluate((first) => {
    // Each switch of a list bears the name of its row.
    const kindOf = (button: Element) =>
      button.role === 'switch' ? button.role : (button.ariaLabel ?? button.textContent);
    const click = (button: Element, detail: number) =>
      button.dispatchEvent(new MouseEvent('click', { bubbles: true, detail }));
    const isNext = (button: Element) => button !== first && kindOf(button) === kindOf(first);
    const replaced = new Promise<void>((resolve) => {
      new MutationObserver((_, observer) => {
        const next = first.isConnected ? undefined : [...document.querySelectorAll('button')].find(isNext);
        if (!next) return;
        observer.disconnect();
        click(next, 2);
        resolve();
      }).observe(document.body, { childList: true, subtree: true });
    });
    click(first, 1);
    return replaced;
  });
}
