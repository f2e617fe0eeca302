/** Asks before the page is left, and answers whether it does. It has nothing to ask when nothing would be lost. */
type Hold = (leave: () => void) => boolean;

/** The browser drops a step that another one overtakes, without a word. */
const STEP_CHECK_MS = 200;

const holds = new Set<Hold>();
/** The place of the held page in the history of the window. */
let position = 0;
let stepCheck: ReturnType<typeof setTimeout> | undefined;

/** Before the router is mounted: who listens first hears first of a step back, and can keep it from the router. */
export function listenToHistorySteps(): void {
  addEventListener('popstate', undoHeldStep);
}

export function holdPage(hold: Hold): () => void {
  if (holds.size === 0) position = readPosition();
  holds.add(hold);
  return () => void holds.delete(hold);
}

/** For every way off the page that does not begin on it, such as a notification or a menu in a dialog. */
export function leavePage(leave: () => void): void {
  if (!isHeld(leave)) leave();
}

function isHeld(leave: () => void): boolean {
  function release(): void {
    holds.clear();
    leave();
  }
  // What was opened last lies on top.
  return [...holds].reverse().some((hold) => hold(release));
}

/** The address has changed already. */
function undoHeldStep(event: PopStateEvent): void {
  const distance = readPosition() - position;
  // What held the page is often gone by now. The router knows nothing of the step, and would open the page anew.
  const isReturned = stepCheck !== undefined && distance === 0;
  if (holds.size === 0 && !isReturned) return;
  if (distance !== 0) {
    if (!isHeld(() => history.go(distance))) return;
    returnToPage();
  }
  event.stopImmediatePropagation();
}

function returnToPage(): void {
  clearTimeout(stepCheck);
  stepCheck = undefined;
  const distance = readPosition() - position;
  if (holds.size === 0 || distance === 0) return;
  history.go(-distance);
  stepCheck = setTimeout(returnToPage, STEP_CHECK_MS);
}

interface NavigableWindow {
  history: History;
  navigation?: { currentEntry: { index: number } | null };
}

/** Older browsers have only the number that the router gives to its own entries. */
function readPosition({ history, navigation }: NavigableWindow = window): number {
  return navigation?.currentEntry?.index ?? Number(history.state?.idx ?? 0);
}
