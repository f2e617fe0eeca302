import { createStore } from '../react/store.ts';
import { DECORATION_ELEMENT_ID } from './document-theme.ts';

/** Transitions have run their course by then, and at the start there is something to look at. */
const NEXT_LOOK_MS = 1_000;

/** Whether the theme's own CSS is switched off, since it hid the way to another theme. */
export const isCssWithheldStore = createStore(false);

let timer: ReturnType<typeof setTimeout> | undefined;

/**
 * To be called when a theme's own CSS has been applied. One rule in it can hide the window, and with it the way to
 * another theme. Then the CSS goes again before anybody has to look for a way back, and the rest of the theme stays.
 */
export function watchThemeCss(): void {
  clearTimeout(timer);
  isCssWithheldStore.set(false);
  look(true);
}

function look(isFirst = false): void {
  const style = document.getElementById(DECORATION_ELEMENT_ID);
  if (!(style instanceof HTMLStyleElement) || !style.sheet) return;
  style.sheet.disabled = false;
  if (!isWayBackOpen()) {
    style.sheet.disabled = true;
    if (isWayBackOpen()) {
      isCssWithheldStore.set(true);
      return;
    }
    // Nothing can be said of the CSS yet. At the start it stays, since the window is only just being drawn. Later it
    // waits: a dialog on its way in or out, hidden by the CSS at each look, would never get there.
    style.sheet.disabled = !isFirst;
  } else if (!isFirst) return;
  timer = setTimeout(look, NEXT_LOOK_MS);
}

const isVisible = (element: Element) => element.checkVisibility({ checkOpacity: true, checkVisibilityCSS: true });

/** The settings lie in the sidebar. Where that is shut or absent, anything that can be clicked will do. */
function isWayBackOpen(): boolean {
  const sider = document.querySelector('.layout-sider[data-docked]');
  if (sider && !isVisible(sider)) return false;
  return [...document.querySelectorAll('button, a[href], input')].some((element) => {
    if (!isVisible(element)) return false;
    const { x, y, width, height } = element.getBoundingClientRect();
    return element.contains(document.elementFromPoint(x + width / 2, y + height / 2));
  });
}
