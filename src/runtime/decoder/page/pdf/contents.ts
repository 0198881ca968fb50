/** What a document says: text, links, outline and metadata. The lists travel as JSON. */
import type { PDFDocumentProxy } from 'pdfjs-dist';
import { PLUGIN_DECODER_PDF_LIMITS as LIMITS } from '#contracts/plugin-api/decoder/limits.ts';
import {
  isSafePdfUrl,
  type PdfLink,
  type PdfOutlineNode,
  type PdfTarget,
} from '#contracts/plugin-api/decoder/records.ts';
import { NO_BYTES } from '#contracts/plugin-api/utility/program.ts';
import { MAX_PLUGIN_UTILITY_FACT_LENGTH, type UtilityAnswer } from '#contracts/plugin-api/utility/protocol.ts';
import { isWholeNumber, membersOf } from '#contracts/plugin-api/workers/argument-primitives/primitives.ts';
import type { TaskOptions } from '../../stores.ts';
import { overLimit } from '../images/raster.ts';
import { loadPage, type OpenDocument } from './documents.ts';

/**
 * Lists leave as UTF-8 bytes, so the lengths counted against a limit are those of the encoded
 * JSON, not of the characters.
 */
function encoded(list: readonly unknown[]): Uint8Array {
  return new TextEncoder().encode(JSON.stringify(list));
}

/** JSON has no form for the others, and the host would refuse the whole list. */
function finiteNumbers(values: readonly unknown[], count: number): number[] {
  // Bad values become 0 in place, so the others keep their positions: [3, NaN] gives [3, 0]. A
  // list shorter than `count` is not filled up.
  return values.slice(0, count).map((value) => (Number.isFinite(Number(value)) ? Number(value) : 0));
}

export async function pdfText(open: OpenDocument, options: TaskOptions): Promise<UtilityAnswer> {
  const content = await (await loadPage(open, options['page'])).getTextContent();
  // The text content also holds markers for marked content, which have no `str`. They are dropped
  // before the items are counted.
  const texts = content.items.filter((item) => 'str' in item);
  if (texts.length > LIMITS.maxTextItems) throw overLimit('A page has too many text items');
  const bytes = encoded(
    texts.map(({ str, transform }) => ({
      str: str.slice(0, LIMITS.maxTextLength),
      transform: finiteNumbers(transform, 6),
    })),
  );
  // The total belongs to the open document and grows with each call, also when the same page is
  // read twice. It is raised before the test, so once it is over the limit, further text calls on
  // this document fail as well.
  open.textBytes += bytes.length;
  if (open.textBytes > LIMITS.maxTextBytes) throw overLimit('The document text is over the extraction limit');
  return { facts: { items: texts.length }, bytes };
}

/**
 * Finds the zero-based page of a destination. A name is first looked up; the explicit form is an
 * array whose first entry is a page reference or a page index. Anything else gives null.
 */
async function destinationPage(document: PDFDocumentProxy, destination: unknown): Promise<number | null> {
  try {
    const explicit = typeof destination === 'string' ? await document.getDestination(destination) : destination;
    const first: unknown = Array.isArray(explicit) ? explicit[0] : null;
    if (typeof first === 'object' && first !== null)
      return await document.getPageIndex(first as { num: number; gen: number });
    return isWholeNumber(first) ? first : null;
  } catch {
    // A broken destination costs its own target, not the whole list of links or outline nodes.
    return null;
  }
}

/**
 * An accepted address wins over a destination. A refused one is not passed on, and the destination
 * is tried in its place.
 */
async function targetOf(document: PDFDocumentProxy, url: unknown, destination: unknown): Promise<PdfTarget | null> {
  if (isSafePdfUrl(url)) return { url };
  const pageIndex = await destinationPage(document, destination);
  return pageIndex === null ? null : { pageIndex };
}

export async function pdfLinks(open: OpenDocument, options: TaskOptions): Promise<UtilityAnswer> {
  const annotations: unknown[] = await (await loadPage(open, options['page'])).getAnnotations({ intent: 'display' });
  const links: PdfLink[] = [];
  for (const { subtype, rect, newWindow, url, dest, title } of annotations.map(membersOf)) {
    // The limit counts links that were kept, not annotations that were seen. A fuller page is cut
    // short here and does not fail, unlike one with too many text items.
    if (links.length === LIMITS.maxLinksPerPage) break;
    // An annotation with a boolean `newWindow` is passed over before its target is looked up.
    if (subtype !== 'Link' || !Array.isArray(rect) || typeof newWindow === 'boolean') continue;
    const target = await targetOf(open.document, url, dest);
    // False when there is no title, and spreading false adds no member.
    const named = typeof title === 'string' && { title: title.slice(0, LIMITS.maxTitleLength) };
    if (target) links.push({ rect: finiteNumbers(rect, 4), ...target, ...named });
  }
  return { facts: { links: links.length }, bytes: encoded(links) };
}

export async function pdfOutline({ document }: OpenDocument): Promise<UtilityAnswer> {
  let nodes = 0;
  // Walks depth first. `nodes` is shared by all levels, so the node limit holds for the whole
  // tree. The top level has depth 0: with a depth limit of 2, three levels are kept and the items
  // below them become empty lists.
  async function walk(list: unknown, depth: number): Promise<PdfOutlineNode[]> {
    const walked: PdfOutlineNode[] = [];
    for (const { title, url, dest, items } of Array.isArray(list) ? list.map(membersOf) : []) {
      if (nodes === LIMITS.maxOutlineNodes) break;
      // Counted before its children are walked, so a parent takes its place in the budget ahead of
      // them.
      nodes += 1;
      // A node without a target keeps its title and its children, because a null spreads to
      // nothing.
      walked.push({
        title: typeof title === 'string' ? title.slice(0, LIMITS.maxTitleLength) : '',
        ...(await targetOf(document, url, dest)),
        items: depth < LIMITS.maxOutlineDepth ? await walk(items, depth + 1) : [],
      });
    }
    return walked;
  }
  // The walk must end before `nodes` is read for the facts. A document without an outline gives an
  // empty list and 0.
  const bytes = encoded(await walk(await document.getOutline(), 0));
  return { facts: { nodes }, bytes };
}

export async function pdfMetadata({ document }: OpenDocument): Promise<UtilityAnswer> {
  // Each call catches its own failure, so a document with unreadable metadata can still tell its
  // permissions, and the reverse.
  const [metadata, permissions] = await Promise.all([
    document.getMetadata().catch(() => null),
    document.getPermissions().catch(() => null),
  ]);
  // -1 says that no permissions were given, or that they could not be read; 0 is an empty set.
  const facts: Record<string, string | number> = { permissions: permissions?.size ?? -1 };
  for (const name of ['Title', 'Author', 'Subject']) {
    const text = membersOf(metadata?.info)[name];
    // A missing or empty entry is left out of the facts, and a long one is cut to the length a
    // fact may have.
    if (typeof text === 'string' && text !== '') facts[name] = text.slice(0, MAX_PLUGIN_UTILITY_FACT_LENGTH);
  }
  return { facts, bytes: NO_BYTES };
}
