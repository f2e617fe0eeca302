import assert from 'node:assert/strict';
import { test } from 'node:test';
import { answerRequests, pretendPageWithSockets, silenceConsole } from '../../../../test/support/page-globals.ts';
import { conversationList, refreshConversationList } from './conversation-list.ts';

silenceConsole();

test('a conversation behind the first page is listed, too', async (t) => {
  pretendPageWithSockets(t);
  const item = (id: string) => ({ id, modified_at: 1, extra: {} });
  answerRequests(t, ({ path }) =>
    Response.json(
      path.includes('cursor=next') ? { items: [item('old')] } : { items: [item('new')], next_cursor: 'next' },
    ),
  );
  await refreshConversationList();
  assert.deepEqual(
    conversationList.get().conversations.map(({ id }) => id),
    ['new', 'old'],
  );
});
