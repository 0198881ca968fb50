/*
 * Checks the way from a language server's raw answer to what readers see: the normalized tree, its
 * keys and flat rows, the lookup around a place or line, and the cache. Step generators are run to
 * their end with `finishSteps`, so the tests of the tree and the lookup are synchronous. Most
 * cache tests get their world from `start`, where a test clock and promises settled by hand decide
 * the order of edits, requests and answers. Trees are compared as short strings.
 */
import { describe, expect, onTestFinished, test, vi } from 'vitest';
import { comparePositions, type LspPosition } from '#contracts/shared/lsp/protocol.ts';
import { finishSteps } from '#core/shared/lifecycle/steps.ts';
import { createTestClock } from '#core/shared/lifecycle/testing.ts';
import { isCurrentServerSnapshot, type DocumentSymbolNode, type SymbolTree } from './contract.ts';
import { flattenDocumentSymbolSteps, normalizeDocumentSymbolSteps, symbolKeySteps } from './document-symbols.ts';
import { MAX_DOCUMENT_SYMBOLS, MAX_SYMBOL_DEPTH, SYMBOL_REFRESH_DELAY_MS } from './limits.ts';
import { DocumentSymbolCache } from './symbol-cache.ts';
import { symbolChainAt, symbolChainForLine } from './symbol-lookup.ts';

/**
 * The end lies at character 1, so a range on a single line, such as `lines(6, 6)`, isn't empty.
 */
const lines = (from: number, to: number) => ({ start: { line: from, character: 0 }, end: { line: to, character: 1 } });

function symbol(name: string, from: number, to: number, ...children: DocumentSymbolNode[]): DocumentSymbolNode {
  return { name, detail: '', kind: 6, range: lines(from, to), selectionRange: lines(from, from), children };
}

/**
 * The flat shape of an answer: it has no children, so nesting has to come from the ranges.
 */
const located = (name: string, from: number, to: number) => ({ name, kind: 6, location: { range: lines(from, to) } });
const normalize = (answer: unknown): SymbolTree => finishSteps(normalizeDocumentSymbolSteps(answer));
/**
 * Children stand in brackets behind their parent: `b` with `x` and `y` gives `b(x y)`.
 */
const drawn = (tree: SymbolTree): string =>
  tree.map(({ name, children }) => (children.length > 0 ? `${name}(${drawn(children)})` : name)).join(' ');
/**
 * Follows only the first node of each level, so it fits trees whose first branch is the deepest.
 */
const depthOf = ([node]: SymbolTree): number => (node ? 1 + depthOf(node.children) : 0);

