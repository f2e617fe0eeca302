/*
 * Shows a menu or a request in the pet's bubble and sends the chosen index back with the serial of
 * its content. The box is built, put into the page, checked for cut text and then measured, since
 * heights exist only once it is laid out. A request starts disabled and opens after a quiet spell;
 * a menu can be used at once.
 */
import type { BubbleContent, PetHost } from '../../../common/pet.ts';

/** The next request appears under the pointer, where a click that was meant for the former one must not approve it. */
const ARMING_DELAY_MS = 400;

export function showBubble(host: PetHost): void {
  host.on('pet:bubble', (content) => {
    const box = drawContent(content, (index) => host.invoke('pet:choose', { serial: content.serial, index }));
    document.body.replaceChildren(box);
    // One pixel of difference is put down to rounding. If a title or detail is cut off, the
    // answers that need the whole text go, and this precedes the measuring because it changes the
    // height.
    if ([...box.querySelectorAll('h1, pre')].some((text) => text.scrollHeight > text.clientHeight + 1)) {
      for (const answer of box.querySelectorAll('[data-needs-whole-text]')) answer.remove();
    }
    const { width, height } = box.getBoundingClientRect();
    void host.invoke('pet:bubble-drawn', { serial: content.serial, aspect: height / width });
  });
}

/**
 * An answer is known by its place in `choices`, so the buttons must keep the order and the indexes
 * that the host sent.
 */
function drawContent(content: BubbleContent, choose: (index: number) => Promise<unknown>): HTMLElement {
  const { kind, direction, asker, title, detail, failure, choices } = content;
  const isMenu = kind === 'menu';
  const box = Object.assign(document.createElement('fieldset'), {
    className: kind,
    dir: direction,
    role: isMenu ? 'menu' : 'alertdialog',
  });
  const addText = (tag: 'h1' | 'h2' | 'pre' | 'p', textContent?: string) =>
    textContent &&
    box.append(Object.assign(document.createElement(tag), { textContent, dir: tag === 'pre' ? 'ltr' : 'auto' }));

  if (!isMenu) {
    addText('h2', asker);
    addText('h1', title);
    addText('pre', detail);
    addText('p', failure);
    armWhenQuiet(box);
  }
  for (const [index, { label, isChecked, beginsGroup, heading, needsWholeText }] of choices.entries()) {
    addText('h2', heading);
    const button = Object.assign(document.createElement('button'), {
      textContent: label,
      className: beginsGroup ? 'apart' : '',
    });
    if (needsWholeText) button.dataset.needsWholeText = '';
    // `isChecked` has three values: undefined is a plain entry, while false is still a checkbox,
    // an empty one.
    if (isMenu)
      Object.assign(
        button,
        isChecked === undefined ? { role: 'menuitem' } : { role: 'menuitemcheckbox', ariaChecked: isChecked },
      );
    button.addEventListener('click', () => {
      // Disabling the fieldset disables its buttons, so a second click sends no second answer. It
      // opens again when the call ends, even by failing.
      box.disabled = true;
      void choose(index).finally(() => box.removeAttribute('disabled'));
    });
    box.append(button);
  }
  return box;
}

/** Whoever is still clicking has not read it. A click may arrive late, so what counts is when it was made. */
function armWhenQuiet(box: HTMLFieldSetElement): void {
  let lastPressAt = 0;
  let timer: ReturnType<typeof setTimeout> | undefined;
  function waitFrom(time: number): void {
    lastPressAt = time;
    box.disabled = true;
    clearTimeout(timer);
    timer = setTimeout(() => box.removeAttribute('disabled'), ARMING_DELAY_MS);
  }
  function hearPress({ timeStamp }: PointerEvent): void {
    // A press at 1000 keeps the box shut until 1400. One made at 1390 but heard after the timer
    // finds the box open, yet 390 is less than 400, so it is shut again before the click.
    const isQuiet = !box.disabled && timeStamp - lastPressAt >= ARMING_DELAY_MS;
    if (box.isConnected && !isQuiet) waitFrom(timeStamp);
    else removeEventListener('pointerdown', hearPress);
  }
  // Uses the same clock as an event's `timeStamp`, so the two can be subtracted.
  waitFrom(performance.now());
  addEventListener('pointerdown', hearPress);
}
