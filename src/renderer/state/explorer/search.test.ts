/*
 * Drives the workspace search through a scripted topic, and checks the score of a name with
 * decomposed accents. The order of steps matters in the first test, since the ids 1, 2 and 3
 * follow from the order of the runs.
 */
import assert from 'node:assert/strict';
import { mock, test } from 'node:test';
import { createScriptedTopic } from '../../../../test/support/scripted-topic.ts';
import { createFsTopic } from './fs-client.ts';
import { createWorkspaceSearch } from './search.ts';
import { scoreSearchHit } from './search-hits.ts';

mock.method(console, 'debug', () => {});

test('only the latest search counts: its hits are ranked once each, and only its owner can cancel it', async () => {
  const topic = createScriptedTopic();
  const { view, runWorkspaceSearch, cancelWorkspaceSearch } = createWorkspaceSearch(createFsTopic(topic.transport));
  const toHit = (path: string) => ({ pe_id: 'p', relative_path: path, name: path.split('/').at(-1) });
  const match = (search_id: number, ...paths: string[]) =>
    topic.deliver({ method: 'fs/searchMatch', params: { search_id, matches: paths.map(toHit) } });

  runWorkspaceSearch('panel', [], 'read');
  runWorkspaceSearch('mention', [], 'readme');
  // The second run has replaced search 1, so this match is ignored.
  await match(1, 'stale/readme');
  await match(2, 'docs/readme-old.txt', 'README.md', 'other');
  await match(2, 'README.md', 'readme');
  // The panel no longer owns the search, so this changes nothing.
  cancelWorkspaceSearch('panel');
  await topic.answer('fs/search', { result: {} });
  await match(2, 'late/readme');
  const { hits, status, total } = view.get();
  assert.deepEqual(
    hits.map((hit) => hit.relative_path),
    ['readme', 'README.md', 'docs/readme-old.txt'],
  );
  // The answer names no total, so the four distinct hits are counted. "other" is among them
  // although its score of -1 keeps it out of the list.
  assert.deepEqual([status, total], ['done', 4]);

  runWorkspaceSearch('panel', [], 'x');
  cancelWorkspaceSearch('panel');
  // Search 3 is the only one cancelled: neither being replaced nor the panel's earlier call sent
  // anything.
  assert.deepEqual(await topic.listSent('fs/searchCancel'), [{ search_id: 3 }]);
  assert.equal(view.get().status, 'idle');
});

test('a typed name ranks the file of a Mac, whose accents are stored in pieces, like any other', () => {
  const name = 'Résumé.pdf'.normalize('NFD');
  assert.equal(scoreSearchHit({ name, relative_path: name }, 'résumé'), 350);
});
