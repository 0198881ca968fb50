/*
 * Runs the media code against real browser canvases, image elements and decoders, with a made-up
 * decoder standing in for the isolated one. The made-up answer is a picture of two pixels split
 * into two parts, which a test can spoil field by field. Tests of a view mount it in a test host
 * joined with a `ViewMedia`, then compare pixels, clipboard writes and reported violations with
 * what was sent. The animation and refusal tests call the encoder and the reader directly, without
 * a host.
 */
import { expect, test, vi } from 'vitest';
import { child, createTestViewHost } from '../host/testing.ts';
import { crc32, encodeAnimatedPng } from './animated-png.ts';
import type { DecodedImageAnswer, ViewImageDecoder } from './contract.ts';
import { readDecodedImage } from './decoded-image.ts';
import { ViewMedia } from './view-media.ts';

const RED = [255, 0, 0, 255];
const BLUE = [0, 0, 255, 255];
/**
 * The two pixel limits just fit the picture of 2 by 1, so lowering either by one crosses it.
 */
const LIMITS = { maxBytes: 100, maxPixels: 100, samplePixels: 2, clipboardPixels: 2 };

/** A red and a blue pixel, in two parts. */
function decoderOf(change: object = {}, rest: number[] = BLUE): ViewImageDecoder {
  const facts = { mediaType: 'image/gif', alpha: false, color: 'rgb', width: 2, height: 1, vector: false };
  const raster = { rasterWidth: 2, rasterHeight: 1, frames: 1, delays: [0], plays: 0, durationMs: 0, bytes: 9 };
  const answer: DecodedImageAnswer = {
    ok: true,
    ...facts,
    ...raster,
    parts: 2,
    token: 't',
    first: Uint8Array.from(RED),
  };
  // `change` overrides fields of the sound answer. `part` ignores the index, which is enough
  // because two parts mean a single call.
  return { render: async () => ({ ...answer, ...change }), part: async () => Uint8Array.from(rest) };
}

function start(decoder = decoderOf()) {
  const sample = createTestViewHost();
  const copied: Uint8Array[] = [];
  // Clipboard writes land in `copied`, so a test can count them without a real clipboard.
  const media = new ViewMedia(sample.host, { decoder, writeClipboardImage: async (png) => void copied.push(png) });
  sample.host.join('media', media);
  return { ...sample, media, copied };
}

function pixelsOf(source: CanvasImageSource, width: number, height = 1): number[] {
  const context = new OffscreenCanvas(width, height).getContext('2d')!;
  context.drawImage(source, 0, 0);
  return [...context.getImageData(0, 0, width, height).data];
}

test('an animation has its frames, their delays and its sequence numbers', async () => {
  // The well-known CRC-32 check value of `123456789`. Feeding it in two pieces shows that the sum
  // carries over from one to the next.
  expect(crc32(['1234', '56789'].map((text) => new TextEncoder().encode(text)))).toBe(0xcbf43926);
  // The delays try the bounds of a 16-bit field: 40 stays, 70,000 becomes 65,535 and -5 becomes 0.
  const next = (index: number) => ({
    rgba: Uint8Array.from(index === 1 ? BLUE : RED),
    delayMs: [40, 70_000, -5][index]!,
  });
  const options = { width: 1, height: 1, plays: 0, maxBytes: 1000 };
  const png = await encodeAnimatedPng({ count: 3, next }, options);
  const view = new DataView(png.buffer);
  const chunks: string[] = [];
  // Chunks start after the 8 bytes of the PNG signature. Each has 4 bytes of length, 4 of type,
  // its data and 4 of checksum, hence the 12 on top of the length.
  for (let at = 8; at < png.length; at += view.getUint32(at) + 12) {
    const type = new TextDecoder().decode(png.subarray(at + 4, at + 8));
    // The data starts 8 bytes into the chunk, with the sequence number first; the delay's
    // numerator lies 20 bytes further on.
    if (type === 'fcTL') chunks.push(`fcTL ${view.getUint32(at + 8)} ${view.getUint16(at + 28)}`);
    if (type === 'fdAT') chunks.push(`fdAT ${view.getUint32(at + 8)}`);
  }
  // Both chunk types draw on one sequence. The first frame's pixels lie in IDAT, which has no
  // number, so the first `fdAT` is 2, after the `fcTL` of the second frame.
  expect(chunks).toEqual(['fcTL 0 40', 'fcTL 1 65535', 'fdAT 2', 'fcTL 3 0', 'fdAT 4']);
  const decoder = new ImageDecoder({ data: png, type: 'image/png' });
  const { image } = await decoder.decode({ frameIndex: 1 });
  expect([decoder.tracks.selectedTrack?.frameCount, pixelsOf(image, 1)]).toEqual([3, BLUE]);
  image.close();
  decoder.close();
  // 120 bytes cannot hold the three frames, and the error is marked with `limit` to tell it from
  // other failures.
  await expect(encodeAnimatedPng({ count: 3, next }, { ...options, maxBytes: 120 })).rejects.toMatchObject({
    limit: true,
  });
});

