/*
 * Turns events into the one state that the pet shows. `handle` only records facts, and `read`
 * derives the state from them and the given clock, so time alone can change the answer.
 */
import type { PetState } from '../../../common/pet.ts';

const SLEEP_AFTER_MS = 60_000;
const MOOD_MS = { happy: 3_000, error: 5_000 };

export type PetEvent =
  | { type: 'turn-started' | 'turn-stopped' | 'turn-finished' | 'turn-failed'; conversationId: string }
  | { type: 'requests'; count: number }
  | { type: 'do-not-disturb'; isOn: boolean }
  | { type: 'pat' };

/** What the pet shows. It sets no timer: `read` says how long its answer holds. */
export class PetStateMachine {
  readonly #now: () => number;
  readonly #running = new Set<string>();
  #requestCount = 0;
  #isUndisturbed = false;
  /**
   * Not cleared when it runs out; `read` compares `until` with the clock.
   */
  #mood: { state: 'happy' | 'error'; until: number } | undefined;
  #lastEventAt: number;

  constructor(now: () => number) {
    this.#now = now;
    this.#lastEventAt = now();
  }

  /**
   * The live set, not a copy: it changes with later events.
   */
  get running(): ReadonlySet<string> {
    return this.#running;
  }

  handle(event: PetEvent): void {
    // Any event puts off sleep, even one that changes nothing else.
    this.#lastEventAt = this.#now();
    if (event.type === 'pat') this.#setMood('happy');
    else if (event.type === 'requests') this.#requestCount = event.count;
    else if (event.type === 'do-not-disturb') this.#isUndisturbed = event.isOn;
    else if (event.type === 'turn-started') this.#running.add(event.conversationId);
    // The end of a turn is told more than once; the first word counts.
    else if (this.#running.delete(event.conversationId) && !this.#isUndisturbed && event.type !== 'turn-stopped') {
      this.#setMood(event.type === 'turn-failed' ? 'error' : 'happy');
    }
  }

  /**
   * The order is the priority: a request hides a mood, and a mood hides work. Without `holdsForMs`
   * only an event changes the answer.
   */
  read(): { state: PetState; holdsForMs?: number } {
    const now = this.#now();
    if (this.#requestCount > 0 && !this.#isUndisturbed) return { state: 'waiting' };
    if (this.#mood && now < this.#mood.until) return { state: this.#mood.state, holdsForMs: this.#mood.until - now };
    if (this.#isUndisturbed) return { state: 'idle' };
    if (this.#running.size > 0) return { state: 'working' };
    // An event at 10,000 read at 13,000 leaves 57,000 ms awake; at 70,000 the pet sleeps.
    const awakeForMs = this.#lastEventAt + SLEEP_AFTER_MS - now;
    return awakeForMs > 0 ? { state: 'idle', holdsForMs: awakeForMs } : { state: 'sleeping' };
  }

  #setMood(state: 'happy' | 'error'): void {
    this.#mood = { state, until: this.#now() + MOOD_MS[state] };
  }
}
