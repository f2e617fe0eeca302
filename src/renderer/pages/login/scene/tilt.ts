/**
 * Tilts an element by a damped spring that pulls towards a target taken from the mouse. Pointer
 * events set the target and see that a frame is requested; `step` moves both axes, writes the
 * transform and requests the next frame until the movement has died down. `frame` tells whether
 * that loop runs, so there is one loop at most.
 */
const RANGE_DEGREES = { x: 7, y: 9 };
const STIFFNESS = 100;
const DAMPING = 10;
const FIRST_STEP_MS = 16;
const LONGEST_STEP_MS = 32;
const AT_REST = 0.015;

/** Leans `inner` towards the mouse over `scene`, on a spring. Returns what ends that and sets it upright. */
export function followPointer(scene: HTMLElement, inner: HTMLElement): () => void {
  const [x, y] = [createAxis(), createAxis()];
  let frame: number | undefined;
  let lastFrameMs: number | undefined;

  function step(nowMs: number): void {
    // The cap keeps a stalled frame from flinging the spring: a gap of 500 ms counts as 0.032 s.
    const seconds = Math.min(lastFrameMs === undefined ? FIRST_STEP_MS : nowMs - lastFrameMs, LONGEST_STEP_MS) / 1000;
    lastFrameMs = nowMs;
    let unrest = 0;
    for (const axis of [x, y]) {
      // The new velocity moves the angle in the same step. From rest with target 4.5, 16 ms give a
      // velocity of 7.2 and an angle of 0.115.
      axis.velocity += (STIFFNESS * (axis.target - axis.angle) - DAMPING * axis.velocity) * seconds;
      axis.angle += axis.velocity * seconds;
      // Speed counts too, or the loop would end while swinging through the target.
      unrest += Math.abs(axis.target - axis.angle) + Math.abs(axis.velocity);
    }
    inner.style.transform = `rotateX(${x.angle}deg) rotateY(${y.angle}deg)`;
    if (unrest > AT_REST) frame = requestAnimationFrame(step);
    else halt();
  }

  // Keeps angle and velocity, so the next `aim` goes on from this pose.
  function halt(): void {
    if (frame !== undefined) cancelAnimationFrame(frame);
    frame = undefined;
    lastFrameMs = undefined;
  }

  function aim(targetX: number, targetY: number): void {
    x.target = targetX;
    y.target = targetY;
    frame ??= requestAnimationFrame(step);
  }

  function follow({ pointerType, target, clientX, clientY }: PointerEvent): void {
    if (pointerType !== 'mouse') return;
    // A button must not move away under the pointer.
    if (target instanceof Element && target.closest('button')) {
      halt();
      return;
    }
    const { top, left, width, height } = scene.getBoundingClientRect();
    // The range is the whole swing: the right edge gives 4.5 degrees around y, the top edge 3.5
    // around x.
    aim(-((clientY - top) / height - 0.5) * RANGE_DEGREES.x, ((clientX - left) / width - 0.5) * RANGE_DEGREES.y);
  }

  const listening = new AbortController();
  scene.addEventListener('pointermove', follow, { signal: listening.signal });
  scene.addEventListener('pointerleave', () => aim(0, 0), { signal: listening.signal });
  return () => {
    listening.abort();
    halt();
    inner.style.removeProperty('transform');
  };
}

function createAxis() {
  return { target: 0, angle: 0, velocity: 0 };
}
