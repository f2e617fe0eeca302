/*
 * Runs `limitAnswers` over local responses instead of the network: first with a limit of 20 bytes,
 * then with the default one, where the count of JSON parts decides.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { limitAnswers } from './limited-fetch.ts';

const EVENT = 'data: 12345678\r\n\r\n';

// Exactly 20 bytes pass and 21 fail. Each `EVENT` has 18 bytes, and its empty line resets the
// count; the three lines after it add up to 24.
for (const [name, type, pieces, isWhole] of [
  ['a short answer arrives whole', 'application/json', ['1234567890', '1234567890'], true],
  ['one that outgrows the limit breaks off', 'application/json', ['1234567890', '1234567890', '1'], false],
  ['a stream may go on for ever', 'text/event-stream; charset=utf-8', Array(50).fill(EVENT), true],
  ['an event in it may not', 'text/event-stream', [EVENT, 'data: 1\n', 'data: 2\n', 'data: 3\n'], false],
] as const) {
  test(name, async () => {
    const body = new ReadableStream({
      start(controller) {
        for (const piece of pieces) controller.enqueue(new TextEncoder().encode(piece));
        controller.close();
      },
    });
    const answer = await limitAnswers(20, async () => new Response(body, { headers: { 'content-type': type } }))('');
    if (isWhole) assert.equal(await answer.text(), pieces.join(''));
    else await assert.rejects(answer.text(), /too large/);
  });
}

test('an answer of millions of brackets breaks off, and one that only quotes them arrives', async () => {
  const brackets = '['.repeat(600_000);
  // Each `{"":` counts twice, for brace and colon, so 300,000 of them exceed the 500,000 parts. In
  // the last text the escaped quote leaves the string open, so its brackets do not count.
  for (const [text, isWhole] of [
    [brackets, false],
    ['{"":'.repeat(300_000), false],
    [JSON.stringify(`"\\${brackets}`), true],
  ] as const) {
    const headers = { 'content-type': 'application/json' };
    const reading = (await limitAnswers(undefined, async () => new Response(text, { headers }))('')).text();
    if (isWhole) assert.equal(await reading, text);
    else await assert.rejects(reading, /too large/);
  }
});
