/*
 * Checks the parts of the tree that work without a page: rows, viewport, directory cache, state,
 * listings, marks, paths and names. Listings are made in memory, and work that is split into steps
 * is run to its end at once with finishSteps, so results can be compared directly.
 */
import { describe, expect, test } from 'vitest';
import { finishSteps } from '#core/shared/lifecycle/steps.ts';
import type { TreeEntry } from '../contract.ts';
import { TreeDirectoryCache } from '../directory-cache.ts';
import { hostTreeDirectorySource, type ListingPreferences } from '../directory-source.ts';
import { isValidProjectName, validateName } from '../entry-names.ts';
import { FIRST_ENTRIES } from '../limits.ts';
import { baseName } from '#core/shared/files/base-name.ts';
import { joinPath, parentInsideRoot, splitName } from '../paths.ts';
import { listingOf } from '../testing/fake-disk.ts';
import { TreeMarks } from './marks.ts';
import { projectTreeRows, type TreeProjection } from './rows.ts';
import { TreeState } from './state.ts';
import { calculateTreeViewport } from './viewport.ts';

/** Names ending with "/" are folders. */
const listing = (folder: string, ...names: readonly string[]): TreeEntry[] =>
  names.map((name) => ({
    name: name.replace('/', ''),
    path: `${folder}/${name.replace('/', '')}`,
    type: name.endsWith('/') ? 'directory' : 'file',
    size: 0,
  }));

describe('rows', () => {
  const project = (roots: readonly string[], open: readonly string[], listings: Record<string, TreeEntry[]>) =>
    finishSteps(
      projectTreeRows(
        roots.map((path) => ({ path, name: baseName(path) })),
        new Set(open),
        new Map(Object.entries(listings)),
      ),
    );
  const shown = ({ rows }: TreeProjection) => rows.map(({ depth, entry }) => '-'.repeat(depth) + entry.name);

  test('only what lies in open folders has a row', () => {
    // "/a/lib" is open but missing from the listing of "/a", so it gets no row. "/b" is closed, so
    // its known entry stays out.
    const projection = project(['/a', '/b'], ['/a', '/a/src', '/a/lib'], {
      '/a': listing('/a', 'src/', 'x.ts'),
      '/a/src': listing('/a/src', 'y.ts'),
      '/b': listing('/b', 'hidden'),
    });
    expect(shown(projection)).toEqual(['a', '-src', '--y.ts', '-x.ts', 'b']);
    expect(projection.rows[2]).toMatchObject({ parentPath: '/a/src', rootPath: '/a', position: 1, siblings: 1 });
  });

  test('a folder that lists itself is entered once, and every row has a key of its own', () => {
    // The listing of "/a" holds a folder whose path is "/a" again; entering it each time would
    // never end. The root is also given twice, so four rows share one path and a path alone can't
    // be the key.
    const projection = project(['/a', '/a'], ['/a'], { '/a': [{ ...listing('', 'a/')[0]!, path: '/a' }] });
    expect(shown(projection)).toEqual(['a', '-a', 'a', '-a']);
    expect(new Set(projection.rows.map(({ key }) => key)).size).toBe(4);
  });
});

// In the first case 500 px at 20 px a row puts row 25 at the top and row 30 at the bottom edge;
// two spare rows on each side give 23 to 32. The spacers stand for the others: 23 * 20 = 460 and
// 28 * 20 = 560. In the third, 200 px of rows and 8 px more in a height of 100 scroll to 108 at
// most. A height that is no number still yields 40 rows.
test.each([
  [[60, 500, 100, 20, 2], { start: 23, end: 32, topSpacerPx: 460, bottomSpacerPx: 560, scrollTop: 500 }],
  [[0, 50, 100], { start: 0, end: 0, topSpacerPx: 0, bottomSpacerPx: 0, scrollTop: 0 }],
  [[10, 9999, 100, 20, 0, 8], { start: 5, end: 10, scrollTop: 108 }],
  [[100, -5, Number.NaN, 24, 0], { start: 0, end: 40, scrollTop: 0 }],
] as const)('the viewport of %j', (input, expected) => {
  const [count, scrollTop, height, ...rest] = input;
  expect(calculateTreeViewport(count, scrollTop, height, ...rest)).toMatchObject(expected);
});

