import { createStore, type ReadableStore, useStore } from '../react/store.ts';
import { followTimeZone } from './format.ts';

const CHECK_INTERVAL_MS = 60_000;

const day = createStore(new Date());
let timeZone = followTimeZone();
let timer: ReturnType<typeof setInterval> | undefined;
let listenerCount = 0;

function check(): void {
  const now = new Date();
  const formerZone = timeZone;
  timeZone = followTimeZone();
  if (now.toDateString() !== day.get().toDateString() || timeZone !== formerZone) day.set(now);
}

/** A moment of the present day, and another one when the next has begun, or in another time zone. */
export const today: ReadableStore<Date> = {
  get: day.get,
  subscribe(listener) {
    check();
    // One that waits for midnight would sleep along with the laptop.
    if (listenerCount === 0) timer = setInterval(check, CHECK_INTERVAL_MS);
    listenerCount += 1;
    const unsubscribe = day.subscribe(listener);
    return () => {
      unsubscribe();
      listenerCount -= 1;
      if (listenerCount === 0) clearInterval(timer);
    };
  },
};

/** For times that show a date only when it is not today's, in a window that stays open over night. */
export const useToday = (): Date => useStore(today);
