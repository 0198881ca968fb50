/*
 * Checks how `ingest` turns deliveries of text into the rows of a log, and which rows go when a
 * limit is passed. `log` feeds each delivery the model that the one before it returned, and
 * `shown` flattens the rows into strings to compare.
 */
import { PLUGIN_TEXT_STREAM_LIMITS } from '#contracts/plugin-api/workers/limits.ts';
import { finishSteps } from '#core/shared/lifecycle/steps.ts';
import { expect, test } from 'vitest';
import { byteLength, EMPTY_TEXT_LOG, ingest } from './ingestion.ts';

function log(deliveries: readonly string[], cap = 100) {
  return deliveries.reduce((model, text) => finishSteps(ingest(model, text, () => cap)).model, EMPTY_TEXT_LOG);
}

/** Each span as "classes:text". */
function shown(...deliveries: string[]): string[] {
  // Text without a line break is in `pendingRow`, and is listed after the finished lines.
  const { lines, pendingRow } = log(deliveries);
  return [...lines, ...(pendingRow ? [pendingRow] : [])].map(({ shown: { text, spans } }) =>
    spans.map(({ from, to, classes }) => `${classes && `${classes}:`}${text.slice(from, to)}`).join('|'),
  );
}

test.each<[string, string[]]>([
  ['abc\r\ndef\n', ['abc', 'def']],
  ['one\r\r\ntwo\r\r\n', ['one', 'two']],
  ['50%\r75%\r100%\n', ['100%']],
  ['50%\r', ['']],
  ['\n\ra\0\tb', ['', 'a\tb']],
  ['\x1b[1;31mred\x1b[mplain\n', ['bold fg-1:red|plain']],
  ['\x1b[38;5;196ma\x1b[38;2;1;2;3;1mb\x1b[22;104mc\n', ['a|bold:b|bg-12:c']],
  ['a\x1b[2Kb\x1b]0;title\x07\x1b[12\n', ['ab]0;title']],
  ['\x1b[92ma\nb\x1b[39m\nc\x1b[31m', ['fg-10:a', 'fg-10:b', 'c']],
])('%j shows as %j wherever the deliveries are cut', (text, rows) => {
  // The cuts also fall inside escape sequences and between "\r" and "\n", so the model has to
  // carry unfinished input over. The first and the last cut make one delivery empty.
  for (let cut = 0; cut <= text.length; cut++) expect(shown(text.slice(0, cut), text.slice(cut))).toEqual(rows);
  expect(shown(...text.split(''))).toEqual(rows);
});

test('a timestamp is left out of the hidden text, with the colours in their places', () => {
  const { hidden } = log(['2026-01-02T03:04:05.678Z a\x1b[31mb\n']).lines[0]!;
  const spans = [
    { from: 0, to: 1, classes: '' },
    { from: 1, to: 2, classes: 'fg-1' },
  ];
  expect(hidden).toEqual({ text: 'ab', spans });
});

test('the cap and the ring drop the oldest rows, and a delivery beyond the ring is dropped whole', () => {
  // Rows a to e have the sequences 0 to 4. Row 1 comes and goes within the delivery, so it is in
  // neither list. Three rows of a letter and a line break hold 6 bytes.
  const { model, appended, removed } = finishSteps(ingest(log(['a\n']), 'b\nc\nd\ne\n', () => 3));
  const sequences = [appended, removed].map((rows) => rows.map(({ sequence }) => sequence));
  expect([sequences, model.cut, model.heldBytes]).toEqual([[[2, 3, 4], [0]], true, 6]);

  // With its line break each piece is just over half the ring, so two do not fit together.
  const half = `${'x'.repeat(PLUGIN_TEXT_STREAM_LIMITS.logRingBytes / 2)}\n`;
  expect(log([half, half]).lines.map(({ sequence }) => sequence)).toEqual([1]);
  expect(log(['a\nb', half + half])).toMatchObject({ lines: [{ sequence: 0 }], pending: '', cut: true });
  // The emoji takes the code units 4095 and 4096 and has four bytes, which a split between them
  // would miscount.
  expect(finishSteps(byteLength(`${'a'.repeat(4095)}😀`))).toBe(4099);
});

test('a cap that is raised during the trimming holds', () => {
  let asked = 0;
  // The first two calls answer 10 and later ones 900. Keeping 900 rows shows that the cap is asked
  // for again while trimming.
  const { model } = finishSteps(ingest(EMPTY_TEXT_LOG, 'a\n'.repeat(1000), () => (asked++ < 2 ? 10 : 900)));
  expect(model.lines.length).toBe(900);
});
