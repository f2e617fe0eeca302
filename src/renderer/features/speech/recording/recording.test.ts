/*
 * Checks how dictated words get into a text, how samples are converted, and how a long recording
 * is divided for upload. Nothing here needs a microphone or a server: the samples are made up, and
 * `fetch` is replaced for the one test that uploads.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { STT_MAX_UPLOAD_BYTES, STT_SAMPLE_RATE } from '../../../../common/records/speech.ts';
import { toPcm } from './pcm.ts';
import { appendSpeechTranscript, createTranscriptInsertion, joinTranscriptSegments } from './transcript.ts';
import { transcribeRecording } from './upload.ts';

// A transcript of blanks leaves the text untouched, even its last blank, whereas real words
// replace the blanks at the end by a line break.
test('words are joined by a blank, Chinese ones without, and a transcript begins a new line', () => {
  assert.equal(joinTranscriptSegments([' one ', '', 'two', '你好', '世界', 'three']), 'one two你好世界three');
  assert.deepEqual([appendSpeechTranscript('Hi  ', 'there'), appendSpeechTranscript('Hi ', ' ')], ['Hi\nthere', 'Hi ']);
});

// Typing "My " moves the live words three places on, so they have to be found again where they now
// stand.
test('live words replace each other, and what is typed meanwhile is not undone', () => {
  const { showLive, insertFinal } = createTranscriptInsertion();
  assert.equal(showLive(showLive('Note ', 'buy'), 'buy pears'), 'Note\nbuy pears');
  assert.equal(showLive('My note\nbuy pears', 'buy pears now'), 'My note\nbuy pears now');
  assert.equal(insertFinal('My note\nbuy pears now', 'Buy pears now.'), 'My note\nBuy pears now.');
});

// `live` is shown first, `text` is what the person has made of the draft by then, and `next` is
// heard after that. In the first case two words have been sent, so only the third of `final` may
// come in, although capitals and punctuation differ. In "hat" the letter "a" must not pass for the
// dictated word.
for (const { name, live, text, next, final, expected } of [
  { name: 'sent', live: 'buy pears', text: '', next: 'Buy pears, now', final: 'Buy pears. Now!', expected: 'Now!' },
  { name: 'sent to the last', live: 'buy pears', text: '', next: 'buy pears', final: 'Buy pears.', expected: '' },
  {
    name: 'corrected',
    live: 'by pears',
    text: 'buy pears',
    next: 'by pears now',
    final: 'By pears now.',
    expected: 'buy pears\nnow.',
  },
  { name: 'sent, and "a" is typed', live: 'a', text: 'hat', next: 'a b', final: 'A b', expected: 'hat\nb' },
  { name: 'sent in Chinese', live: '你好', text: '', next: '你好，世', final: '你好，世界。', expected: '世界。' },
]) {
  test(`dictated words do not come back once they are ${name}`, () => {
    const { showLive, getPlace, insertFinal } = createTranscriptInsertion();
    showLive('', live);
    const shown = showLive(text, next);
    // A second insertion starts from the saved place, as after a reload, and must end with the
    // same text as the first.
    const afterReload = createTranscriptInsertion(getPlace());
    assert.deepEqual([afterReload.insertFinal(shown, final), insertFinal(shown, final)], [expected, expected]);
  });
}

// Six samples at 48 kHz become three, read at positions 0, 2.5 and 5. The middle one lies between
// 0 and 0.5, and 0.25 * 32767 rounds to 8192; the outer ones are clamped.
test('samples are brought to 24 kHz and 16 bits, and never wrap around', () => {
  assert.deepEqual([...toPcm([-2, -1, 0, 0.5, 1, 2], 48_000)], [-32_768, 8192, 32_767]);
});

// The silence from second 475 to 476 lies within the ten seconds searched before the limit of 480,
// so the first cut falls at 475.9. The even noise after it has no quieter spot, and the second
// part is 479.9 seconds long.
test('a dictation of twenty minutes goes up whole, in parts that end in a pause', async (t) => {
  const pcm = new Int16Array(20 * 60 * STT_SAMPLE_RATE).fill(1000);
  pcm.fill(0, 475 * STT_SAMPLE_RATE, 476 * STT_SAMPLE_RATE);
  const sampleCounts: number[] = [];
  t.mock.method(globalThis, 'fetch', async (_url: string, { body }: { body: FormData }) => {
    const file = body.get('file');
    assert.ok(file instanceof File && file.size < STT_MAX_UPLOAD_BYTES);
    // A WAV header takes 44 bytes, and a sample two.
    sampleCounts.push((file.size - 44) / 2);
    return Response.json({ success: true, data: { text: `part${sampleCounts.length}` } });
  });
  assert.equal(await transcribeRecording(pcm, t.signal, () => {}), 'part1 part2 part3');
  assert.equal(
    sampleCounts.reduce((sum, count) => sum + count),
    pcm.length,
  );
  // The first count is also the index at which the second part begins.
  assert.equal(pcm[sampleCounts[0] ?? 0], 0);
});
