import assert from 'node:assert/strict';
import { test } from 'node:test';
import { question, reply, row } from '../../../../../test/support/chat-rows.ts';
import type { Artifact, ArtifactPayload, ArtifactVersion } from '../../../../common/records/artifact.ts';
import { createArtifactStore } from '../../../state/messages/artifact-store.ts';
import { buildDisplayItems } from '../display/items.ts';
import { describeCheckpoint } from './checkpoint.ts';
import { buildArtifactItems } from './items.ts';

function deliverable(fields: Partial<ArtifactPayload>): Artifact {
  const payload: ArtifactPayload = {
    title: '',
    kind: 'file',
    state: 'ready',
    slot_id: 's',
    position: 0,
    revision: 1,
    versions: [],
    ...fields,
  };
  return {
    id: 'd',
    conversation_id: 'c',
    kind: 'deliverable',
    status: 'active',
    created_at: 2,
    updated_at: 2,
    payload,
  };
}

function version(version_id: string, created_at: number, source_run_id?: string): ArtifactVersion {
  return { version_id, created_at, source_run_id, state: 'ready', mime_type: '', file_name: '', file_path: '' };
}

test('a late or foreign answer never takes the place of a newer artifact, and a failed load keeps the list', async () => {
  const answers = [[deliverable({ revision: 2, title: 'late' })]];
  const store = createArtifactStore('c', async () => answers.pop() ?? Promise.reject(new Error('Down')));
  const newest = deliverable({ revision: 2 });
  store.upsertArtifact([newest, { ...deliverable({ revision: 3 }), conversation_id: 'other' }]);
  await store.refresh();
  assert.deepEqual(store.state.get(), { artifacts: [newest], loadError: false });
  await store.refresh();
  assert.deepEqual(store.state.get(), { artifacts: [newest], loadError: true });
});

test('each run of a deliverable stands after its own turn, once that is loaded', () => {
  const artifacts = [
    deliverable({
      adopted_version_id: 'v1',
      versions: [version('v1', 2, 't1'), version('v2', 3, 't1'), version('v3', 11)],
    }),
  ];
  const rows = [
    question('q1', { created_at: 1 }),
    reply('a1', '', { created_at: 5, backend_turn_id: 't1' }),
    question('q2', { created_at: 10 }),
    row('error', 'tips', { type: 'error', content: '' }, { created_at: 12 }),
    question('q3', { created_at: 20 }),
  ];
  const entries = buildArtifactItems(artifacts, rows, false);
  assert.partialDeepStrictEqual(entries, [
    { versionId: 'v1', interrupted: false },
    { versionId: 'v3', interrupted: true },
  ]);
  assert.deepEqual(
    buildDisplayItems(rows, artifacts, entries).map(({ id }) => id),
    ['q1', 'a1', 'd:t1', 'q2', 'error', 'd:q2', 'q3'],
  );
  assert.deepEqual(
    buildArtifactItems(artifacts, rows.slice(2), true).map(({ id }) => id),
    ['d:q2'],
  );
});

test('a result stands after its own turn, also when the conversation was opened in the middle of that', () => {
  const rows = [
    question('q1', { created_at: 1, backend_turn_id: 't1' }),
    reply('a1', '', { created_at: 3, streamedTurnId: 't1' }),
    reply('a2', '', { created_at: 4, streamedTurnId: 't2' }),
    question('q2', { created_at: 10 }),
  ];
  const [entry] = buildArtifactItems([deliverable({ versions: [version('v1', 2, 't1')] })], rows, false);
  assert.equal(entry?.anchorMessageId, 'a1');
});

test('a checkpoint counts finished jobs only, and shows quota as credits', () => {
  const media_jobs = [{ status: 'SUCCESS' }, { status: 'running' }];
  assert.deepEqual(
    describeCheckpoint({
      id: 't',
      status: 'paused_continuable',
      media_jobs,
      reserved_quota: 1250,
      model_calls_used: 1,
    }),
    [
      { key: 'pausedSummary', values: { operations: 0, media: 1, deliverables: 0 } },
      { key: 'reservedCredits', values: { credits: '2.50' } },
    ],
  );
});
