import { createInterface } from 'node:readline';
import { type Command, startHelper } from '../system/programs.ts';
import type { Tray, TrayOptions } from '../types.ts';
import { createMenu } from './menu.ts';

const STOP_GRACE_MS = 2_000;

/**
 * A tray icon that a helper process draws. The helper reads one menu a line, as JSON, and ends with its input. It prints
 * "ready", then "click", "double-click" or the id of a chosen item.
 */
export async function startTrayHelper(command: Command, options: TrayOptions): Promise<Tray | undefined> {
  const child = startHelper(command);
  const menu = createMenu();
  const ready = Promise.withResolvers<void>();
  let isShown = false;

  const ended = new Promise<void>((resolve) => child.once('close', () => resolve())).then(() => {
    isShown = false;
  });
  createInterface({ input: child.stdout }).on('line', (line) => {
    if (line === 'ready') {
      isShown = true;
      ready.resolve();
    } else if (line === 'click') options.onClick?.();
    else if (line === 'double-click') options.onDoubleClick?.();
    else menu.click(Number(line));
  });
  await Promise.race([ready.promise, ended]);
  if (!isShown) return undefined;

  return {
    get isShown() {
      return isShown;
    },
    setMenu(items) {
      menu.replace(items);
      child.stdin.write(`${toAsciiJson(menu.root.children)}\n`);
    },
    async stop() {
      child.stdin.end();
      const timer = setTimeout(() => child.kill('SIGKILL'), STOP_GRACE_MS);
      await ended;
      clearTimeout(timer);
    },
  };
}

/** Reads the same in whatever code page the helper runs, and wherever a line is cut into pieces. */
function toAsciiJson(value: unknown): string {
  return JSON.stringify(value).replace(/[^ -~]/g, (unit) => `\\u${unit.charCodeAt(0).toString(16).padStart(4, '0')}`);
}
