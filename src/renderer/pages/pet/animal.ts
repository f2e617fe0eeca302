/*
 * Shows the pet's picture for the state that the host names, and turns presses on it into drags,
 * clicks and a context menu. A picture is loaded first, then put into the page under the hit area,
 * then traced, and its outline goes to the host. `wanted` links overlapping drawings, `press` the
 * events of one press.
 */
import type { PetCalls, PetHost, PetState } from '../../../common/pet.ts';

/** Fine enough for the largest pet; the host scales it. */
const OUTLINE_SIZE = 720;
/**
 * Measured in a straight line from the press: 3 px right and 3 px down make 4.24 and begin a drag,
 * 4 px to one side do not.
 */
const DRAG_THRESHOLD_PX = 4;
const OPAQUE = 128;

export function showAnimal(host: PetHost): void {
  const hitArea = Object.assign(document.createElement('div'), { className: 'hit-area' });
  document.body.className = 'animal';
  let wanted: PetState | undefined;

  async function draw(state: PetState): Promise<void> {
    wanted = state;
    const picture = Object.assign(new Image(), { src: `/pet-states/${state}.svg`, alt: '', draggable: false });
    // Not `decode`, which waits for a frame: the window is not on screen before it has its outline.
    await new Promise((resolve, reject) => Object.assign(picture, { onload: resolve, onerror: reject }));
    // Pictures may finish loading out of order; one that has been overtaken is dropped.
    if (state !== wanted) return;
    document.body.dataset.state = state;
    document.body.replaceChildren(picture, hitArea);
    await host.invoke('pet:outline', traceOutline(picture));
  }
  host.on('pet:state', (state) => void draw(state));

  let press: { x: number; y: number; isDrag: boolean } | undefined;
  hitArea.addEventListener('contextmenu', () => void host.invoke('pet:context-menu'));
  hitArea.addEventListener('pointerdown', ({ button, pointerId, clientX, clientY }) => {
    if (button !== 0) return;
    // Moves keep arriving when the pointer leaves the hit area, and the loss of the capture marks
    // the end of the press.
    hitArea.setPointerCapture(pointerId);
    press = { x: clientX, y: clientY, isDrag: false };
    // Sent before it is known whether a drag follows, so a plain click is reported as `start` and
    // then as `pet:click`.
    void host.invoke('pet:drag', 'start');
  });
  hitArea.addEventListener('pointermove', ({ clientX, clientY }) => {
    if (!press) return;
    // Once a drag, it stays one: moving back to the start does not make it a click.
    press.isDrag ||= Math.hypot(clientX - press.x, clientY - press.y) > DRAG_THRESHOLD_PX;
    if (press.isDrag) void host.invoke('pet:drag', 'move');
  });
  hitArea.addEventListener('lostpointercapture', () => {
    if (press) void (press.isDrag ? host.invoke('pet:drag', 'end') : host.invoke('pet:click'));
    press = undefined;
  });
}

/** A window has no alpha, so it is cut to the picture's outline. What moves in a picture stays inside that. */
function traceOutline(picture: HTMLImageElement): PetCalls['pet:outline'] {
  const size = OUTLINE_SIZE;
  const context = new OffscreenCanvas(size, size).getContext('2d', { willReadFrequently: true });
  if (!context) throw new Error('The outline cannot be drawn');
  context.drawImage(picture, 0, 0, size, size);
  const { data } = context.getImageData(0, 0, size, size);
  const runs: PetCalls['pet:outline']['runs'] = [];
  for (let y = 0; y < size; y += 1) {
    let start = -1;
    // Goes one step past the row, where nothing is inside, so that a run touching the right edge
    // is closed too.
    for (let x = 0; x <= size; x += 1) {
      const isInside = x < size && (data[(y * size + x) * 4 + 3] ?? 0) >= OPAQUE;
      if (isInside && start < 0) start = x;
      if (isInside || start < 0) continue;
      // A run is its first x, its row and its length: opaque pixels 10 to 14 in row 3 give `[10,
      // 3, 5]` when x is 15.
      runs.push([start, y, x - start]);
      start = -1;
    }
  }
  return { size, runs };
}
