/*
 * Feeds single printed lines from compilers, test runners and stack traces to the path link
 * provider, and checks which file, line and column each leads to. A small fake terminal supplies
 * the line, and a shared set of names plays the file system. The links are filtered for overlap as
 * the emulator would do it, then activated, and what they open is compared with the table.
 */
import { expect, it } from 'vitest';
import { TerminalPathLinks } from './path-links.ts';

/**
 * Shared between the helper and the cases; each case clears it before filling it.
 */
const files = new Set<string>();

/** The file, line and column that each part of a printed line leads to, among files that there are. */
async function linksIn(text: string): Promise<string[]> {
  // One cell of width 1 for each code point, so the characters of these lines match their columns.
  const cells = Array.from(text, (character) => ({ getChars: () => character, getWidth: () => 1 }));
  const row = {
    length: cells.length,
    isWrapped: false,
    // Ignores the arguments for trimming and range, as the one row holds the whole text.
    translateToString: () => text,
    getCell: (x: number) => cells[x],
  };
  // A buffer of a single row that is not wrapped, with more columns than any line in the table
  // needs.
  const term = { cols: 999, buffer: { active: { length: 1, getLine: (y: number) => (y === 0 ? row : undefined) } } };
  const location = { handle: 'h', generation: 1, scheme: 'file', displayAuthority: '', displayPath: '/' };
  const opened: string[] = [];
  const links = new TerminalPathLinks(term as unknown as ConstructorParameters<typeof TerminalPathLinks>[0], {
    // Accepts every match, so that the outcome rests on the parsing and on which files exist.
    resolve: ({ path, line, column, parserId }, { start, end }) => ({
      blockId: 1,
      location,
      path,
      parserId,
      ...(line && { line }),
      ...(column && { column }),
      sourceRange: { startLine: start.y, startCell: start.x, endLine: end.y, endCell: end.x },
    }),
    exists: async ({ path }) => files.has(path),
    open: ({ path, line, column }) => opened.push([path, line, column].filter((part) => part !== undefined).join('|')),
    // Activation opens at once, without asking for a modifier key.
    gestures: (open) => ({ activate: open, hover: () => {}, leave: () => {} }),
  });
  // Turns the callback into a promise. Rows are counted from 1 here, while the fake buffer counts
  // from 0.
  const found = await new Promise<Parameters<Parameters<typeof links.provideLinks>[1]>[0]>((resolve) =>
    links.provideLinks(1, resolve),
  );
  // As the emulator has it: the first of those that overlap.
  const kept = (found ?? []).filter(
    ({ range }, index, all) =>
      !all.slice(0, index).some((one) => one.range.start.x <= range.end.x && range.start.x <= one.range.end.x),
  );
  // Activated in the order in which they were found, so the result keeps that order.
  for (const link of kept) link.activate({} as MouseEvent, link.text);
  return opened;
}

// Each pair holds a printed line and its target, written as path, line and column with bars
// between. Undefined means that nothing may be linked.
it.each([
  ['./a.ts:2:const x = 1', './a.ts|2'],
  ['src/a.ts:2:  x', 'src/a.ts|2'],
  ['./my dir/a.ts:2:const x = f(1)', './my dir/a.ts|2'],
  ['file:///p/a%20b.mjs:4', 'file:///p/a%20b.mjs|4'],
  ['    at file:///p/a%20b.mjs:4:9', 'file:///p/a%20b.mjs|4|9'],
  ['    at async f (file:///p/a%20(1).mjs:4:9)', 'file:///p/a%20(1).mjs|4|9'],
  ['    at Object.<anonymous> (/p/my dir/a (1).js:3:5)', '/p/my dir/a (1).js|3|5'],
  ['    at /p/my dir/a (1).js:3:5', '/p/my dir/a (1).js|3|5'],
  ["my dir/it's.ts(3,5): error TS2322: Type 'a' is wrong.", "my dir/it's.ts|3|5"],
  ['my dir/a.ts:3:5 - error TS2322: Type', 'my dir/a.ts|3|5'],
  ['In file included from my dir/a.h:3,', 'my dir/a.h|3'],
  ['my dir/a.c:3:5: error: expected ‘;’ before ‘}’ token', 'my dir/a.c|3|5'],
  ['  File "/p/my dir/a.py", line 3, in <module>', '/p/my dir/a.py|3'],
  ['   --> my dir/a.rs:3:5', 'my dir/a.rs|3|5'],
  ['# example.com/a', undefined],
  ['./my dir/a.go:3:5: undefined: x', './my dir/a.go|3|5'],
  ['my dir/test_a.py:3: AssertionError', 'my dir/test_a.py|3'],
  ['FAILED test/test_a.py::test_x - assert 1 == 2', 'test/test_a.py'],
  ['FAILED my dir/test_a.py::test_x - assert 1 == 2', 'my dir/test_a.py'],
  ['ERROR my dir/test_a.py - ImportError', 'my dir/test_a.py'],
  ['my dir/test_a.py::test_x PASSED', 'my dir/test_a.py'],
  [' FAIL  my dir/a.test.ts > adds', 'my dir/a.test.ts'],
  ['PASS my dir/a.test.ts (5.2 s)', 'my dir/a.test.ts'],
  [' ❯ my dir/a.test.ts:3:5', 'my dir/a.test.ts|3|5'],
  ['[ERROR] /p/A.java:[3,5] cannot find symbol', '/p/A.java|3|5'],
  ['[ERROR] /p/my dir/A.java:[3,5] cannot find symbol', '/p/my dir/A.java|3|5'],
  [' my dir/a.js | 2 +-', 'my dir/a.js'],
  ['/p/my dir/a.js', '/p/my dir/a.js'],
  ['\tmodified:   my dir/a.js', 'my dir/a.js'],
  ["cat: 'my dir/a.js': Permission denied", 'my dir/a.js'],
  ["a.rb:3:in `f': no (RuntimeError)", 'a.rb|3'],
  ['PHP Parse error:  unexpected token in /p/my dir/a.php on line 3', '/p/my dir/a.php|3'],
  ['died at my dir/a.pl line 3.', 'my dir/a.pl|3'],
  ['   at A.B() in /p/my dir/a.cs:line 3', '/p/my dir/a.cs|3'],
  ['see https://example.com/my dir/a.ts:3', undefined],
])('leads from %j to %s', async (text, target) => {
  files.clear();
  // Only the part before the first bar is a file name. The extra "dir/a.js" is a trap: for "my
  // dir/a.js", a match that starts after the blank would find a file that exists, yet the longer
  // path must win.
  if (target) files.add(target.split('|')[0]!).add('dir/a.js');
  // The whole list is compared, so an additional link on the line fails the case just as a missing
  // one does.
  expect(await linksIn(text)).toEqual(target ? [target] : []);
});
