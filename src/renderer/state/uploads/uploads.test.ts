import assert from 'node:assert/strict';
import { test } from 'node:test';
import { MAX_UPLOAD_BYTES } from '../../../common/records/file.ts';
import { explainUploadFailure, FILE_TOO_LARGE, readUploadAnswer } from './upload-file.ts';
import { abortUploads, getOverallPercent, registerUpload } from './upload-tracker.ts';

test('larger files weigh more in the overall progress', () => {
  assert.equal(
    getOverallPercent([
      { size: 1, percent: 50 },
      { size: 3, percent: 10 },
    ]),
    20,
  );
  assert.equal(getOverallPercent([{ size: 0, percent: 100 }]), 0);
});

test('a filter cancels exactly the uploads that it names', () => {
  for (const [filter, expected] of [
    [{ source: 'sendbox', exceptConversationId: 'c1' }, [false, true, true, false]],
    [{ conversationId: null }, [false, false, true, false]],
    [{ source: 'sendbox' }, [true, true, true, false]],
  ] as const) {
    const uploads = (
      [
        ['sendbox', 'c1'],
        ['sendbox', 'c2'],
        ['sendbox', undefined],
        ['workspace', 'c2'],
      ] as const
    ).map(([source, conversationId]) => registerUpload({ name: 'a', size: 1, source, conversationId }));
    abortUploads(filter);
    assert.deepEqual(
      uploads.map(({ signal }) => signal.aborted),
      expected,
    );
    for (const upload of uploads) upload.finish();
  }
});

test('only an answer with a stored path counts as an upload', () => {
  const read = (status: number, responseText: string) => readUploadAnswer({ status, statusText: 'Oops', responseText });
  assert.equal(read(200, '{"success":true,"data":"/up/a"}'), '/up/a');
  for (const [status, body, message] of [
    [413, '', 'FILE_TOO_LARGE'],
    [500, '', 'Upload failed: 500 Oops'],
    [200, '<html>', 'Upload failed: invalid server response'],
    [200, '{"success":true,"data":""}', 'Upload failed: server returned unsuccessful response'],
  ] as const) {
    assert.throws(() => read(status, body), { message });
  }
});

test('our limit is named only to a file that exceeds it: a proxy may have another', () => {
  const explain = (size: number) => explainUploadFailure({ name: 'a', size }, new Error(FILE_TOO_LARGE));
  assert.match(explain(MAX_UPLOAD_BYTES), /proxy/);
  assert.match(explain(MAX_UPLOAD_BYTES + 1), /up to 512/);
});