test('the cache forgets closed folders first, and what lay in folders that are gone', () => {
  const expanded = new Set(['/a', '/a/open']);
  const cache = new TreeDirectoryCache(3, expanded, new Set());
  const store = (folder: string, ...names: readonly string[]) =>
    finishSteps(cache.updateSteps(folder, listing(folder, ...names)));
  // The cache holds three listings, so the fourth pushes one out. "/a" and "/a/open" are expanded
  // and stay; of the closed ones the older, "/a/shut", goes.
  store('/a', 'open/', 'shut/', 'x/');
  store('/a/open');
  store('/a/shut', 'deep/');
  store('/a/x');
  expect([...cache.keys()]).toEqual(['/a', '/a/open', '/a/x']);
  // The new listing no longer names "x", which drops what was kept for "/a/x". Storing also moves
  // "/a" to the end of the order.
  store('/a', 'open/');
  expect([...cache.keys()]).toEqual(['/a/open', '/a']);
});

describe('changes on disk', () => {
  // "/a" and "/a/known" have listings, while "/a/open" is expanded without one.
  const stateWith = (...roots: readonly string[]) => {
    const state = new TreeState(100);
    state.setRoots(roots);
    for (const folder of ['/a', '/a/known']) finishSteps(state.directoryCache.updateSteps(folder, []));
    state.expanded.add('/a/open');
    return state;
  };

  // A changed path marks its parent, and itself if it is a known folder. Folders neither listed
  // nor open are left alone, since nothing shown depends on them. An empty list of paths marks
  // every folder that is listed or open. The answer is true even where nothing gets marked.
  test.each([
    [['/a/known/x'], ['/a/known']],
    [['/a/known'], ['/a', '/a/known']],
    [['/a/unknown/x', '/elsewhere'], []],
    [['/a/open/x/y'], []],
    [[], ['/a', '/a/known', '/a/open']],
  ])('in %j mark %j', (paths, marked) => {
    const state = stateWith('/a');
    expect(state.applyChanges({ path: '/a', paths, bulk: false })).toBe(true);
    expect([...state.dirtyDirectories.keys()].toSorted()).toEqual(marked);
  });

  test('below other folders mean nothing', () => {
    expect(stateWith('/a').applyChanges({ path: '/b', paths: [], bulk: true })).toBe(false);
  });

  test('new roots come open, and nothing stays of closed ones', () => {
    const state = stateWith('/a');
    // A root closed by hand stays closed when the roots are set again; only the new "/b" opens.
    state.expanded.delete('/a');
    expect(state.setRoots(['/a', '/b'])).toBe(true);
    expect([...state.expanded]).toEqual(['/a/open', '/b']);
    expect(state.setRoots(['/a', '/b'])).toBe(false);
    state.setRoots(['/b']);
    expect([[...state.expanded], [...state.directoryCache.keys()]]).toEqual([['/b'], []]);
  });
});

describe('a listing as the person wants it', () => {
  const entries = listing('/a', 'b.md', 'a.txt', 'sub/', '.git/', 'a10.md', 'a9.md');
  // Preferences given here replace the whole value of a key: passing "files.exclude" also drops
  // the default pattern that hides ".git".
  const read = async (preferences: Partial<ListingPreferences>) => {
    const source = hostTreeDirectorySource({
      readDir: async () => listingOf(entries),
      roots: () => ['/a'],
      preferences: () => ({ 'files.exclude': { '.git': true }, 'explorer.sortOrder': 'default', ...preferences }),
    });
    return (await source.read('/a'))?.map(({ name }) => name).join(' ');
  };

  // Digits compare as numbers, so "a9.md" comes before "a10.md". By type, "md" precedes "txt", and
  // names decide within a type.
  test.each([
    ['default', 'sub a.txt a9.md a10.md b.md'],
    ['mixed', 'a.txt a9.md a10.md b.md sub'],
    ['filesFirst', 'a.txt a9.md a10.md b.md sub'],
    ['type', 'sub a9.md a10.md b.md a.txt'],
  ] as const)('in the order "%s"', async (order, expected) => {
    expect(await read({ 'explorer.sortOrder': order })).toBe(expected);
  });

  test('hides only what a switched-on pattern covers', async () => {
    expect(await read({ 'files.exclude': { '**/*.md': true, 'sub/**': false, '.git': false } })).toBe('.git sub a.txt');
  });
});

