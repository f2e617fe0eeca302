import assert from 'node:assert/strict';
import { test } from 'node:test';
import sharp from 'sharp';
import { toModelPictures } from './model-picture.ts';

const RED = { r: 255, g: 0, b: 0 };
const noise = { type: 'gaussian', mean: 128, sigma: 40 } as const;

const paint = (width: number, height: number) => sharp({ create: { width, height, channels: 3, background: 'blue' } });
const photograph = (width: number, height: number) =>
  sharp({ create: { width, height, channels: 3, background: 'grey', noise } });

async function look(bytes: Buffer, count?: number) {
  const { pictures, size } = await toModelPictures(bytes, count);
  const drawn = pictures.map(({ data }) => Buffer.from(data, 'base64'));
  return { types: pictures.map(({ mimeType }) => mimeType), drawn, size };
}

test('a small photo reaches the model upright, however the camera was held', async () => {
  const sky = await sharp({ create: { width: 60, height: 20, channels: 3, background: RED } })
    .png()
    .toBuffer();
  const upright = await paint(60, 80)
    .composite([{ input: sky, top: 0, left: 0 }])
    .png()
    .toBuffer();
  for (const [orientation, turn] of [
    [1, 0],
    [3, 180],
    [6, 270],
    [8, 90],
  ] as const) {
    const photo = await sharp(upright).rotate(turn).withMetadata({ orientation }).jpeg().toBuffer();
    const [drawn] = (await look(photo)).drawn;
    const { width, height, orientation: left = 1 } = await sharp(drawn).metadata();
    const top = await sharp(await sharp(drawn).extract({ left: 0, top: 0, width: 60, height: 15 }).toBuffer()).stats();
    assert.deepEqual([width, height, left, top.dominant.r > 200], [60, 80, 1, true], `orientation ${orientation}`);
  }
});

test('the model gets a PNG or JPEG that is whole, or hears why not', async () => {
  const photo = photograph(300, 200);
  const half = (bytes: Buffer) => bytes.subarray(0, bytes.length / 2);
  const jpeg = await photo.clone().jpeg().toBuffer();
  for (const [name, bytes, expected] of [
    ['a JPEG', jpeg, 'image/jpeg'],
    ['half a JPEG', half(jpeg), 'image/jpeg'],
    ['half a PNG', half(await photo.clone().png().toBuffer()), /damaged/],
    ['a GIF', await photo.clone().gif().toBuffer(), 'image/png'],
    ['a WebP', await photo.clone().webp().toBuffer(), 'image/jpeg'],
    ['a WebP that can be seen through', await photo.clone().ensureAlpha(0.5).webp().toBuffer(), 'image/png'],
    ['an AVIF', await photo.clone().avif().toBuffer(), 'image/jpeg'],
    ['a TIFF', await photo.clone().tiff().toBuffer(), 'image/png'],
    ['a BMP', Buffer.from('BM rubbish'), /no PNG/],
  ] as const) {
    if (expected instanceof RegExp) {
      await assert.rejects(look(bytes), expected, name);
      continue;
    }
    const { types, drawn } = await look(bytes);
    assert.deepEqual(types, [expected], name);
    await sharp(drawn[0], { failOn: 'warning' }).raw().toBuffer();
    assert.equal(drawn[0]?.equals(bytes), name === 'a JPEG', `${name} is sent as it is`);
  }
});

test('a long screenshot comes in pieces that can be read and leave nothing out', async () => {
  for (const [width, height, leastWidth] of [
    [1_170, 12_000, 1_170],
    [1_200, 30_000, 600],
  ] as const) {
    const { drawn, size } = await look(await paint(width, height).png().toBuffer());
    const pieces = await Promise.all(drawn.map((bytes) => sharp(bytes).metadata()));
    assert.ok(pieces.every((piece) => piece.width >= leastWidth && piece.height <= 2_000));
    const shownHeight = pieces.reduce((sum, piece) => sum + (piece.height * width) / piece.width, 0);
    assert.ok(shownHeight > height, `${shownHeight} of ${height} pixels`);
    assert.match(size, new RegExp(`^${width} x ${height} pixels, in ${pieces.length} pieces`));
  }
});

test('a large picture that can be seen through keeps its colours', async () => {
  const background = { r: 200, g: 120, b: 40, alpha: 0.5 };
  const glass = sharp({ create: { width: 2_600, height: 1_300, channels: 4, background } });
  const [drawn] = (await look(await glass.png().toBuffer())).drawn;
  const { channels } = await sharp(drawn).stats();
  for (const [index, value] of [200, 120, 40, 128].entries()) {
    assert.ok(Math.abs((channels[index]?.mean ?? 0) - value) < 3, `channel ${index}`);
  }
});

test('a dozen large screenshots fit into one request', async () => {
  const screenshot = await photograph(1_000, 1_000).png().toBuffer();
  const { drawn } = await look(screenshot, 12);
  assert.ok(12 * screenshot.length > 20_000_000);
  assert.ok(12 * (drawn[0]?.length ?? 0) < 20_000_000);
});
