/** The decoder's lists, taken whole or not at all, and built afresh: its page has parsed a stranger's file. */
import {
  PLUGIN_DECODER_DOCUMENT_LIMITS as LIMITS,
  PLUGIN_DECODER_PDF_LIMITS,
} from '#contracts/plugin-api/decoder/limits.ts';
import {
  isSafePdfUrl,
  type PdfLink,
  type PdfOutlineNode,
  type PdfTextItem,
} from '#contracts/plugin-api/decoder/records.ts';
import {
  isNumber,
  isString,
  isWholeNumber,
  membersOf,
} from '#contracts/plugin-api/workers/argument-primitives/primitives.ts';
import { listOf } from '#contracts/plugin-api/workers/argument-primitives/shapes.ts';

const isText = (value: unknown): value is string => isString(value, PLUGIN_DECODER_PDF_LIMITS.maxTextLength);
const isTransform = listOf(isNumber, 6, 6);
const isRectangle = listOf(isNumber, 4, 4);

function parsed(bytes: Uint8Array): unknown {
  try {
    return JSON.parse(new TextDecoder('utf-8', { fatal: true }).decode(bytes));
  } catch {
    return null;
  }
}

function readList<Item>(
  list: unknown,
  max: number,
  read: (entry: Readonly<Record<string, unknown>>) => Item | null,
): Item[] | null {
  if (!Array.isArray(list) || list.length > max) return null;
  const items: Item[] = [];
  for (const entry of list) {
    const item = read(membersOf(entry));
    if (item === null) return null;
    items.push(item);
  }
  return items;
}

export function pdfTextItems(bytes: Uint8Array): PdfTextItem[] | null {
  return readList(parsed(bytes), LIMITS.maxTextItems, ({ str, transform }) =>
    isText(str) && isTransform(transform) ? { str, transform: [...transform] } : null,
  );
}

export function pdfLinkItems(bytes: Uint8Array): PdfLink[] | null {
  return readList<PdfLink>(parsed(bytes), LIMITS.maxLinks, ({ rect, url, pageIndex, title }) => {
    const target = url === undefined ? isWholeNumber(pageIndex) && { pageIndex } : isSafePdfUrl(url) && { url };
    const named = title === undefined ? {} : isText(title) && { title };
    return target && named && isRectangle(rect) ? { rect: [...rect], ...target, ...named } : null;
  });
}

export function pdfOutlineTree(bytes: Uint8Array): PdfOutlineNode[] | null {
  let count = 0;
  const walk = (list: unknown, depth: number): PdfOutlineNode[] | null =>
    depth > LIMITS.maxOutlineDepth
      ? null
      : readList<PdfOutlineNode>(list, LIMITS.maxOutlineNodes, ({ title, url, pageIndex, items: children = [] }) => {
          count += 1;
          const address = url === undefined ? {} : isSafePdfUrl(url) && { url };
          const page = pageIndex === undefined ? {} : isWholeNumber(pageIndex) && { pageIndex };
          if (count > LIMITS.maxOutlineNodes || !isText(title) || !address || !page) return null;
          const items = walk(children, depth + 1);
          return items && { title, ...address, ...page, items };
        });
  return walk(parsed(bytes), 0);
}