describe('the tree of an answer', () => {
  test.each([
    ['is sorted', [symbol('b', 5, 9, symbol('y', 8, 8), symbol('x', 6, 6)), symbol('a', 0, 1)], 'a b(x y)'],
    ['nests by ranges', [located('c', 10, 11), located('b', 2, 9), located('a', 0, 9)], 'a(b) c'],
    ['drops what is broken', [null, { name: 'a' }, symbol(' ', 0, 1), { name: 'b\n c', range: lines(0, 1) }], 'b c'],
    ['is empty without a list', { name: 'a' }, ''],
  ])('%s', (_name, answer, tree) => expect(drawn(normalize(answer))).toBe(tree));

  test('turns a range round, and is bounded in size and depth', () => {
    const { start, end } = lines(1, 4);
    // The entry has no selection range, so the range, once turned round, has to serve as that too.
    expect(normalize([{ name: 'a', range: { start: end, end: start } }])[0]?.selectionRange).toEqual({ start, end });
    const many = Array.from({ length: MAX_DOCUMENT_SYMBOLS }, (_, line) => symbol('x', line, line));
    // The parent `a` takes one place of the limit itself. One of its children therefore falls out,
    // and nothing is left for `b`.
    const [first, ...others] = normalize([{ ...symbol('a', 0, 1), children: many }, symbol('b', 2, 3)]);
    expect([first?.children.length, others]).toEqual([MAX_DOCUMENT_SYMBOLS - 1, []]);
    let deep = symbol('x', 0, 1);
    for (let level = 0; level < 10_000; level++) deep = symbol('x', 0, 1, deep);
    expect(depthOf(normalize([deep]))).toBe(MAX_SYMBOL_DEPTH);
    // Each range begins a line later and ends at the same place, so each lies within the one
    // before. The one symbol too many for the depth isn't lost: it shows as a second root.
    const lifted = normalize(Array.from({ length: MAX_SYMBOL_DEPTH + 1 }, (_, line) => located('x', line, 99)));
    expect([lifted.length, depthOf(lifted)]).toEqual([2, MAX_SYMBOL_DEPTH]);
  });

  test('has keys that tell namesakes apart, and flattens in the order of the answer', () => {
    const tree = [symbol('B', 5, 9, symbol('m', 6, 6), symbol('m', 7, 7)), symbol('A', 0, 1)];
    // A key is the parent's key with kind and name added, and the second `m` gets `#1`. This tree
    // isn't normalized, so `B` stays before `A`.
    expect([...finishSteps(symbolKeySteps(tree)).values()]).toEqual(['/6:B', '/6:B/6:m', '/6:B/6:m#1', '/6:A']);
    const rows = (answer: unknown) =>
      finishSteps(flattenDocumentSymbolSteps(answer)).map((row) => row.name + row.depth);
    expect(rows(tree)).toEqual(['B0', 'm1', 'm1', 'A0']);
    // `m` comes before its container and still gets depth 1, while the rows keep the order of the
    // answer.
    expect(rows([{ ...located('m', 1, 1), containerName: 'A' }, located('A', 0, 2)])).toEqual(['m1', 'A0']);
  });
});

test('looking up a place or a line finds what a plain search finds, also among symbols that overlap', () => {
  let seed = 7;
  // The fixed seed makes each run ask the same questions. The first call is `below(9)`: the state
  // becomes 7 * 48,271 = 337,897, and the remainder by 9 is 1, so the first tree is made from one
  // root entry.
  const below = (limit: number): number => (seed = (seed * 48_271) % 2_147_483_647) % limit;
  // Only 24 places exist, so shared boundaries and overlaps, the hard cases of the lookup, come up
  // often.
  const place = (): LspPosition => ({ line: below(8), character: below(3) });
  const entries = (depth: number): unknown[] =>
    Array.from({ length: depth < 3 ? below(9) : 0 }, () => ({
      name: String(seed),
      range: { start: place(), end: place() },
      children: entries(depth + 1),
    }));
  // The first sibling that holds the place wins, even if a later one fits more closely, and the
  // search goes on only among its children. The binary search has to keep this rule.
  const search = (tree: SymbolTree, holds: (node: DocumentSymbolNode) => boolean): string[] => {
    const node = tree.find(holds);
    return node ? [node.name, ...search(node.children, holds)] : [];
  };
  for (let round = 0; round < 60; round++) {
    const tree = normalize(entries(0));
    for (let question = 0; question < 30; question++) {
      const at = place();
      expect(symbolChainAt(tree, at).map(({ name }) => name)).toEqual(
        search(tree, ({ range }) => comparePositions(range.start, at) <= 0 && comparePositions(at, range.end) <= 0),
      );
      expect(symbolChainForLine(tree, at.line).map(({ name }) => name)).toEqual(
        search(tree, ({ range }) => range.start.line < at.line && at.line <= range.end.line),
      );
    }
  }
});

