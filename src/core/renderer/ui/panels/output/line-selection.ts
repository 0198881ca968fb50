import type { OutputLines } from './output-lines.ts';

/** One end of the selection: a place in the text of a line. */
interface Place {
  readonly line: number;
  readonly character: number;
}

/** The numbers of the lines in which the person's selection begins and ends: they must stay in the page. */
export function selectedLines(body: HTMLElement): readonly number[] {
  const ends = selectionEnds(body);
  return ends ? [ends[0].line, ends[1].line] : [];
}

/** The selected text, with the lines between its ends that are not in the page; undefined without a selection. */
export function selectedText(body: HTMLElement, lines: OutputLines): string | undefined {
  const ends = selectionEnds(body);
  if (!ends) return undefined;
  const [start, end] = ends;
  const texts: string[] = [];
  for (let number = start.line; number <= end.line; number += 1) {
    const text = lines.textAt(number);
    const from = number === start.line ? start.character : 0;
    texts.push(number === end.line ? text.slice(from, end.character) : text.slice(from));
  }
  return texts.join('\n');
}

function selectionEnds(body: HTMLElement): readonly [Place, Place] | undefined {
  const selection = document.getSelection();
  if (!selection || selection.isCollapsed || selection.rangeCount === 0) return undefined;
  const range = selection.getRangeAt(0);
  const start = placeOf(body, range.startContainer, range.startOffset);
  const end = placeOf(body, range.endContainer, range.endOffset);
  return start && end ? [start, end] : undefined;
}

function placeOf(body: HTMLElement, node: Node, offset: number): Place | undefined {
  const el = node instanceof Element ? node : node.parentElement;
  const row = el?.closest<HTMLElement>('[data-line]');
  if (!row || !body.contains(row)) return undefined;
  const isText = node.nodeType === Node.TEXT_NODE;
  const character = isText || offset === 0 ? offset : (row.textContent?.length ?? 0);
  return { line: Number(row.dataset['line']), character };
}