// The sound answer needs 8 bytes, 4 of them in the first part. A rest of 5 makes 9, one too many,
// and a rest of 3 makes 7, one too few. The negative sides multiply to a fitting 8 and must still
// be refused.
test.each([
  [{ parts: 17 }, BLUE, 'image decoder unavailable (invalid raster)'],
  [{ delays: [0, 0] }, BLUE, 'image decoder unavailable (invalid raster)'],
  [{ rasterWidth: -2, rasterHeight: -1 }, BLUE, 'image decoder unavailable (invalid raster)'],
  [{}, [...BLUE, 0], 'image decoder unavailable (invalid raster)'],
  [{}, BLUE.slice(1), 'image decoder unavailable (incomplete raster)'],
  [{ ok: false, code: 'resource_decode_limit', message: 'over the size limit' }, BLUE, 'file exceeds the size limit'],
])('the answer %j with the rest %j is refused', async (change, rest, refusal) => {
  const { render, part } = decoderOf(change, rest);
  await expect(readDecodedImage(render, part, '/a.gif', LIMITS, () => true)).rejects.toThrow(refusal);
});

test('an image is shown, sampled and copied within its limits, and leaves nothing behind', async () => {
  const { mount, media, copied, host } = start();
  const { viewId, root } = await mount(...child(1, 'img'));
  const load = (limits: object) => media.loadDecodedViewImage(viewId, 1, '/a.gif', { ...LIMITS, ...limits });
  // Two pixels against a clipboard limit of 1: sampling stays possible while copying does not.
  expect(await load({ clipboardPixels: 1 })).toMatchObject({ width: 2, sampleable: true, copyable: false });
  expect(await media.copyImage(viewId, 1, () => undefined)).toBe(false);
  await load({});
  // Column 1 is the blue pixel; column 2 is the first one outside a width of 2.
  expect([await media.samplePixel(viewId, 1, 1, 0), await media.samplePixel(viewId, 1, 2, 0)]).toEqual([BLUE, null]);
  // The callback runs before the clipboard is written, so its throw leaves `copied` empty. The
  // count of 1 after the next copy proves it.
  await expect(media.copyImage(viewId, 1, () => expect.unreachable('no gesture'))).rejects.toThrow('no gesture');
  expect([await media.copyImage(viewId, 1, () => undefined), copied.length]).toEqual([true, 1]);
  const image = root.querySelector('img')!;
  await image.decode();
  expect(pixelsOf(image, 2)).toEqual([...RED, ...BLUE]);
  const { src } = image;
  host.unmount(viewId);
  // Unmounting revoked the object URL, and fetching a revoked one fails with a TypeError.
  await expect(fetch(src)).rejects.toThrow(TypeError);
  await expect(load({})).rejects.toThrow(`view ${viewId} is not mounted`);
});

test('a canvas takes commands, and a raster in rows', async () => {
  const { mount, send, violations } = start();
  const commands = [['set', 'fillStyle', 'red'] as const, ['fillRect', 0, 0, 1, 1] as const];
  const { viewId, root } = await mount(...child(1, 'canvas'), { op: 'canvas', id: 1, commands });
  const canvas = root.querySelector('canvas')!;
  expect(pixelsOf(canvas, 1)).toEqual(RED);
  const picture = { type: 'view-raster', viewId, nodeId: 1, width: 1, height: 2, rows: 1 };
  // One row of one pixel, thus 4 bytes, which must equal width times rows times 4.
  const sendRow = (firstRow: number, pixel: number[]) =>
    send({ ...picture, firstRow, rgba: Uint8Array.from(pixel).toBase64() });
  // Row 1 comes before any row 0 and is refused, the one violation expected below. Row 0 then
  // begins a picture and the second row 1 completes it.
  sendRow(1, RED);
  sendRow(0, BLUE);
  sendRow(1, RED);
  // Drawing goes through an asynchronous bitmap, so the pixels appear some time after the last
  // row.
  await vi.waitFor(() => expect(pixelsOf(canvas, 1, 2)).toEqual([...BLUE, ...RED]));
  expect(violations).toEqual([`sample/${viewId}: raster refused: row 1 continues no picture`]);
});

test('a drawing is rasterized at the size asked', async () => {
  const { mount, media, copied } = start();
  const svg =
    '<svg xmlns="http://www.w3.org/2000/svg" width="9" height="9"><rect width="9" height="9" fill="blue"/></svg>';
  // Node 2 stays without a drawing, for the null below.
  const { viewId } = await mount(...child(1, 'div'), ...child(2, 'div'), { op: 'svg', id: 1, svg });
  const rasterize = (nodeId: number, to: 'data' | 'clipboard') =>
    media.rasterize([viewId, nodeId, { width: 3, height: 2, to }], () => undefined);
  const bitmap = await createImageBitmap(new Blob([Uint8Array.fromBase64((await rasterize(1, 'data'))!)]));
  expect([bitmap.width, bitmap.height, pixelsOf(bitmap, 1)]).toEqual([3, 2, BLUE]);
  // Null for the node without a drawing, an empty string for the clipboard. The single copy also
  // shows that the earlier `data` call wrote nothing there.
  expect([await rasterize(2, 'clipboard'), await rasterize(1, 'clipboard'), copied.length]).toEqual([null, '', 1]);
});
