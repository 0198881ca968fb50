/*
 * Loads call and type hierarchies one level at a time and turns the untyped answers into nodes. A
 * session keeps the promise of each level that was asked for, and a queue for each direction.
 * expand answers from those promises or puts a request at the end of the queue. The document and
 * the cache are checked before and after the request, so an answer for a replaced session or
 * another document is rejected instead of shown.
 */
import { isPlainRecord } from '#contracts/shared/channels/checks.ts';
import { hierarchyItem, type LspHierarchyItem } from '#contracts/shared/lsp/items.ts';
import type { LspMethod } from '#contracts/shared/lsp/methods.ts';
import { admittedEntries, lspRange } from '#contracts/shared/lsp/protocol.ts';
import type { LspDocument, LspRequestParams } from '#contracts/shared/lsp/records.ts';
import { pathOfFileUri } from '#core/shared/files/file-uri.ts';
import { pathComparison } from '#core/shared/platform/path-comparison.ts';
import { cancellation } from '../failures.ts';
import { MAX_HIERARCHY_ITEMS } from '../limits.ts';
import type { LspLocation } from '../locations.ts';
import { isSameDocument } from '../symbol-navigation.ts';

export type HierarchyKind = 'call' | 'type';
export type HierarchyDirection = 'incoming' | 'outgoing' | 'subtypes' | 'supertypes';

/** The first of each kind is its default. */
export const HIERARCHY_DIRECTIONS: Readonly<Record<HierarchyKind, readonly HierarchyDirection[]>> = {
  call: ['incoming', 'outgoing'],
  type: ['subtypes', 'supertypes'],
};

const EXPAND_METHOD: Readonly<Record<HierarchyDirection, LspMethod>> = {
  incoming: 'callHierarchy/incomingCalls',
  outgoing: 'callHierarchy/outgoingCalls',
  subtypes: 'typeHierarchy/subtypes',
  supertypes: 'typeHierarchy/supertypes',
};

export interface HierarchyNode {
  readonly item: LspHierarchyItem;
  /**
   * Null when the item's URI gives no file path. The tree then shows the URI and can't open the
   * item.
   */
  readonly filePath: string | null;
  /** Of a caller: where it calls. */
  readonly locations?: readonly LspLocation[];
}

export interface HierarchySession {
  readonly kind: HierarchyKind;
  readonly roots: readonly HierarchyNode[];
  /**
   * What the pane has on screen. expand takes its direction as an argument and doesn't read this
   * one.
   */
  direction: HierarchyDirection;
  /** Makes every expansion on its way stale, and forgets those that are known. */
  invalidate(): void;
  expand(parent: HierarchyNode, towards: HierarchyDirection): Promise<readonly HierarchyNode[]>;
  /** A new session for the same name in today's text. */
  rerun?: () => Promise<HierarchySession>;
}

export interface HierarchySessionPorts {
  readonly platform: string;
  /** The document in which the hierarchy was asked for, as it is now. */
  document(): LspDocument | null;
  unavailable(): Error;
  request(params: LspRequestParams): Promise<unknown>;
}

/** The same whenever one symbol is reached again. */
export function nodeKey({ item: { uri, name, selectionRange } }: HierarchyNode): string {
  // The NUL keeps the parts apart, so a URI and a name can't run together into the key of another
  // pair.
  return [uri, name, selectionRange.start.line, selectionRange.start.character].join('\0');
}

export function hierarchyNode(value: unknown, platform: string): HierarchyNode | null {
  const item = hierarchyItem(value);
  return item && { item, filePath: pathOfFileUri(item.uri, platform) };
}

export function hierarchyChildren(direction: HierarchyDirection, answer: unknown, platform: string): HierarchyNode[] {
  return admittedEntries(answer, MAX_HIERARCHY_ITEMS, (entry) => {
    if (!isPlainRecord(entry)) return null;
    // Type levels list the items themselves, while calls wrap them in "from" or "to". The ranges
    // of an outgoing call lie in the caller's document, not in this node's, so they are left out;
    // those of an incoming call do belong to the node and get its URI.
    if (direction !== 'incoming') return hierarchyNode(direction === 'outgoing' ? entry['to'] : entry, platform);
    const node = hierarchyNode(entry['from'], platform);
    const ranges = admittedEntries(entry['fromRanges'], MAX_HIERARCHY_ITEMS, lspRange);
    return node && { ...node, locations: ranges.map((range) => ({ uri: node.item.uri, range })) };
  });
}

/** Levels are asked for once each, and one at a time in each direction: the host would let one cancel the other. */
export function createHierarchySession(
  ports: HierarchySessionPorts,
  kind: HierarchyKind,
  roots: readonly HierarchyNode[],
  direction = HIERARCHY_DIRECTIONS[kind][0]!,
): HierarchySession {
  const origin = ports.document();
  // The last request of each direction. invalidate leaves these alone, so new requests still wait
  // behind stale ones.
  const tails = new Map<HierarchyDirection, Promise<unknown>>();
  // Keyed by the item object, not by nodeKey: the same symbol in two answers is loaded twice.
  let cache = new WeakMap<LspHierarchyItem, Map<HierarchyDirection, Promise<HierarchyNode[]>>>();

  const currentDocument = (): LspDocument => {
    const document = ports.document();
    if (!document || !isSameDocument(pathComparison(ports.platform), origin, document)) throw ports.unavailable();
    return document;
  };
  return {
    kind,
    roots,
    direction,
    invalidate() {
      cache = new WeakMap();
    },
    async expand({ item }, towards) {
      if (!HIERARCHY_DIRECTIONS[kind].includes(towards)) return [];
      // Checked before the cache is read, so a known level isn't answered either once the document
      // is another one.
      currentDocument();
      // invalidate puts in a new map, so comparing the maps later shows whether this expansion is
      // stale.
      const ownCache = cache;
      const ofItem = cache.get(item) ?? new Map<HierarchyDirection, Promise<HierarchyNode[]>>();
      const known = ofItem.get(towards);
      if (known) return known;
      const check = (): LspDocument => {
        if (cache !== ownCache) throw cancellation('Hierarchy replaced');
        return currentDocument();
      };
      // Opening A and then B in one direction sends the request for B after A has answered or
      // failed. The check therefore runs when the turn comes, and again when the answer is there.
      const step = Promise.resolve(tails.get(towards)).then(async () => {
        const answer = await ports.request({ document: check(), method: EXPAND_METHOD[towards], item });
        check();
        return hierarchyChildren(towards, answer, ports.platform);
      });
      // Stored before anything is awaited, so a second call for the same level meanwhile shares
      // this promise.
      cache.set(item, ofItem.set(towards, step));
      // A failed level is forgotten, so that it can be asked for again. Catching the error here
      // also keeps it from failing the next request in the queue, while the caller still gets it
      // from step.
      tails.set(
        towards,
        step.catch(() => ofItem.delete(towards)),
      );
      return step;
    },
  };
}
