/*
 * Checks `makeOnce` against a small backend in memory that keeps plans by id and can fail before
 * or after it stores one.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { BackendHttpError } from '../../../common/backend-client/error.ts';
import { makeOnce } from './make-once.ts';

interface Plan {
  name: string;
}

/** A backend whose answers can be lost. */
function openBackend() {
  const plans = new Map<string, Plan & { id: string }>();
  // `isDown` fails a call before anything is stored, `losesAnswers` only after the plan is in the
  // map.
  const line = { losesAnswers: false, isDown: false };
  const make = makeOnce<Plan, Plan>({
    async create(plan) {
      if (line.isDown) throw new TypeError('Failed to fetch');
      if (plans.has(plan.id)) throw new BackendHttpError({ method: 'POST', path: '/', status: 409, body: {} });
      plans.set(plan.id, plan);
      if (line.losesAnswers) throw new TypeError('Failed to fetch');
      return plan;
    },
    async find(id) {
      if (line.isDown) throw new TypeError('Failed to fetch');
      return plans.get(id) ?? null;
    },
  });
  return { line, make, list: () => [...plans.values()].map(({ name }) => name) };
}

test('what was made without an answer is found', async () => {
  const { line, make, list } = openBackend();
  line.losesAnswers = true;
  assert.equal((await make({ name: 'Pears' })).name, 'Pears');
  // The first order was found and so is settled; the same request now gets a new id and makes a
  // second plan.
  await make({ name: 'Pears' });
  assert.deepEqual(list(), ['Pears', 'Pears']);
});

test('the same again makes no second one when the first could not be looked for, and another order leaves it alone', async () => {
  const { line, make, list } = openBackend();
  line.losesAnswers = true;
  const first = make({ name: 'Pears' });
  // `create` has already stored the plan during the call above, but `find` runs later and meets
  // the dead line. The order therefore stays unanswered and keeps its id.
  line.isDown = true;
  await assert.rejects(first, /Failed to fetch/);
  await assert.rejects(make({ name: 'Pears' }));
  line.isDown = false;
  // The kept id meets a 409, and because the order is a repeat, the plan is looked up instead of
  // the refusal being thrown.
  await make({ name: 'Pears' });
  assert.deepEqual(list(), ['Pears']);
  await make({ name: 'Plums' });
  assert.deepEqual(list(), ['Pears', 'Plums']);
});
