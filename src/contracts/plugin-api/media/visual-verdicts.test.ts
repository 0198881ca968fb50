/*
 * Runs hand-made bytes through the header reader, the sniffer, the slot check and the render
 * verdict. The last two share one small contract, compiled once when the module loads, whose
 * limits are low enough that a 24-byte PNG header can meet or break them. No sample is a complete
 * image, since nothing here decodes one.
 */
import { expect, test } from 'vitest';
import { SAMPLE_DIGEST } from '../views/testing.ts';
import { compilePluginVisualContract } from '../views/visuals/contract.ts';
import { PNG_SIGNATURE, pluginDecodeHeaderFacts } from './image-headers.ts';
import { pluginVisualSniffMediaTypes } from './sniffing.ts';
import { pluginVisualRenderVerdict, pluginVisualSlotFit } from './visual-verdicts.ts';

const bytesOf = (codes: string) => Uint8Array.from(codes, (character) => character.charCodeAt(0));
/**
 * 24 bytes in all, just what the logo slot allows and the least that the PNG reader takes. The
 * height is fixed at 5, so the width alone sets the area.
 */
const png = (width: string) => bytesOf(`${PNG_SIGNATURE}\0\0\0\rIHDR${width}\0\0\0\x05`);
const JPEG_FRAME = '\xff\xc2\0\x11\x08\0\x02\0\x03';

const compiled = compilePluginVisualContract(
  { id: 'chart', entry: 'chart.html', contract: 'chart.json', contractDigest: SAMPLE_DIGEST },
  {
    model: { type: 'string' },
    resources: { logo: { mediaTypes: ['image/jpeg', 'image/png'], maxBytes: 24 } },
    render: {
      png: {
        input: { type: 'object', properties: {} },
        output: { mediaType: 'image/png', maxBytes: 100, maxPixels: 50, deadlineMs: 10 },
      },
    },
  },
  { capabilities: [] },
);
// Narrows the type for the tests below and stops the module with the refusal's code if the
// contract does not compile.
if (!('contract' in compiled)) throw new Error(compiled.code);
const { contract } = compiled;

// The first JPEG leads past two fill bytes, a marker that stands alone and a segment of length 3
// to its frame. In the third, 17 segments of 65,537 bytes push the frame to 1,114,131, beyond the
// 1,048,576 that are read.
test.each([
  ['image/jpeg', `\xff\xd8\xff\xff\xff\xd0\xff\xc4\0\x03x${JPEG_FRAME}`, { width: 3, height: 2 }],
  ['image/jpeg', `\xff\xd8\xff\xda\0\x02${JPEG_FRAME}`, 'decode_header_unreadable'],
  [
    'image/jpeg',
    `\xff\xd8${`\xff\xe1\xff\xff${'x'.repeat(65_533)}`.repeat(17)}${JPEG_FRAME}`,
    'decode_header_unreadable',
  ],
  ['image/webp', 'RIFF....WEBPVP8L....\x2f\xff\xff\xff\xff', { width: 16_384, height: 16_384 }],
  ['image/webp', 'RIFF....WEBPVP8 .......\x9d\x01\x2a\0\xc0\x01\0', 'decode_dimension_rejected'],
  ['image/gif', 'GIF89a', 'decode_header_unreadable'],
  ['constructor', 'GIF89a', 'decode_media_unsupported'],
])('header %# of %s', (type, codes, expected) => {
  const answer = pluginDecodeHeaderFacts(type, bytesOf(codes));
  expect(answer.ok ? answer.facts : answer.code).toEqual(expected);
});

// In the second row "<svg>" starts just past the 65,536 characters that are searched. In the third
// a two-byte character straddles the border between decoded pieces; in the fourth the text ends
// inside a character.
test.each([
  ['\xef\xbb\xbf  <?xml?><svg>', ['image/svg+xml']],
  [`<${' '.repeat(65_536)}<svg>`, ['text/plain']],
  [`${'a'.repeat(262_143)}\xd1\x8f`, ['text/plain']],
  [`${'a'.repeat(300_000)}\xd1`, []],
  ['....ftypavis', ['image/avif']],
  ['\0\0\x02\0', ['image/x-icon']],
  ['', []],
])('bytes %# show their type', (codes, types) => expect(pluginVisualSniffMediaTypes(bytesOf(codes))).toEqual(types));

test('a slot takes what its bytes show to be', () => {
  expect(pluginVisualSlotFit(contract, 'logo', png('\0\0\0\x01'))).toEqual({ ok: true, mediaType: 'image/png' });
  expect(pluginVisualSlotFit(contract, 'logo', bytesOf('<svg>'))).toMatchObject({ ok: false, detail: 'image/svg+xml' });
  expect(pluginVisualSlotFit(contract, 'logo', new Uint8Array(25))).toMatchObject({
    code: 'visual_resource_too_large',
  });
  // The bytes are null as well, yet the undeclared slot is reported, because it is looked up
  // first.
  expect(pluginVisualSlotFit(contract, 'constructor', null)).toMatchObject({ code: 'visual_resource_undeclared' });
});

// 10 by 5 meets the limit of 50 pixels and 11 by 5 exceeds it.
test.each([
  [png('\0\0\0\x0a'), -1, 50],
  [png('\0\0\0\x0a'), 11, 'visual_render_deadline_exceeded'],
  [png('\0\0\0\x0b'), 0, 'visual_render_too_many_pixels'],
  [png('\xff\xff\xff\xff'), 0, 'visual_render_too_many_pixels'],
  [bytesOf(PNG_SIGNATURE), 0, 'visual_render_incomplete'],
  [bytesOf('<svg>'), 0, 'visual_render_media_mismatch'],
])('render %# is judged by its header', (bytes, elapsedMs, expected) => {
  const verdict = pluginVisualRenderVerdict(contract, 'png', bytes, { elapsedMs });
  expect(verdict.ok ? verdict.pixels : verdict.code).toBe(expected);
});
