/*
 * Runs the semantic index on real files and real storage, with a provider and a language server
 * that are mocks. Texts become vectors by which of four words they contain, so each similarity can
 * be worked out by hand. The helper project() shares its folders, mocks and list of states among
 * all indexes it creates; a second create() thus acts like a restart on the same data. Tests
 * mostly refresh first, then change a file, a mock or the consent, and look at what a search still
 * answers.
 */
import { mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { IDE_INTELLIGENCE_LIMITS } from '#contracts/shared/intelligence/limits.ts';
import type { IntelligenceSymbol, SemanticIndexState } from '#contracts/shared/intelligence/semantic-index.ts';
import { bundled } from '#test/bundled.ts';
import { temporaryFolder } from '../../filesystem/testing/temporary-folder.ts';
import type { EmbeddingProvider } from './embedding-provider.ts';
import { createIndexStorage } from './index-storage.ts';
import type { LspIndexPort } from './lsp-index-port.ts';
import { SemanticIndex, type SemanticIndexPorts } from './semantic-index.ts';

/**
 * The order gives the places in the vector: a text with "draw" becomes [0, 0, 1, 0], one with
 * "save" and "mail" [1, 0, 0, 1], and one with none of the words all zeros.
 */
const WORDS = ['save', 'parse', 'draw', 'mail'];
/** One number for each word of the vocabulary. */
const vectorOf = (text: string): number[] => WORDS.map((word) => (text.includes(word) ? 1 : 0));

/** Functions stand alone on their lines, as "function name() …". */
function symbolsOf(filePath: string, text: string, revision: string): IntelligenceSymbol[] {
  // A line without a function gives no symbol. The range spans the whole line, so the words in the
  // body belong to the symbol.
  return text.split('\n').flatMap((line, index) => {
    const name = /function (\w+)/.exec(line)?.[1];
    if (!name) return [];
    const range = { start: { line: index, character: 0 }, end: { line: index, character: line.length } };
    return [{ filePath, name, kind: 12, range, revision }];
  });
}

/**
 * The options are spread last into the ports, so a test can replace any of them. The provider is
 * one object for all indexes, and changes to it reach those already made.
 */
function project(files: Readonly<Record<string, string>>, options: Partial<SemanticIndexPorts> = {}) {
  const root = temporaryFolder();
  const dataDirectory = options.dataDirectory ?? temporaryFolder();
  const write = (name: string, text: string): void => writeFileSync(path.join(root, name), text);
  for (const [name, text] of Object.entries(files)) write(name, text);
  const provider: EmbeddingProvider = {
    id: 'test',
    dimensions: WORDS.length,
    location: 'local',
    embed: vi.fn(async (texts: readonly string[]) => texts.map(vectorOf)),
  };
  // Gathers each state that is reported, in order; a repeated equal state doesn't show up here.
  const states: SemanticIndexState[] = [];
  const symbols: LspIndexPort = {
    beginSymbols: vi.fn(),
    symbols: vi.fn(async (filePath, text, revision) => symbolsOf(filePath, text, revision)),
    confirm: vi.fn(async () => true),
  };
  const create = (): SemanticIndex => {
    const index = new SemanticIndex({
      root,
      dataDirectory,
      maxBytes: 1024 * 1024,
      provider: () => provider,
      externalConsent: () => false,
      changed: (state) => states.push(state),
      authorize: path.resolve,
      // Lists the folder on each call, so files added or removed later count in the next refresh.
      listFiles: async () => readdirSync(root).map((name) => path.join(root, name)),
      symbols,
      confirm: (...given) => symbols.confirm(...given),
      storage: createIndexStorage(bundled(new URL('index-document.worker.ts', import.meta.url))),
      ...options,
    });
    // A test may have disposed its index already; a second time only waits.
    onTestFinished(() => index.dispose());
    return index;
  };
  // Keeps the order of the matches, with the closest first.
  const found = async (index: SemanticIndex, query: string): Promise<string[]> =>
    (await index.search(query, new AbortController().signal)).matches.map(({ symbol }) => symbol.name);
  return { root, dataDirectory, write, provider, states, symbols, create, found };
}

/**
 * Each function has one word of the vocabulary, so two of them are either equal in direction or
 * have nothing in common.
 */
const FILES = {
  'a.ts': 'function keep() { save }\nfunction read() { parse }',
  'b.ts': 'function paint() { draw }',
};

test('code is found by what it does, and unchanged files keep their vectors over a restart', async () => {
  const { create, found, provider, states, write, symbols } = project(FILES);
  const index = create();
  await index.refresh();
  expect(states.at(-1)).toEqual({ kind: 'ready', files: 2, symbols: 3, truncated: false });
  // Only the first place is checked. A search sets no lowest score, so symbols with similarity 0
  // can follow.
  expect((await found(index, 'where do we save?'))[0]).toBe('keep');
  const { matches } = await index.search('draw', new AbortController().signal);
  // Query and function both give [0, 0, 1, 0], whose product is 1.
  expect(matches[0]!.explanation).toBe('paint: semantic similarity 100%; location confirmed by language server');

  // Without a refresh the index still has the old function, but the file no longer fits the
  // revision kept with it.
  write('b.ts', 'function send() { mail }');
  expect(await found(index, 'draw')).not.toContain('paint');
  await index.dispose();

  // Forgets the calls of the first index, so that those below belong to the restart alone.
  vi.mocked(symbols.symbols).mockClear();
  const again = create();
  await again.refresh();
  // The vectors of the other file came from storage; only the changed one had to be read again.
  expect(vi.mocked(symbols.symbols).mock.calls.map(([file]) => path.basename(file))).toEqual(['b.ts']);
  vi.mocked(provider.embed).mockClear();
  expect((await found(again, 'mail'))[0]).toBe('send');
  // This one call is for the query itself.
  expect(provider.embed).toHaveBeenCalledTimes(1);
});

test('a symbol that no server confirms, and a file that is gone or far too long now, are left out', async () => {
  const { create, found, root, symbols, write } = project({ ...FILES, 'c.ts': 'function send() { mail }' });
  const index = create();
  await index.refresh();
  // Three symbols drop out for three reasons: no confirmation, a missing file, and a file one byte
  // over the limit.
  vi.mocked(symbols.confirm).mockImplementation(async ({ name }) => name !== 'keep');
  rmSync(path.join(root, 'b.ts'));
  write('c.ts', 'x'.repeat(IDE_INTELLIGENCE_LIMITS.fileBytes + 1));
  // The query has all four words, so each symbol scores the same 0.5 and none is missing for its
  // rank.
  expect(await found(index, 'save parse draw mail')).toEqual(['read']);
});

test('while changed files are read, the others are found as before', async () => {
  const { create, found, provider, states, write } = project(FILES);
  const index = create();
  await index.refresh();
  // The first refresh did report that it was building, which must not count below.
  states.length = 0;
  write('b.ts', 'function send() { mail }');
  // Holds the second refresh in the middle of its embedding until the test lets it go on. The mock
  // gives this promise once, so the query of the search gets an ordinary answer.
  const embedding = Promise.withResolvers<number[][]>();
  vi.mocked(provider.embed).mockReturnValueOnce(embedding.promise);
  const refreshed = index.refresh();
  // The first call came from the first refresh. With the second one the pass is known to be
  // waiting, so the search really runs beside it.
  await vi.waitFor(() => expect(provider.embed).toHaveBeenCalledTimes(2));
  expect(await found(index, 'save')).toContain('keep');
  embedding.resolve([vectorOf('mail')]);
  await refreshed;
  expect((await found(index, 'mail'))[0]).toBe('send');
  // An index that can still answer stays ready in the eyes of the window while it is renewed.
  expect(states.map(({ kind }) => kind)).not.toContain('building');
});

test('nothing goes to another computer before the person allows it, nor after they take it back', async () => {
  let isAllowed = false;
  const { create, provider, states, found } = project(FILES, { externalConsent: () => isAllowed });
  // The port returns this same object, so the index sees the new location.
  Object.assign(provider, { location: 'external' });
  const index = create();
  await index.refresh();
  await found(index, 'save');
  // Refresh and search both find the consent missing, but the second time the state is the same
  // and isn't told again.
  expect(states).toEqual([{ kind: 'disabled', reason: 'Project consent is required for external embeddings' }]);
  expect(provider.embed).not.toHaveBeenCalled();

  isAllowed = true;
  await index.refresh();
  expect((await found(index, 'save'))[0]).toBe('keep');
  isAllowed = false;
  expect(await found(index, 'save')).toEqual([]);
  // Taking the consent back also drops the vectors from memory, without waiting for a refresh.
  expect(index.rows).toBeNull();
});

test('a search embeds no blank and no endless text, and refuses an answer that is no vector', async () => {
  const { create, provider, found } = project(FILES);
  const index = create();
  await index.refresh();
  vi.mocked(provider.embed).mockClear();
  // The first is blank once trimmed, the second is over the limit for queries. Both end before the
  // provider is called.
  expect([await found(index, ' \n'), await found(index, 'x'.repeat(2001))]).toEqual([[], []]);
  expect(provider.embed).not.toHaveBeenCalled();
  // No vector at all, one with two numbers instead of four, and one of the right length with a
  // number that isn't finite.
  for (const answer of [[], [[1, 2]], [[1, 2, 3, Number.NaN]]]) {
    vi.mocked(provider.embed).mockResolvedValueOnce(answer);
    await expect(found(index, 'save')).rejects.toThrow('Invalid query embedding');
  }
});

test('of two quick refreshes only the second tells anything, and a failure becomes the state', async () => {
  const { create, provider, states } = project(FILES);
  const index = create();
  // The second call comes before the first has begun its pass, so the first finds itself overtaken
  // and ends without building.
  const first = index.refresh();
  await Promise.all([first, index.refresh()]);
  expect(states.filter(({ kind }) => kind === 'ready')).toHaveLength(1);
  // The new file is needed for the failure: unchanged files have their vectors, and the provider
  // would not be asked.
  vi.mocked(provider.embed).mockRejectedValue(new Error('no model'));
  writeFileSync(path.join(index.ports.root, 'c.ts'), 'function late() {}');
  // Resolves in spite of the error, which is found in the state instead.
  await index.refresh();
  expect(index.snapshot()).toEqual({ kind: 'failed', reason: 'no model' });
});

test('an index that grows over its size keeps what fits, and a damaged one is set aside', async () => {
  // This is the smallest size allowed. One of the two files fits into it, and the state says that
  // something was left out.
  const { create, dataDirectory, states, found } = project(FILES, { maxBytes: 1024 });
  const index = create();
  await index.refresh();
  expect(states.at(-1)).toMatchObject({ kind: 'ready', files: 1, truncated: true });
  const folder = path.join(dataDirectory, 'semantic-index');
  const [name = ''] = readdirSync(folder);
  expect(readFileSync(path.join(folder, name)).length).toBeLessThanOrEqual(1024);

  // The outer brace is never closed, so this can't be parsed.
  writeFileSync(path.join(folder, name), '{"schemaVersion":1,"provider":"test","files":{}');
  // A new index has no rows in memory and must read the damaged file; the first one would go on
  // with its own.
  const again = create();
  await again.refresh();
  expect(await found(again, 'save')).not.toEqual([]);
  expect(readdirSync(folder).toSorted()).toEqual([name, `${name}.damaged`].toSorted());
});

test('the index never lies in the project', () => {
  const root = temporaryFolder();
  const inside = path.join(root, 'data');
  mkdirSync(inside);
  // The folder itself and one inside it are both refused.
  for (const dataDirectory of [root, inside]) {
    // Three ports are enough, as the constructor throws before it would use the others.
    const ports = { root, dataDirectory, maxBytes: 1024 } as SemanticIndexPorts;
    expect(() => new SemanticIndex(ports)).toThrow('Semantic index must be outside project');
  }
  const ports = { root, dataDirectory: temporaryFolder() } as SemanticIndexPorts;
  // One below the minimum, one that is no whole number, and one above the maximum.
  for (const maxBytes of [1023, 1024.5, 2 ** 40]) {
    expect(() => new SemanticIndex({ ...ports, maxBytes })).toThrow('Invalid semantic index size');
  }
});
