import assert from 'node:assert/strict';
import { test } from 'node:test';
import { pretendPage } from '../../../../test/support/page-globals.ts';

test('after a crash one picture is ordered again as one, whatever was ordered in chats that are gone', async (context) => {
  const order = (prompt: string, count: number) => ({
    outgoing: { id: prompt, request: JSON.stringify({ prompt, count }) },
  });
  const left: Record<string, unknown> = {
    'orvel.drafts': { open: { content: 'A heron' } },
    'orvel.media-drafts': { open: order('A heron', 1), deleted: order('A crane', 4) },
    // Written before the last restart but one.
    'orvel.media-options': { image: { count: 4 } },
  };
  const getItem = (key: string) => JSON.stringify(left[key] ?? null);
  pretendPage(context, { hostAPI: {}, localStorage: { getItem, setItem() {}, removeItem() {} } });
  const { getMediaOptions } = await import('./draft.ts');
  assert.equal(getMediaOptions('image').count, 1);
});
