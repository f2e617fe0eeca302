import assert from 'node:assert/strict';
import { test } from 'node:test';
import { answerRequests, pretendPage, silenceConsole } from '../../../../test/support/page-globals.ts';
import { openExternalUrl } from './external-link.ts';

silenceConsole();

test('only web and mail addresses reach the opener of the system', async (t) => {
  pretendPage(t, { hostAPI: {} });
  const requests = answerRequests(t, () => Response.json({ data: null }));
  for (const address of ['file:///bin/sh', ' JavaScript:alert(1)', 'smb://host/share', '--help', '/etc/passwd']) {
    await assert.rejects(openExternalUrl(address), /Only web and mail/);
  }
  await openExternalUrl('mailto:a@example.org');
  assert.deepEqual(
    requests.map(({ body }) => body),
    [{ url: 'mailto:a@example.org' }],
  );
});
