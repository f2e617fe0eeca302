/*
 * Checks what the history changes answer and which toasts they show, with the HTTP requests
 * answered by the test.
 */
import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import { answerRequests, silenceConsole } from '../../../../../test/support/page-globals.ts';
import { toast } from '../../../base/kit/feedback.ts';
import { archiveConversations, renameConversation } from './changes.ts';

silenceConsole();

/**
 * The array is returned empty and fills up as toasts are shown, in their order.
 */
function collectToasts(t: TestContext): string[] {
  const texts: string[] = [];
  for (const tone of ['success', 'error'] as const) t.mock.method(toast, tone, (text: string) => texts.push(text));
  return texts;
}

const answer = (isAccepted: boolean) => Response.json({}, { status: isAccepted ? 200 : 500 });

test('a rename is judged by its update alone', async (t) => {
  const toasts = collectToasts(t);
  // Only the update of `good` is accepted. The reload that follows it gets a 500, which must not
  // turn the rename into a failure.
  answerRequests(t, ({ method, path }) => answer(method === 'PATCH' && path.endsWith('good')));
  assert.deepEqual([await renameConversation('good', 'Name'), await renameConversation('bad', 'Name')], [true, false]);
  assert.deepEqual(toasts, ['Renamed successfully', 'Rename failed']);
});

test('only the conversations that were archived are counted', async (t) => {
  const toasts = collectToasts(t);
  answerRequests(t, ({ path }) => answer(!path.includes('bad')));
  // One refusal among 41 ids leaves 40 archived, and no error toast appears beside the success.
  await archiveConversations(['bad', ...Array.from({ length: 40 }, (_, index) => `good-${index}`)]);
  await archiveConversations(['bad']);
  assert.deepEqual(toasts, ['Archived 40 topics', 'Archive failed']);
});
