import { errorMessage } from '../../../common/values.ts';
import type { Bounds, Overlay, Size } from '../../../runtime/index.ts';
import type { Offer } from './contents.ts';
import { outlineRoundedBox } from './geometry.ts';
import { linkPage } from './page-link.ts';

export const BUBBLE_WIDTH = 280;

/** The window beside the pet, for its menu and for requests. It appears once its page has drawn the offer. */
export async function startBubble(overlay: Overlay, place: (size: Size) => Bounds) {
  const page = linkPage(overlay, 'bubble');
  let shown: { offer: Offer; direction: 'ltr' | 'rtl' } | undefined;
  let serial = 0;
  let size: Size = { width: BUBBLE_WIDTH, height: BUBBLE_WIDTH };

  function show(offer: Offer, direction: 'ltr' | 'rtl'): void {
    shown = { offer, direction };
    page.send('pet:bubble', { ...offer, direction, serial: ++serial });
  }

  page.handle('pet:bubble-drawn', async (drawn) => {
    if (drawn.serial !== serial) return;
    size = { width: BUBBLE_WIDTH, height: Math.ceil(BUBBLE_WIDTH * drawn.aspect) };
    overlay.setShape(outlineRoundedBox(size), { x: 0, y: 0, ...size });
    await Promise.all([overlay.setBounds(place(size)), overlay.show()]);
  });

  page.handle('pet:choose', async (click) => {
    if (!shown || click.serial !== serial) return;
    const { offer, direction } = shown;
    try {
      await offer.choices[click.index]?.run();
    } catch (error) {
      console.error('[Pet] A choice failed:', error);
      if (click.serial === serial) show({ ...offer, failure: errorMessage(error) }, direction);
    }
  });

  await overlay.setBounds(place(size));
  await page.load();
  return {
    show,
    follow: () => overlay.setBounds(place(size)),
    hide(): Promise<void> {
      shown = undefined;
      serial += 1;
      return overlay.hide();
    },
  };
}
