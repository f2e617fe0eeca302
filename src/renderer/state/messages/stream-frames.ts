const REST_PER_FURTHER_CHAT_MS = 25;
const LONGEST_REST_MS = 125;

const waiting: (() => void)[] = [];
let restEndsAtMs = 0;

/**
 * One chat is drawn in every frame. Several that stream side by side are drawn together, with a rest in between: a
 * frame that draws them all takes longer than a frame lasts, and would leave no time for typing and scrolling.
 */
export function onNextStreamFrame(draw: () => void): void {
  if (waiting.push(draw) > 1) return;
  const restMs = restEndsAtMs - performance.now();
  if (restMs > 0) setTimeout(() => requestAnimationFrame(drawWaiting), restMs);
  else requestAnimationFrame(drawWaiting);
}

function drawWaiting(): void {
  const draws = waiting.splice(0);
  restEndsAtMs = performance.now() + Math.min((draws.length - 1) * REST_PER_FURTHER_CHAT_MS, LONGEST_REST_MS);
  for (const draw of draws) draw();
}
