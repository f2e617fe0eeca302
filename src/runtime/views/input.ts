/*
 * Translates the input of a view into commands of the browser's debugging protocol.
 * `dispatchInput` is the entry: it passes the input to `send`, which picks the command by kind,
 * and it ignores the failure of a page that is gone. Positions are divided by the zoom on the way,
 * while wheel distances are passed on as they are.
 */
import { ignoreIfGone, type Session } from '../browser/connection.ts';
import type { ViewInput } from '../types.ts';

const MOUSE_EVENTS = { down: 'mousePressed', up: 'mouseReleased', move: 'mouseMoved' } as const;
const BUTTONS = ['left', 'middle', 'right', 'back', 'forward'] as const;
/**
 * Bits of the protocol's modifier mask, which add up: Command with Shift is 12. The bit 2, for
 * Control, is not needed here.
 */
const [ALT, COMMAND, SHIFT] = [1, 4, 8];
const COPY = 1;
/** Until the drop, a page learns only that there are files. */
const UNNAMED_FILES = ['file'];

/** On macOS the system turns these keys into edits, and it never sees ours. */
const MAC_EDITS: Record<number, Record<string, string>> = {
  [COMMAND]: {
    KeyA: 'selectAll',
    KeyC: 'copy',
    KeyX: 'cut',
    KeyZ: 'undo',
    ArrowLeft: 'moveToBeginningOfLine',
    ArrowRight: 'moveToEndOfLine',
    Backspace: 'deleteToBeginningOfLine',
  },
  [COMMAND + SHIFT]: { KeyZ: 'redo' },
  [ALT]: { ArrowLeft: 'moveWordLeft', ArrowRight: 'moveWordRight', Backspace: 'deleteWordBackward' },
};

export async function dispatchInput(page: Session, input: ViewInput, zoom: number): Promise<void> {
  await send(page, input, zoom).catch(ignoreIfGone);
}

function send(page: Session, input: ViewInput, zoom: number): Promise<unknown> {
  switch (input.kind) {
    case 'down':
    case 'up':
    case 'move': {
      const { kind, x, y, modifiers, buttons, clicks: clickCount } = input;
      // A move selects or drags only when it names the button that is held.
      const button = kind === 'move' ? (buttons & 1 ? 'left' : 'none') : BUTTONS[input.button];
      // Input is measured in the view's pixels, the page in its own: at a zoom of 1.5, x = 300
      // becomes 200.
      const mouse = { x: x / zoom, y: y / zoom, modifiers, buttons, clickCount };
      return page.send('Input.dispatchMouseEvent', { type: MOUSE_EVENTS[kind], button, ...mouse });
    }
    case 'wheel': {
      const { x, y, modifiers, deltaX, deltaY } = input;
      const wheel = { x: x / zoom, y: y / zoom, modifiers, deltaX, deltaY };
      return page.send('Input.dispatchMouseEvent', { type: 'mouseWheel', ...wheel });
    }
    case 'drag':
    case 'drop': {
      const { kind, x, y, modifiers } = input;
      // A drop carries the real paths. Before that, a placeholder stands in for them.
      const data = { items: [], files: kind === 'drop' ? input.paths : UNNAMED_FILES, dragOperationsMask: COPY };
      const place = { x: x / zoom, y: y / zoom, modifiers };
      // For the browser, each move may be the first.
      return page.send('Input.dispatchDragEvent', { type: kind === 'drop' ? 'drop' : 'dragEnter', ...place, data });
    }
    case 'key-down':
    case 'key-up': {
      const { kind, key, code, keyCode: windowsVirtualKeyCode, modifiers, text } = input;
      // Only a key that produces text is sent as "keyDown"; one such as an arrow goes as
      // "rawKeyDown", which inserts no character.
      const type = kind === 'key-up' ? 'keyUp' : text ? 'keyDown' : 'rawKeyDown';
      // The modifiers have to match exactly. Command with Z (4) gives "undo" and with Shift added
      // (12) "redo", but Shift with an arrow (8) finds no entry and sends no edit.
      const edit = process.platform === 'darwin' && kind === 'key-down' && MAC_EDITS[modifiers]?.[code];
      const commands = edit ? [edit] : [];
      return page.send('Input.dispatchKeyEvent', { type, key, code, windowsVirtualKeyCode, modifiers, text, commands });
    }
    case 'composition': {
      const { text } = input;
      // Start and end are both the text's length, which puts the caret behind the composed text
      // and selects nothing.
      return page.send('Input.imeSetComposition', { text, selectionStart: text.length, selectionEnd: text.length });
    }
    case 'text':
      return page.send('Input.insertText', { text: input.text });
  }
}
