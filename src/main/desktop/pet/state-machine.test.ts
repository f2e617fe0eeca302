/*
 * Runs the state machine through written stories on a clock that the test moves by hand. Each step
 * either passes an event or lets time go by, and then compares the state that `read` gives.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { PetState } from '../../../common/pet.ts';
import { type PetEvent, PetStateMachine } from './state-machine.ts';

/**
 * Turns belong to conversation "a" unless told otherwise; "b" serves as a second one running
 * beside it.
 */
const turn = (type: 'started' | 'stopped' | 'finished' | 'failed', conversationId = 'a'): PetEvent => ({
  type: `turn-${type}`,
  conversationId,
});
const requests = (count: number): PetEvent => ({ type: 'requests', count });
const quiet = (isOn: boolean): PetEvent => ({ type: 'do-not-disturb', isOn });

/** Each step is an event, or milliseconds that pass, with the state after it. */
const STORIES: Record<string, [PetEvent | number, PetState][]> = {
  'it works, waits, is happy, and falls asleep a minute after the last event': [
    [turn('started'), 'working'],
    [requests(1), 'waiting'],
    [120_000, 'waiting'],
    [requests(0), 'working'],
    [turn('finished'), 'happy'],
    [3_000, 'idle'],
    [56_999, 'idle'],
    [1, 'sleeping'],
    [{ type: 'pat' }, 'happy'],
    [3_000, 'idle'],
  ],
  'a failure is not undone by the end that follows it, and another turn goes on': [
    [turn('started'), 'working'],
    [turn('started', 'b'), 'working'],
    [turn('failed'), 'error'],
    [turn('finished'), 'error'],
    [5_000, 'working'],
    [turn('stopped', 'b'), 'idle'],
  ],
  'undisturbed it stays idle, and afterwards knows what goes on': [
    [quiet(true), 'idle'],
    [turn('started'), 'idle'],
    [turn('failed'), 'idle'],
    [turn('started'), 'idle'],
    [requests(1), 'idle'],
    [90_000, 'idle'],
    [quiet(false), 'waiting'],
  ],
};

// Every story gets its own machine and clock. In the first, 3,000 + 56,999 + 1 makes exactly
// 60,000 ms since the turn finished, which is where sleep begins.
for (const [name, steps] of Object.entries(STORIES)) {
  test(name, () => {
    let now = 0;
    const machine = new PetStateMachine(() => now);
    for (const [index, [step, expected]] of steps.entries()) {
      if (typeof step === 'number') now += step;
      else machine.handle(step);
      // The index in the message tells which step of the story failed.
      assert.equal(machine.read().state, expected, `step ${index}`);
    }
  });
}
