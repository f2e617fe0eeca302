import type { TestApplication } from './application.ts';
import { drivePreview } from './preview-page.ts';
import { listProcesses } from './processes.ts';
import { waitFor } from './wait-for.ts';
import { FORM_ROWS, ROW_HEIGHT } from './web-site.ts';

/** The in-app browser of the real application. A test sees of a page what a person sees: its pixels. */
export async function driveBrowser(app: TestApplication) {
  const preview = await drivePreview(app);
  const { panel } = preview;
  // It gets its size with its first picture, which under load comes well after the page's title.
  const screen = panel.locator('canvas[width]:visible');
  const address = panel.getByRole('textbox', { name: 'Enter a URL or search' }).and(panel.locator(':not([inert] *)'));
  const waitForTitle = (name: string) => panel.getByRole('tab', { name, selected: true }).waitFor();

  /** In the page's own pixels. */
  async function clickAt(x: number, y: number): Promise<void> {
    const scale = await screen.evaluate((canvas) => canvas.clientWidth / Number(canvas.getAttribute('width')));
    await screen.click({ position: { x: x * scale, y: y * scale } });
  }

  /** The red, green and blue of a pixel, each as 0 or 1. */
  function readColor(x: number, y: number): Promise<string> {
    return screen.evaluate(
      (canvas: HTMLCanvasElement, place) => {
        const pixel = canvas.getContext('2d')?.getImageData(place.x, place.y, 1, 1).data.slice(0, 3) ?? [];
        return Array.from(pixel, (value) => Math.round(value / 255)).join('');
      },
      { x, y },
    );
  }

  /** Follows a link of a reply, in a new conversation. */
  async function openFromReply(url: string, title: string) {
    const chat = await preview.openChat({});
    await chat.talk(`say [the site](${url})`);
    await preview.view.messages.getByRole('link', { name: 'the site' }).last().click();
    await waitForTitle(title);
    return chat;
  }

  async function goTo(url: string, title: string): Promise<void> {
    await address.fill(url);
    await address.press('Enter');
    await waitForTitle(title);
  }

  return {
    ...preview,
    screen,
    address,
    clickAt,
    readColor,
    goTo,
    openFromReply,
    waitForTitle,
    clickRow: (row: (typeof FORM_ROWS)[number]) => clickAt(30, (FORM_ROWS.indexOf(row) + 0.3) * ROW_HEIGHT),
    waitForColor: (x: number, y: number, color: string) =>
      waitFor(`${color} at ${x}, ${y}`, async () => (await readColor(x, y)) === color),
    async openTab(url: string, title: string): Promise<void> {
      await preview.button('New tab').click();
      await waitFor('the blank page', async () => (await address.inputValue()) === 'about:blank');
      await goTo(url, title);
    },
    findViewBrowser: () =>
      listProcesses().find(
        ({ command }) => command.includes(`${app.userDataDir}/in-app-browser`) && !command.includes('--type='),
      ),
  };
}
