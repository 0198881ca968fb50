/*
 * Checks that raw terminal output becomes the text a reader would have seen in the end, and that
 * whatever is cut off is counted. The tests push chunks into a TerminalOutputNormalizer and then
 * read a snapshot, with a new instance each time because cursor and unfinished sequences carry
 * over between pushes. The last table tests cellWidth() alone, on which the column arithmetic for
 * wide characters and marks rests.
 */
import { describe, expect, it } from 'vitest';
import { cellWidth } from './cell-width.ts';
import { TerminalOutputNormalizer } from './output-normalizer.ts';

const ESC = '\u001B';

function readable(...chunks: readonly string[]): string {
  const output = new TerminalOutputNormalizer();
  for (const chunk of chunks) output.push(chunk);
  return output.snapshot().text;
}

// In `abc\b\bZ` the cursor goes from column 3 back to 1, so Z replaces b. Two steps back over 中文
// cross one character, from column 4 to 2, and X replaces 文 with both its cells.
describe('the text of an output', () => {
  it.each([
    ['lines as printed', 'one\r\ntwo\r\n', 'one\ntwo'],
    ['a progress bar at its end', '10%\r50%\r100%\n', '100%'],
    ['a shorter text over a longer one', 'abc\rX\n', 'Xbc'],
    ['corrected typing', 'abc\b\bZ\n', 'aZc'],
    ['an erased beginning', `abc${ESC}[1K\n`, ''],
    ['an erased end', `abcdef\r${ESC}[3C${ESC}[K\n`, 'abc'],
    ['a table', 'a\tb\n12345678\tX\n', 'a       b\n12345678        X'],
    ['a text that a tab passes over', 'abcdefghij\r\tX\n', 'abcdefghXj'],
    ['columns told by number', `${ESC}[5Ghere${ESC}[1Gat${ESC}[;9Hthere\n`, 'at  herethere'],
    ['colours and a title as nothing', `${ESC}]0;title\u0007${ESC}[1;31mred${ESC}[0m${ESC}]8;;x${ESC}\\!\n`, 'red!'],
    ['no full-screen program', `${ESC}[?1049hvim${ESC}[2;4Hx\nx${ESC}[?1049lshown\n`, 'shown'],
    ['a character set switch as nothing', `${ESC}(Bplain\n`, 'plain'],
    ['wide characters in two cells', '中文\b\bX\n', '中X'],
    ['marks on their letters', 'e\u0301a\r\u0301x\n', 'xa'],
    ['a joined emoji as one', '👩\u200D💻\b\b_\n', '_'],
    ['Russian over Russian', 'привет\rП\n', 'Привет'],
  ])('keeps %s', (_name, output, text) => {
    expect(readable(output)).toBe(text);
    // The same output one UTF-16 unit at a time must give the same text. This splits escape
    // sequences, and even the two halves of an emoji, between pushes.
    expect(readable(...Array.from({ length: output.length }, (_unit, at) => output.charAt(at)))).toBe(text);
  });

  it('goes on after a control sequence without an end, and counts what that cost', () => {
    const output = new TerminalOutputNormalizer();
    output.push(`${ESC}[${'1'.repeat(600)}\n`);
    // The 87 digits shown and the 513 counted make up the 600 that were sent.
    expect(output.snapshot()).toMatchObject({ text: '1'.repeat(87), truncatedTextUnits: 513 });
  });
});

describe('a long output', () => {
  it('keeps the beginning of an endless line', () => {
    const output = new TerminalOutputNormalizer();
    output.push('x'.repeat(300_000));
    output.push('\nnext\n');
    const { text, truncatedTextUnits } = output.snapshot();
    expect(text).toBe(`${'x'.repeat(16_384)}\nnext`);
    expect(truncatedTextUnits).toBe(300_000 - 16_384);
  });

  it('keeps its last lines and bytes, and counts the rest', () => {
    const output = new TerminalOutputNormalizer();
    const line = `${'я'.repeat(98)}😀\n`;
    for (let count = 0; count < 10_000; count += 1) output.push(line);
    const { text, rawTail, truncatedBytes, truncatedTextUnits } = output.snapshot();
    expect(text.length).toBeGreaterThan(262_140);
    // A line has 98 + 2 + 1 = 101 units, as the emoji takes two. The 1 added here is the final
    // line break, which is absent from the text.
    expect(text.length + truncatedTextUnits + 1).toBe(line.length * 10_000);
    // A cut through an emoji would leave its second half at the start.
    expect(text).not.toMatch(/^[\uDC00-\uDFFF]/);
    expect(rawTail.length).toBe(65_536);
    expect(truncatedBytes).toBe(10_000 * Buffer.byteLength(line) - 65_536);
    expect(Buffer.from(rawTail).toString().endsWith(line)).toBe(true);
  });

  it('tells of bytes that were no text, wherever they stood', () => {
    const output = new TerminalOutputNormalizer();
    // One replacement character is in the text and one in a title that is not shown; both count.
    output.push(`a\uFFFD${ESC}]0;\uFFFD\u0007`);
    expect(output.snapshot()).toMatchObject({ text: 'a\uFFFD', invalidUtf8: 2, alternateScreen: false });
  });
});

// U+303F lies in the gap between two wide ranges, which end at 303E and begin at 3040. U+FE0F is a
// mark, so it takes no column.
it.each([
  ['a', 1],
  ['é', 1],
  ['\u0301', 0],
  ['\u200D', 0],
  ['\uFE0F', 0],
  ['中', 2],
  ['한', 2],
  ['\u303F', 1],
  ['😀', 2],
  ['ж', 1],
])('counts %j as %i cells', (glyph, cells) => {
  expect(cellWidth(glyph)).toBe(cells);
});
