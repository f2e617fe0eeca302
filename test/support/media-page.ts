import type { Page } from 'playwright-core';

/** Opens the home page with an assistant that makes pictures or videos. */
export async function chooseMediaAssistant(page: Page, id: string): Promise<void> {
  await page.evaluate((selectedAssistantId) => {
    history.pushState({ usr: { selectedAssistantId }, key: crypto.randomUUID(), idx: history.length }, '', '#/guid');
    dispatchEvent(new PopStateEvent('popstate'));
  }, id);
  await page.getByTestId('media-composer').waitFor();
}
