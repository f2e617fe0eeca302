const SPACING_MS = 100;
const MAX_WAITING = 50;

const waiting: (() => void)[] = [];
let isDraining = false;

/** Shows the notices of checks that end together one after the other. */
export function queueToast(show: () => void): void {
  if (waiting.length >= MAX_WAITING) {
    console.warn(`Message queue size exceeded ${MAX_WAITING}, dropping new message`);
    return;
  }
  waiting.push(show);
  if (!isDraining) showNext();
}

function showNext(): void {
  const show = waiting.shift();
  isDraining = show !== undefined;
  if (!show) return;
  setTimeout(showNext, SPACING_MS);
  try {
    show();
  } catch {
    // The check has its result all the same, and the row shows it.
  }
}
