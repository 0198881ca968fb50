/*
 * Feeds sample output through compiled matchers and compares the problems found, each written as
 * one line of text, with what is expected. `read` compiles, pushes the chunks and ends the output,
 * and it insists on a compile without warnings, so the cases for bad matchers call the compiler
 * directly. The last tests cover the limits on a flood of output and the joining of Windows paths.
 */
import { expect, test } from 'vitest';
import { MAX_PROBLEMS_PER_RUN, MAX_TASK_OUTPUT_CHARS, WHOLE_LINE } from './limits.ts';
import { joinMatcherPath } from './line-matcher.ts';
import { compileProblemMatchers } from './problem-matchers.ts';
import { TaskOutput } from './task-output.ts';

function read(matcher: unknown, chunks: Iterable<string>) {
  const { matchers, warnings } = compileProblemMatchers(matcher);
  expect(warnings).toEqual([]);
  const output = new TaskOutput(
    matchers,
    { workspaceFolder: '/p', cwd: '/p/web' },
    { problemsChanged() {}, busyChanged() {} },
  );
  for (const chunk of chunks) output.push(chunk);
  // Several samples stop without a line break, and their last line is only read when the output
  // ends.
  output.end();
  return output;
}

/**
 * Names no message group, so the whole match becomes the message. The matcher's own "info" applies
 * where the captured word is no known severity: "W" gives warning, "odd" gives info.
 */
const located = { pattern: { regexp: String.raw`^(\w+)@(\S+) (\w*):`, location: 2, severity: 3 }, severity: 'info' };

test.each<[unknown, string, string[]]>([
  [
    '$tsc',
    "\x1b[96msrc/a.ts\x1b[0m:\x1b[93m7\x1b[0m:\x1b[93m26\x1b[0m - \x1b[91merror\x1b[0m\x1b[90m TS2591: \x1b[0mNo 'x'.\r\n" +
      '../b.ts(1,2): warning TS1: Hm',
    ["/p/web/src/a.ts 6:25-6:25 error TS2591 No 'x'.", '/p/b.ts 0:1-0:1 warning TS1 Hm'],
  ],
  [
    'eslint-stylish',
    '\r\n/p/a.js\r\n  1:2  error  No way  no-x\r\n  3:4  warning  Odd\r\n/p/b.js\r\n  5:6  error  Bad  no-y\r\n\r\n',
    ['/p/a.js 0:1-0:1 error no-x No way', '/p/a.js 2:3-2:3 warning null Odd', '/p/b.js 4:5-4:5 error no-y Bad'],
  ],
  ['$eslint-compact', '/p/a.js: line 1, col 2, Warning - Odd (no-x)', ['/p/a.js 0:1-0:1 warning no-x Odd']],
  ['$gcc', 'a.c:3: fatal error: x.h\na.c:3: fatal error: x.h', [`/p/web/a.c 2:0-2:${WHOLE_LINE} error null x.h`]],
  ['$go', '# app\n./a.go:4:2: undefined: x', ['/p/web/a.go 3:1-3:1 error null undefined: x']],
  ['$rustc', 'error[E1]: no\n --> src/a.rs:2:5', ['/p/web/src/a.rs 1:4-1:4 error E1 no']],
  [
    { base: '$go', fileLocation: ['relative', '${workspaceFolder}/cmd'] },
    'a.go:1:0: x',
    ['/p/cmd/a.go 0:0-0:0 error null x'],
  ],
  [
    located,
    'a@1,2,9 W:\nb@1,2,3,4 odd:\nc@1,x e:',
    ['/p/a 0:1-0:1 warning null a@1,2,9 W:', '/p/b 0:1-2:3 info null b@1,2,3,4 odd:'],
  ],
  [
    {
      pattern: [
        { regexp: '^in (.+): (.+)', kind: 'file', file: 1, message: 2 },
        { regexp: '^ .+', message: 0 },
      ],
    },
    'in a: one\n two',
    [`/p/a 0:0-0:${WHOLE_LINE} error null one\ntwo`],
  ],
])('%j finds its problems however the output is cut', (matcher, text, expected) => {
  // A string iterates by character, so the second round pushes one character at a time and cuts
  // through escape sequences and line ends.
  for (const chunks of [[text], text]) {
    const found = read(matcher, chunks).problems.map(({ filePath, range: { start, end }, severity, code, message }) => {
      return `${filePath} ${start.line}:${start.character}-${end.line}:${end.character} ${severity} ${code} ${message}`;
    });
    expect(found).toEqual(expected);
  }
});

// The number is how many matchers remain. A faulty background or an unsupported file location
// warns but keeps its matcher.
test.each<[unknown, string, number]>([
  ['constructor', '1: unknown problem matcher constructor', 0],
  [{ pattern: { regexp: '(' } }, '1 pattern 1: regexp does not compile', 0],
  [
    { pattern: [{ regexp: 'a', loop: true }, { regexp: 'b' }] },
    '1: only the last pattern of a multi-line matcher may loop',
    0,
  ],
  [
    { pattern: [{ regexp: 'a' }, { regexp: 'b' }] },
    '1: a pattern must capture a file, a message and a line or location',
    0,
  ],
  [{ base: '$tsc', background: { beginsPattern: 'a' } }, '1 endsPattern: background pattern is missing', 1],
  [['$tsc', { base: '$go', fileLocation: 'search' }], '2: fileLocation "search" is read as "autoDetect"', 2],
])('%j warns', (matcher, warning, kept) => {
  const { matchers, warnings } = compileProblemMatchers(matcher);
  expect([warnings, matchers.length]).toEqual([[`problemMatcher ${warning}`], kept]);
});

test('a flood is bounded, and an error behind it still counts', () => {
  // These warnings fill the list exactly, so the error that follows finds no room and shows only
  // in `hasErrors`.
  const warnings = Array.from({ length: MAX_PROBLEMS_PER_RUN }, (_, line) => `a.c:${line + 1}:1: warning: old\n`);
  const output = read('$gcc', [...warnings, 'x'.repeat(1e6), '\na.c:1:1: error: last']);
  expect([output.problems.length, output.hasErrors]).toEqual([MAX_PROBLEMS_PER_RUN, true]);
  expect([output.text.length, output.text.slice(-5)]).toEqual([MAX_TASK_OUTPUT_CHARS, 'last\n']);
});

test('paths of Windows keep their drive or their share', () => {
  // The drive and the share act as roots: `src\..` folds away below them, and the result has
  // backslashes throughout.
  expect(joinMatcherPath('C:/p', 'src\\..\\a.ts')).toBe('C:\\p\\a.ts');
  expect(joinMatcherPath('\\\\host\\share', './a.ts')).toBe('\\\\host\\share\\a.ts');
});
