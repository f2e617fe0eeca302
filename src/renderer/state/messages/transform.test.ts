/*
 * Tests the way from wire data to rows: streamed frames through `toChatMessage`, stored tips
 * through `normalizeLoadedMessage`, then the cutting of large images and the joining of workspace
 * paths. The first two run from tables of a name, an input and the expected fields. Their input
 * passes through `fromWire`, which adds the ids and goes through JSON, so that malformed data gets
 * past the type checker.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { joinWorkspacePath } from '../files/workspace-path.ts';
import { normalizeLoadedMessage } from './loaded-message.ts';
import { getToolCallImagePath, stripToolCallImagePayload } from './tool-result.ts';
import { toChatMessage } from './transform.ts';

/** As it comes off the wire, which the types do not vouch for. */
const fromWire = (fields: object) => JSON.parse(JSON.stringify({ conversation_id: 'c', msg_id: 'm', ...fields }));

// An entry names only the fields of the row that it is about, but `content` has to match as a
// whole. A malformed field that slips through, such as the empty `cronMeta`, therefore fails its
// case.
for (const [name, frame, expected] of [
  [
    'a piece that is itself JSON stays text',
    { type: 'content', data: { content: '{}' } },
    { content: { content: '{}' } },
  ],
  [
    'a JSON list stays text',
    { type: 'text', data: '[1]', position: 'up' },
    { position: 'left', content: { content: '[1]' } },
  ],
  [
    'a relayed message is read from JSON text',
    { type: 'user_content', data: '{"content":"Hi","from_name":"Ann","teammate_message":1,"cronMeta":{}}' },
    { position: 'right', content: { content: 'Hi', senderName: 'Ann', teammateMessage: true } },
  ],
  [
    'a replacing piece has no place in the text so far',
    { type: 'content', data: 'new', replace: true, offset: 4 },
    { content: { content: 'new', replace: true }, piece: undefined },
  ],
  [
    'an error without a message shows its data',
    { type: 'error', data: { n: 1 } },
    { content: { content: '{"n":1}', type: 'error' } },
  ],
  [
    'an error loses only its malformed fields',
    { type: 'error', data: { message: 'No', ownership: 'other', resolution: { kind: 'retry', target: 'x' } } },
    { content: { content: 'No', type: 'error', error: { message: 'No', resolution: { kind: 'retry' } } } },
  ],
  [
    'an error tip takes its information from its own fields',
    { type: 'tips', data: { content: 'No', type: 'error', code: 'X', supersedes_key: 'k' } },
    {
      id: 'tip:k',
      content: { content: 'No', type: 'error', code: 'X', supersedes_key: 'k', error: { message: 'No', code: 'X' } },
    },
  ],
  [
    'a plan knows its turn',
    { type: 'plan', turn_id: 't', data: { entries: [] } },
    { id: 'plan:m', streamedTurnId: 't', content: { entries: [], turn_id: 't' } },
  ],
  [
    'thinking takes either duration',
    { type: 'thinking', data: { duration_ms: 5 } },
    { content: { content: '', duration: 5 } },
  ],
] as const) {
  test(name, () => {
    const row = toChatMessage(fromWire(frame));
    // The expected fields are laid over the row itself, so whatever an entry leaves out is
    // compared with itself. `piece` is set on both sides because a strict comparison tells a
    // missing key from one that holds undefined.
    assert.deepEqual({ piece: undefined, ...row }, { piece: undefined, ...row, ...expected });
  });
}

test('only a frame of an unknown type is warned of', (t) => {
  const warn = t.mock.method(console, 'warn', () => {});
  // The first two types are listed as frames without a row and pass silently; only `novel` is
  // unknown, hence the single warning.
  for (const type of ['start', 'teammate_message', 'novel']) assert.equal(toChatMessage(fromWire({ type })), undefined);
  assert.equal(warn.mock.callCount(), 1);
});

// The second element holds fields to put beside the content of a stored tip, the third the error
// fields that must come out.
for (const [name, stored, expected] of [
  [
    'a provider code is not worth a retry',
    { code: 'USER_LLM_PROVIDER_X' },
    { ownership: 'user_llm_provider', retryable: false },
  ],
  [
    'the domain code wins over the code',
    { code: 'BAD_GATEWAY', structuredContent: { domainCode: 'TEAM_SERVICE_UNAVAILABLE' } },
    { code: 'TEAM_SERVICE_UNAVAILABLE', ownership: 'kestui' },
  ],
  [
    'a stored error object wins over the code',
    { code: 'BAD_GATEWAY', error: { message: 'm', code: 'OWN' } },
    { code: 'OWN' },
  ],
  [
    'a workspace error names its folder',
    { code: 'WORKSPACE_PATH_CONTAINS_WHITESPACE_RUNTIME_UNSUPPORTED', details: { workspace_path: '/a b' } },
    { code: 'WORKSPACE_PATH_RUNTIME_UNAVAILABLE', workspacePath: '/a b' },
  ],
  ['a failed send is our own fault', { source: 'send_failed' }, { code: 'KESTUI_INTERNAL_ERROR' }],
] as const) {
  test(`of a stored tip, ${name}`, () => {
    // The content is made into text before `fromWire` sees it, so the row under test carries a
    // JSON string and not an object.
    const row = normalizeLoadedMessage(
      fromWire({ type: 'tips', content: JSON.stringify({ content: 'No', ...stored }) }),
    );
    // A partial comparison lets the error hold further fields that the entry does not name.
    assert.partialDeepStrictEqual(row.content, { content: 'No', type: 'error', error: expected });
  });
}

test('an image of more than 64 KiB is cut down to its path', () => {
  // Padding brings the result to the exact length asked for, while its start still passes for an
  // image.
  const strip = (length: number) =>
    stripToolCallImagePayload({
      update: { tool_call_id: 'a', rawOutput: { result: '/9j/'.padEnd(length, 'A'), saved_path: '/w/a.JPG' } },
    }).update;
  // The limit itself, 65,536 characters, is still allowed; one more and the result is cut.
  assert.equal(strip(65_536).rawOutput?.result?.length, 65_536);
  const update = strip(65_537);
  assert.equal(update.rawOutput?.result, undefined);
  // The type must be found although the extension is in capitals.
  assert.partialDeepStrictEqual(update.rawOutput, { result_bytes: 65_537, image: { mime_type: 'image/jpeg' } });
  assert.equal(getToolCallImagePath(update), '/w/a.JPG');
});

test('a relative path stays inside the workspace, and an absolute one stays as it is', () => {
  // Both `..` stop at the workspace folder instead of climbing out of it, and `.` vanishes.
  assert.equal(joinWorkspacePath('/w/', '../../a/./b'), '/w/a/b');
  // Backslashes become slashes on both sides of the join.
  assert.equal(joinWorkspacePath('C:\\w', 'a\\b'), 'C:/w/a/b');
  assert.equal(joinWorkspacePath('/w', '/w/a'), '/w/a');
});
