/*
 * Feeds hand-written hex headers to `probeImage`, which must name the type and 640 by 480, or
 * answer null.
 */
import { expect, test } from 'vitest';
import { probeImage } from './image-probes.ts';

/**
 * Height 01e0 is 480 and stands before width 0280, 640.
 */
const FRAME = 'ffc000110801e00280';
/**
 * Exactly 26 bytes; 20feffff is -480, lowest byte first.
 */
const bmp = (headerSize: string) => `424d${'00'.repeat(12)}${headerSize}8002000020feffff`;

test.each([
  ['a bitmap with its rows from the top', bmp('28000000'), 'image/bmp'],
  ['a bitmap of the oldest form', bmp('0c000000'), null],
  ['a JPEG with one fill byte', `ffd8ff${FRAME}`, 'image/jpeg'],
  ['a JPEG with stray bytes', `ffd8ffe00002010203${FRAME}`, 'image/jpeg'],
  ['a JPEG whose scan comes first', `ffd8ffda0002${FRAME}`, null],
  ['a JPEG cut in its frame', `ffd8${FRAME.slice(0, -2)}`, null],
])('%s', (_name, hex, mediaType) => {
  expect(probeImage(Uint8Array.fromHex(hex))).toEqual(mediaType && { mediaType, width: 640, height: 480 });
});
