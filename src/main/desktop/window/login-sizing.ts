import { createSerialQueue } from '../../../common/serial-queue.ts';
import type { AppWindow, Bounds, Desktop, Size } from '../../../runtime/index.ts';
import { logFailure } from '../../base/log/failures.ts';
import { findWorkArea } from './bounds.ts';

const LOGIN_SIZE: Size = { width: 1120, height: 640 };

/** Makes the window compact while it shows the login route. Answers a function that tells whether it is now. */
export function attachLoginWindowSizing(window: AppWindow, desktop: Pick<Desktop, 'getDisplays'>): () => boolean {
  let before: { bounds: Bounds; isMaximized: boolean } | undefined;
  const enqueue = createSerialQueue();

  async function followRoute(): Promise<void> {
    const isOnLogin = URL.parse(window.url)?.hash.split('?')[0] === '#/login';
    if (isOnLogin && !before) {
      const bounds = window.normalBounds;
      before = { bounds, isMaximized: window.state === 'maximized' };
      await window.setBounds(centre(LOGIN_SIZE, findWorkArea(bounds, await desktop.getDisplays())));
    } else if (!isOnLogin && before) {
      await window.setBounds(before.bounds);
      if (before.isMaximized) await window.maximize();
      before = undefined;
    }
  }

  for (const event of ['load-finished', 'navigated-in-page'] as const) {
    window.on(event, () => {
      // In turn, or a quick way in and out would remember the login size as the person's own.
      enqueue(followRoute).catch(logFailure('[Orvel Rure] Failed to size the login window:'));
    });
  }
  return () => before !== undefined;
}

function centre(size: Size, area: Bounds): Bounds {
  const width = Math.min(size.width, area.width);
  const height = Math.min(size.height, area.height);
  const x = area.x + Math.floor((area.width - width) / 2);
  const y = area.y + Math.floor((area.height - height) / 2);
  return { x, y, width, height };
}