describe('the cache', () => {
  function start() {
    const clock = createTestClock();
    const requests: PromiseWithResolvers<unknown>[] = [];
    const world = { hasServer: true, headings: null as SymbolTree | null };
    const cache = new DocumentSymbolCache({
      clock,
      hasLanguageServer: () => world.hasServer,
      // `push` returns the new length, so one less is the index of the promise just added. Tests
      // settle requests by that index.
      requestSymbols: () => requests[requests.push(Promise.withResolvers()) - 1]!.promise,
      *syntaxSymbolSteps() {
        // Read before the pause: a change made while the steps are under way shows only in the
        // next run.
        const { headings } = world;
        yield;
        return headings;
      },
    });
    onTestFinished(() => cache.dispose());
    const shown = (): string => {
      // Reading has an effect: the first snapshot of a tab makes the cache ask. Some tests call
      // `shown()` for that alone.
      const { status, symbols, syntactic } = cache.snapshot('tab');
      return `${status}${syntactic ? ' syntax' : ''}: ${drawn(symbols)}`;
    };
    const answer = async (index: number, value: unknown): Promise<void> => {
      await vi.waitUntil(() => requests[index]);
      if (value instanceof Error) requests[index]!.reject(value);
      else requests[index]!.resolve(value);
      await clock.advance(0);
    };
    // The change is reported before the clock moves, so the full delay passes after it and the
    // refresh falls due.
    const edit = (): Promise<void> => (cache.documentChanged('tab'), clock.advance(SYMBOL_REFRESH_DELAY_MS));
    return { cache, clock, requests, world, shown, answer, edit };
  }

  test('asks once for all readers, again when the typing pauses, and drops answers to older texts', async () => {
    const { cache, clock, requests, shown, answer } = start();
    expect([shown(), shown()]).toEqual(['loading: ', 'loading: ']);
    void cache.refresh('tab');
    await clock.advance(0);
    for (let key = 0; key < 3; key++) {
      cache.documentChanged('tab');
      // One millisecond short of the delay, so each further change starts the wait anew and no
      // request goes out.
      await clock.advance(SYMBOL_REFRESH_DELAY_MS - 1);
    }
    await answer(0, [symbol('old', 0, 1)]);
    expect([requests.length, shown()]).toEqual([1, 'loading: ']);
    await clock.advance(1);
    await answer(1, [symbol('new', 0, 1)]);
    await expect.poll(shown).toBe('ready: new');
    expect(isCurrentServerSnapshot(cache.snapshot('tab'))).toBe(true);
    cache.documentChanged('tab');
    expect(isCurrentServerSnapshot(cache.snapshot('tab'))).toBe(false);
  });

  test("takes the grammar's symbols until a server answers, and again once there is no server", async () => {
    const { cache, world, shown, answer, edit } = start();
    shown();
    await answer(0, new Error('no such program'));
    await expect.poll(shown).toBe('unavailable: ');
    world.headings = [symbol('heading', 0, 1)];
    cache.syntaxChanged('tab');
    await expect.poll(shown).toBe('ready syntax: heading');
    await edit();
    await answer(1, [symbol('server', 0, 1)]);
    await edit();
    // An answer of null doesn't wipe out the symbols that the server gave before.
    await answer(2, null);
    expect(shown()).toBe('ready: server');
    world.hasServer = false;
    await edit();
    await expect.poll(shown).toBe('ready syntax: heading');
  });

  test('asks anew after a reset, and says nothing of a tab that was closed', async () => {
    const { cache, clock, shown, answer, edit } = start();
    const told: string[] = [];
    cache.subscribe((tabId) => told.push(tabId));
    shown();
    await clock.advance(0);
    finishSteps(cache.invalidateAllSteps());
    await answer(0, [symbol('old', 0, 1)]);
    await clock.advance(SYMBOL_REFRESH_DELAY_MS);
    await answer(1, []);
    await expect.poll(shown).toBe('ready: ');
    await edit();
    // The third request is still open here, and its answer must not bring the tab back.
    cache.forget('tab');
    await answer(2, [symbol('late', 0, 1)]);
    // One notice for the whole course: neither the outdated answer nor the late one may add
    // another.
    expect(told).toEqual(['tab']);
  });

  test('reads a plain source at once', () => {
    const cache = new DocumentSymbolCache({
      clock: createTestClock(),
      hasLanguageServer: () => false,
      requestSymbols: async () => null,
      syntaxSymbols: () => [symbol('heading', 0, 1)],
    });
    expect(cache.snapshot('tab')).toMatchObject({ status: 'ready', syntactic: true, symbols: [{ name: 'heading' }] });
  });
});
