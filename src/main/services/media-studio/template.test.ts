/*
 * Places orders through `placeOrder` against a media service started anew for each test, and
 * checks which models, sizes and reference pictures go through. Two loops register one test per
 * table row, so a new model or case needs only a new entry. Where a test asserts nothing about an
 * order, it fails only if the awaited `placeOrder` rejects. `using` disposes of the service at the
 * end of each test, even after a failure.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { createPng, startMediaService } from '../../../../test/support/media-service.ts';
import { createTemporaryFolder } from '../../../../test/support/temporary-folder.ts';
import { MEDIA_RATIOS } from '../../../common/records/media.ts';
import { placeOrder } from './driver.ts';
import type { Reference } from './media-files.ts';
import { findProfilesInProviders } from './profile-sources.ts';
import { openProfileStore } from './profiles.ts';

const picture: Reference = { kind: 'image', mime: 'image/png', extension: 'png', bytes: Buffer.from(createPng(4, 4)) };

for (const model of ['gpt-image-2', 'doubao-seedream-4-0', 'doubao-seedream-4-5', 'doubao-seedream-5-0-lite']) {
  test(`${model} takes each ratio and size that is on offer`, async () => {
    using service = await startMediaService();
    // `id` must come after the spread, or the id from the service's profile would win.
    const profile = { ...service.profile('image', model), id: model };
    for (const ratio of MEDIA_RATIOS) {
      for (const resolution of [undefined, '1K', '2K', '4K']) {
        const wish = { model, prompt: 'A cat', ratio, options: { resolution } };
        // Each order gets its own ten seconds; one signal made before the loops would have to last
        // for all of them.
        await placeOrder(profile, wish, [], AbortSignal.timeout(10_000));
      }
    }
  });
}

for (const { model, referenceMode, count, roles } of [
  { model: 'doubao-seedance-1-0-pro', referenceMode: 'auto', count: 2, roles: ['first_frame', 'last_frame'] },
  { model: 'doubao-seedance-1-5-pro', referenceMode: 'auto', count: 1, roles: ['first_frame'] },
  { model: 'doubao-seedance-2-0', referenceMode: 'auto', count: 3, roles: Array(3).fill('reference_image') },
  { model: 'doubao-seedance-2-0', referenceMode: 'first_last', count: 2, roles: ['first_frame', 'last_frame'] },
] as const) {
  test(`${model} takes ${count} pictures with the method "${referenceMode}"`, async () => {
    using service = await startMediaService();
    const profile = { ...service.profile('video', model), id: model };
    const wish = { model, prompt: 'Waves', ratio: '16:9', options: { referenceMode } };
    await placeOrder(profile, wish, Array(count).fill(picture), AbortSignal.timeout(10_000));
    const { content } = JSON.parse(service.orders[0]?.text ?? '');
    // A content part without a role flattens to nothing, so parts with the roles none,
    // `first_frame`, `last_frame` give two entries. Their order counts too.
    assert.deepEqual(
      content.flatMap(({ role }: { role?: string }) => role ?? []),
      roles,
    );
  });
}

test('a picture model of Ark that is taken over from a provider takes an order, and one with a reference', async () => {
  using service = await startMediaService();
  const { apiKey: api_key } = service.profile('image');
  const model = 'doubao-seedream-4-5';
  const provider = { id: 'p', platform: 'custom', name: 'Ark', base_url: service.arkUrl, api_key, models: [model] };
  using folder = createTemporaryFolder();
  // `addMissing` is called detached from its store, so it must not rely on `this`.
  const { addMissing } = await openProfileStore(folder.path);
  const [profile] = await addMissing(findProfilesInProviders([{ ...provider, enabled: true }]));
  assert.ok(profile);
  const wish = { model, prompt: 'A cat', ratio: '1:1', options: {} };
  for (const references of [[], [picture]]) {
    await placeOrder(profile, wish, references, AbortSignal.timeout(10_000));
  }
  // Looks at the order without a reference only; the second one just has to go through.
  assert.equal(JSON.parse(service.orders[0]?.text ?? '').watermark, false);
});
