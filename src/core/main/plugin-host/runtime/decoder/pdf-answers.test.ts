import { expect, test } from 'vitest';
import { PLUGIN_DECODER_DOCUMENT_LIMITS as LIMITS } from '#contracts/plugin-api/decoder/limits.ts';
import { pdfLinkItems, pdfOutlineTree, pdfTextItems } from './pdf-answers.ts';

const json = (value: unknown) => Buffer.from(JSON.stringify(value));
const rect = [0, 0, 1, 1];
const nested = (levels: number): unknown[] => (levels === 0 ? [] : [{ title: '', items: nested(levels - 1) }]);

test.each([
  ['no JSON', pdfTextItems, Buffer.from('[')],
  ['a short transform', pdfTextItems, json([{ str: 'a', transform: [1, 2, 3, 4, 5] }])],
  ['a link to nowhere', pdfLinkItems, json([{ rect, pageIndex: 0 }, { rect }])],
  ['a script address', pdfLinkItems, json([{ rect, url: 'javascript:go()', pageIndex: 0 }])],
  ['credentials for a host', pdfOutlineTree, json([{ title: '', url: 'https://bank.test@evil.test/' }])],
  [
    'too many nodes',
    pdfOutlineTree,
    json([{ title: '', items: Array.from({ length: LIMITS.maxOutlineNodes }, () => ({ title: '' })) }]),
  ],
  ['too deep a tree', pdfOutlineTree, json(nested(LIMITS.maxOutlineDepth + 1))],
])('a list with %s is refused whole', (_fault, read, bytes) => {
  expect(read(bytes)).toBeNull();
});

test('only the known members are passed on, and the deepest tree of the page is taken', () => {
  expect(pdfLinkItems(json([{ rect, url: 'mailto:a@b.test', pageIndex: 1, more: 1 }]))).toEqual([
    { rect, url: 'mailto:a@b.test' },
  ]);
  expect(pdfOutlineTree(json(nested(LIMITS.maxOutlineDepth)))).not.toBeNull();
});
