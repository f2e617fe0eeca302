/*
 * Checks when an agent's picture gets a card of its own and how that card shares a grid with
 * announced slots. The fixtures form one turn: a question at 10, a slot at 12, a job at 15 and a
 * reply at 20, joined by the run id. Each case changes a few fields of this base, so a change to
 * the defaults can alter what several cases prove.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { Artifact, ArtifactVersion } from '../../../../common/records/artifact.ts';
import type { MediaJob } from '../../../../common/records/media.ts';
import type { ChatMessage } from '../../../../common/records/message.ts';
import { buildArtifactItems } from '../artifacts/items.ts';
import { buildMediaGenerationItems } from './items.ts';
import { dropCoveredImageSlots, groupImageOutputs } from './outputs.ts';

/**
 * The result and its exported copy have different paths, so that a match by either can be tested
 * apart. Only the copy's name contains the job's id.
 */
const JOB: MediaJob = {
  id: 'j',
  kind: 'image',
  conversationId: 'c',
  profileId: 'p',
  model: 'm',
  prompt: 'A cat',
  ratio: '1:1',
  count: 1,
  createdAt: 15,
  status: 'completed',
  results: [{ path: 'C:\\Studio\\a b.png', mime: 'image/png' }],
  managedBinding: { runId: 'run', exports: [{ path: '/ws/j-0.png', checksum: 'sum' }] },
};

function toRows(reply = ''): ChatMessage[] {
  const row = { type: 'text', conversation_id: 'c', backend_turn_id: 'run' } as const;
  return [
    { ...row, id: 'question', position: 'right', created_at: 10, content: { content: 'Draw' } },
    { ...row, id: 'reply', position: 'left', created_at: 20, content: { content: reply } },
  ];
}

/**
 * Without `fields` the slot stays empty and waiting. With them it holds one ready version whose
 * default name and path match nothing in `JOB`, so only the given fields can cause a match.
 */
function toSlot(position: number, fields?: Partial<ArtifactVersion>): Artifact {
  const version = { version_id: 'v', created_at: 16, mime_type: 'image/png', file_name: 'x.png', file_path: '/x.png' };
  const versions = fields ? [{ ...version, state: 'ready' as const, ...fields }] : [];
  const payload = { title: '', kind: 'image', state: 'waiting' as const, slot_id: '', position, revision: 1, versions };
  return {
    id: `slot${position}`,
    conversation_id: 'c',
    kind: 'deliverable',
    status: 'active',
    created_at: 12,
    updated_at: 12,
    payload,
  };
}

const CASES: {
  name: string;
  job?: Partial<MediaJob>;
  version?: Partial<ArtifactVersion>;
  reply?: string;
  isShown?: true;
}[] = [
  { name: 'that is shown nowhere else', isShown: true },
  { name: 'of the user', job: { managedBinding: undefined } },
  { name: 'of a turn that is not loaded', job: { createdAt: 5, managedBinding: { runId: 'older' } } },
  { name: 'published with its checksum', version: { checksum: 'sum' } },
  { name: 'published under the name of its copy', version: { file_name: 'j-0.png' } },
  { name: 'published by another turn', version: { checksum: 'sum', source_run_id: 'other' }, isShown: true },
  { name: 'embedded in the reply', reply: 'See ![cat](<c:/studio/A%20B.png> "Cat")' },
];
for (const { name, job, version, reply, isShown } of CASES) {
  test(`a picture ${name} gets ${isShown ? 'a' : 'no'} card`, () => {
    // `hasMoreBefore` is true for the sake of the turn that is not loaded; the other agent jobs
    // find their rows by run id and are not affected.
    const items = buildMediaGenerationItems([{ ...JOB, ...job }], [toSlot(0, version)], toRows(reply), true);
    assert.deepEqual(
      items.map(({ anchorMessageId }) => anchorMessageId),
      isShown ? ['reply'] : [],
    );
  });
}

// All slots date from 12, so their position decides: the two pictures still to come cover
// positions 0 and 1, and position 2 is left.
test('a running job takes the place of as many waiting slots as it has pictures, and the rest join its grid', () => {
  // The slots are out of order on purpose, to show that position counts and not the place in the
  // list.
  const slots = [toSlot(2), toSlot(0), toSlot(1)];
  const running = buildMediaGenerationItems(
    [{ ...JOB, status: 'running', count: 2, results: [] }],
    slots,
    toRows(),
    false,
  );
  const [group, ...others] = groupImageOutputs(
    dropCoveredImageSlots(buildArtifactItems(slots, toRows(), false), running),
  );
  assert.ok(group?.type === 'image_output_group');
  // The slot comes first in the grid because it was created at 12 and the job at 15.
  assert.deepEqual([group.entries.map(({ id }) => id), others], [['slot2:initial', 'media-job-j'], []]);
});