test('a large listing shows its first entries before the others are sorted', async () => {
  // 7919 and 3000 share no factor, so the remainders are 3000 different numbers in mixed order:
  // f0, f1919, f838 and so on.
  const names = Array.from({ length: 3000 }, (_, at) => `f${(at * 7919) % 3000}`);
  const source = hostTreeDirectorySource({
    readDir: async () => listingOf(listing('/a', 'z/', ...names)),
    roots: () => ['/a'],
    preferences: () => ({ 'files.exclude': {}, 'explorer.sortOrder': 'default' }),
  });
  let first: readonly TreeEntry[] = [];
  const all = await source.read('/a', undefined, async (entries) => void (first = entries));
  expect(first.length).toBe(FIRST_ENTRIES);
  // The early entries must be exactly the head of the full listing, or rows already shown would
  // move when the rest arrives.
  expect(first).toEqual(all?.slice(0, FIRST_ENTRIES));
  expect(all?.slice(0, 4).map(({ name }) => name)).toEqual(['z', 'f0', 'f1', 'f2']);
});

test('an ignored folder covers what lies in it, not its neighbours', () => {
  const marks = new TreeMarks('linux');
  // The empty path yields no key and is dropped. The same folder with a slash at its end has the
  // same key, so the second call reports no change.
  expect(marks.setIgnoredPaths(['/a/dist', ''])).toBe(true);
  expect(marks.setIgnoredPaths(['/a/dist/'])).toBe(false);
  expect(['/a/dist/x/y', '/a/dist', '/a/dist2', '/a', ''].map((path) => marks.isIgnored(path))).toEqual([
    true,
    true,
    false,
    false,
    false,
  ]);
  expect(marks.setGitStatus(['/a/x', '/a/y'], [])).toBe(true);
  // The reports are compared as sets, so another order is no change.
  expect(marks.setGitStatus(['/a/y', '/a/x'], [])).toBe(false);
  expect(marks.classesOf('/a/x')).toEqual(['git-modified']);
});

test('paths are taken apart and joined as their system writes them', () => {
  expect(['/a/b/', 'C:\\a\\b', '/'].map(baseName)).toEqual(['b', 'b', '/']);
  expect([joinPath('/', 'x'), joinPath('/a', 'x'), joinPath('C:\\', 'x'), joinPath('C:\\a', 'x')]).toEqual([
    '/x',
    '/a/x',
    'C:\\x',
    'C:\\a\\x',
  ]);
  // The parent never lies above the root: asked for the root itself, the answer is the root.
  expect(parentInsideRoot('C:\\a\\b\\c', 'C:\\a')).toBe('C:\\a\\b');
  expect([parentInsideRoot('/a/b', '/a'), parentInsideRoot('/a', '/a')]).toEqual(['/a', '/a']);
  // Only the last dot starts an ending, and a dot at the very front starts none.
  expect(['.env', 'a.tar.gz', 'x'].map(splitName)).toEqual([
    ['.env', ''],
    ['a.tar', '.gz'],
    ['x', ''],
  ]);
});

// Separators of either system, colons and a final dot are refused on Linux too; only the reserved
// device name depends on the platform.
test.each([
  ['a.ts', true],
  ['', false],
  ['a/b', false],
  ['a\\b', false],
  ['..', false],
  ['a:b', false],
  ['end.', false],
  ['nul.txt', true],
])('the name "%s" is valid: %s', (name, isValid) => {
  expect(validateName(name, 'linux') === null).toBe(isValid);
  if (name === 'nul.txt') expect(validateName(name, 'win32')).not.toBeNull();
});

// Without a known system the Windows rules apply as well. Reserved names count even with an ending
// or spaces around them, while "COM10" is not reserved.
test.each([
  [' site ', true, true],
  ['COM10', true, true],
  ['con.txt', true, false],
  [' LPT1 ', true, false],
  ['..', false, false],
  ['a:b', false, false],
  ['a\\b', false, false],
])('a project may be named "%s": %s on Linux, %s where the system is not known', (name, onLinux, anywhere) => {
  expect([isValidProjectName(name, 'linux'), isValidProjectName(name)]).toEqual([onLinux, anywhere]);
});
