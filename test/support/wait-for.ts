import { setTimeout as delay } from 'node:timers/promises';

type Falsy = undefined | null | false | 0 | '';

/** Asks until the answer is neither missing, false, zero nor an empty text, and gives that answer. */
export async function waitFor<Value>(
  what: string,
  probe: () => Value | Falsy | Promise<Value | Falsy>,
  timeoutMs = 20_000,
): Promise<Value> {
  const deadline = Date.now() + timeoutMs;
  for (;;) {
    const value = await probe();
    if (value) return value;
    if (Date.now() > deadline) throw new Error(`Waited ${timeoutMs} ms in vain for ${what}`);
    await delay(15);
  }
}
