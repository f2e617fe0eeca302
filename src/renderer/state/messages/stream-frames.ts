const FRAME_MS = 1_000 / 60;
/** So that at most a fifth of all frames is lost to drawing. */
const REST_PER_LOST_MS = 4;
const LONGEST_REST_MS = 250;

const waiting: (() => void)[] = [];
let isResting = false;

/**
 * One chat is drawn in every frame. Several that stream side by side are drawn together. Where that takes longer than
 * a frame lasts, a rest follows, or no time would be left for typing and scrolling.
 */
export function onNextStreamFrame(draw: () => void): void {
  if (waiting.push(draw) === 1 && !isResting) requestAnimationFrame(drawWaiting);
}

function drawWaiting(): void {
  const draws = waiting.splice(0);
  if (draws.length > 1) restAfterFrame();
  for (const draw of draws) draw();
}

function restAfterFrame(): void {
  const startMs = performance.now();
  isResting = true;
  // Only the next frame tells what this one cost, with its layout and painting.
  requestAnimationFrame(() => {
    const lostMs = performance.now() - startMs - FRAME_MS;
    setTimeout(endRest, Math.min(lostMs * REST_PER_LOST_MS, LONGEST_REST_MS));
  });
}

function endRest(): void {
  isResting = false;
  if (waiting.length > 0) requestAnimationFrame(drawWaiting);
}
