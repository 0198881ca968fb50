/*
 * Turns a window of columns of one line into text nodes and coloured spans, yielding after each
 * piece so that the caller can spread the work. A binary search finds the first colour range that
 * reaches into the window, and the loop then alternates plain text and coloured text up to its
 * end. Both edges are moved outwards where they would cut a surrogate pair in half.
 */
import { element } from '../../../ui/kit/element.ts';
import type { PreviewLease } from './preview-viewport.ts';

/** Paints the visible columns of one line in their colours, one step a piece of text. */
export function* paintPreviewText(
  target: HTMLElement,
  { source, model }: PreviewLease,
  line: number,
  firstColumn: number,
  columns: number,
): Generator<void, void, void> {
  const { starts, spans, classes } = model;
  const lineStart = starts[line]!;
  // Leaves out the line feed but keeps a carriage return: with starts 0 and 4 for "ab\r\n", the
  // first line runs from 0 to 3.
  const lineEnd = line + 1 < starts.length ? starts[line + 1]! - 1 : source.length;
  const start = wholeCharacterStart(source, Math.min(lineEnd, lineStart + firstColumn));
  const end = wholeCharacterEnd(source, Math.min(lineEnd, start + columns), lineEnd);
  let painted = start;
  // Each range takes three numbers: start, end and an index into the classes.
  for (let span = firstSpanEndingAfter(spans, start); span < spans.length && spans[span]! < end; span += 3) {
    const from = Math.max(spans[span]!, start);
    const to = Math.min(spans[span + 1]!, end);
    target.append(
      source.slice(painted, from),
      element('span', { class: classes[spans[span + 2]!] }, source.slice(from, to)),
    );
    // Text between two ranges has no colour, and the next turn adds it from here.
    painted = to;
    yield;
  }
  // Adds what follows the last range. An empty window gets a non-breaking space, so the element
  // still holds a character.
  target.append(source.slice(painted, end) || (end === start ? '\u00a0' : ''));
  yield;
}

/** The index of the first triple whose range ends after an offset. Spans are in text order and never overlap. */
function firstSpanEndingAfter(spans: Uint32Array, offset: number): number {
  // Counts triples, not array places. With ranges 0-5 and 6-8, offset 5 gives triple 1 and so
  // array index 3, because an end equal to the offset does not count as after it.
  let low = 0;
  let high = spans.length / 3;
  while (low < high) {
    const middle = (low + high) >> 1;
    if (spans[middle * 3 + 1]! <= offset) low = middle + 1;
    else high = middle;
  }
  return low * 3;
}

function wholeCharacterStart(source: string, offset: number): number {
  return isLowSurrogate(source.charCodeAt(offset)) && isHighSurrogate(source.charCodeAt(offset - 1))
    ? offset - 1
    : offset;
}

function wholeCharacterEnd(source: string, offset: number, lineEnd: number): number {
  // The line's end is never passed, even if its last unit is a lone high surrogate.
  return offset < lineEnd && isHighSurrogate(source.charCodeAt(offset - 1)) ? offset + 1 : offset;
}

function isHighSurrogate(unit: number): boolean {
  return unit >= 0xd800 && unit <= 0xdbff;
}

function isLowSurrogate(unit: number): boolean {
  return unit >= 0xdc00 && unit <= 0xdfff;
}
