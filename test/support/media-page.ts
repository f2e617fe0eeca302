import type { Page } from 'playwright-core';

const NAMES = { 'image-studio': 'Image Studio', 'video-studio': 'Video Studio' };

/** Opens the home page with an assistant that makes pictures or videos. */
export async function chooseMediaAssistant(page: Page, id: keyof typeof NAMES): Promise<void> {
  await page.evaluate((selectedAssistantId) => {
    history.pushState({ usr: { selectedAssistantId }, key: crypto.randomUUID(), idx: history.length }, '', '#/guid');
    dispatchEvent(new PopStateEvent('popstate'));
  }, id);
  // The conversation that is being left has such a composer too.
  await page.getByRole('button', { name: NAMES[id], pressed: true }).waitFor();
  await page.getByTestId('media-composer').waitFor();
}
