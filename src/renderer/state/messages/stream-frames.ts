import { clamp } from '../../base/values/clamp.ts';

const FRAME_MS = 1_000 / 60;
/** So that at most a fifth of all frames is lost to drawing. */
const REST_PER_LOST_MS = 4;
const USUAL_REST_MS = 250;
/** A hidden window draws nothing for hours, which looks like one long frame. */
const LONGEST_REST_MS = 2_000;
/** Where drawing one chat costs this much, its own frames would wait behind it, and the end of its turn with them. */
const HEAVY_MS = 100;

const waiting: (() => void)[] = [];
let isResting = false;

/**
 * One chat is drawn in every other frame, unless it is too heavy. Several that stream side by side are drawn together.
 * Where that takes longer than a frame lasts, a rest follows, or no time would be left for typing and scrolling.
 */
export function onNextStreamFrame(draw: () => void): void {
  if (waiting.push(draw) === 1 && !isResting) requestAnimationFrame(drawWaiting);
}

function drawWaiting(): void {
  const draws = waiting.splice(0);
  measureFrame(draws.length > 1);
  for (const draw of draws) draw();
}

function measureFrame(isShared: boolean): void {
  const startMs = performance.now();
  isResting = true;
  // Only the next frame tells what this one cost, with its layout and painting.
  requestAnimationFrame(() => {
    const lostMs = performance.now() - startMs - FRAME_MS;
    if (isShared || lostMs > HEAVY_MS) {
      // What stops the window for longer leaves half of the time to everything else.
      setTimeout(endRest, Math.min(lostMs * REST_PER_LOST_MS, clamp(lostMs, USUAL_REST_MS, LONGEST_REST_MS)));
    } else {
      endRest();
    }
  });
}

function endRest(): void {
  isResting = false;
  if (waiting.length > 0) requestAnimationFrame(drawWaiting);
}
