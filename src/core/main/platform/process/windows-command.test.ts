/*
 * Checks how a command name becomes a file to launch on Windows, and how arguments survive the
 * command interpreter when that file is a batch file. The round trip undoes the quoting with two
 * small readers, one for the interpreter's carets and one for a program's quotes, and compares the
 * result with the original arguments.
 */
import { expect, test } from 'vitest';
import { resolveProcessLaunchAsync, serializeProcessLaunch } from './launch.ts';
import { resolveProcessCommand, windowsCommandCandidates } from './windows-command.ts';

const path = String.raw;
const env = { Path: path`C:\a;C:\b`, PATHEXT: '.BAT;.EXE' };

test('a program wins over a batch file beside it, and an earlier directory over a later one', () => {
  // PATHEXT names .BAT first, yet .EXE leads in each directory, because programs are moved ahead
  // of the other suffixes.
  expect([...windowsCommandCandidates('tool', env)]).toEqual([
    path`C:\a\tool.EXE`,
    path`C:\a\tool.BAT`,
    path`C:\b\tool.EXE`,
    path`C:\b\tool.BAT`,
  ]);
  expect([...windowsCommandCandidates(path`sub\tool`, env)]).toEqual([path`sub\tool.EXE`, path`sub\tool.BAT`]);
  expect(windowsCommandCandidates('tool', { PATH: 'C:\\' }).toArray()).toContain(path`C:\tool.CMD`);
});

test('a command stays as it is when it has a suffix or nothing fits', () => {
  const resolve = (command: string, found: string): string =>
    resolveProcessCommand(command, { platform: 'win32', env, exists: (file) => file === found });
  expect(resolve('tool', path`C:\b\tool.BAT`)).toBe(path`C:\b\tool.BAT`);
  expect(resolve('tool', 'none')).toBe('tool');
  // The suffix .js already settles the name, so the existing tool.js.EXE is never looked for.
  expect(resolve('tool.js', path`C:\a\tool.js.EXE`)).toBe('tool.js');
  expect(resolveProcessCommand('tool', { platform: 'linux', env, exists: () => true })).toBe('tool');
});

test('an abort ends the search for a program', async () => {
  const controller = new AbortController();
  const exists = async (): Promise<boolean> => {
    // The abort falls within the first lookup, which still reports a hit; the launch must reject
    // all the same.
    controller.abort(new Error('closed'));
    return true;
  };
  const launch = resolveProcessLaunchAsync('tool', [], { platform: 'win32', env, exists, signal: controller.signal });
  await expect(launch).rejects.toThrow('closed');
});

/** Reads a command text as the interpreter does: a caret hides the sign after it. */
function interpret(text: string): string {
  return text.replaceAll(/\^([^])/g, '$1');
}

/** Splits a command line as programs do: quotes group, backslashes escape only before a quote. */
function argumentsOf(line: string): string[] {
  const found: string[] = [];
  for (const [, quoted = ''] of line.matchAll(/"((?:\\.|[^"\\])*)"/g)) {
    // Backslashes before a quote come doubled, so half of each run is kept: "C:\end\\" reads as
    // C:\end\, and \"hi\" as "hi".
    found.push(
      quoted
        .replace(/(\\+)$/, (run) => run.slice(run.length / 2))
        .replaceAll(/(\\*)\\"/g, (_, run: string) => `${run.slice(run.length / 2)}"`),
    );
  }
  return found;
}

test.each([
  ['any batch file', path`C:\tools\run me.cmd`, 1],
  ['a shim, which the interpreter reads twice', path`C:\p\node_modules\.bin\run.CMD`, 2],
])('every argument reaches %s unchanged', (_, program, readings) => {
  // A raw template can't end in a backslash, hence the space that trim removes.
  const argv = ['plain', 'two words', '%PATH%', 'a&b|c>d', 'say "hi"', path`C:\end\ `.trim(), '', '^!(x)'];
  const launch = serializeProcessLaunch(program, argv, 'win32', { SystemRoot: path`D:\Win` });
  expect(launch).toMatchObject({ file: path`D:\Win\System32\cmd.exe`, windowsVerbatimArguments: true });
  expect(launch.ptyArguments).toBe(launch.argv.join(' '));
  expect(launch.argv.slice(0, 3)).toEqual(['/d', '/s', '/c']);
  // Drops the outer quotes and the program's name, whose spaces are hidden by carets, so that only
  // the arguments remain.
  const written = (launch.argv[3] ?? '').slice(1, -1).replace(/^\S*?(?:\^ \S*?)*\.cmd /i, '');
  let line = written;
  // A shim's arguments need carets that outlast the first reading: ^^^& becomes ^&, and then &.
  for (let reading = 0; reading < readings; reading += 1) {
    // No sign that the interpreter would act on stands unhidden.
    expect(line.replaceAll(/\^[^]/g, '')).not.toMatch(/[&|<>()%!"^]/);
    line = interpret(line);
  }
  expect(argumentsOf(line)).toEqual(argv);
});

test('an argument that would end the command is refused', () => {
  expect(() => serializeProcessLaunch('a.bat', ['x\ndel *'], 'win32', {})).toThrow('line break');
  // Only a batch file on Windows goes through the interpreter, so elsewhere a line break is passed
  // on as it is.
  expect(serializeProcessLaunch('a.exe', ['x\ny'], 'win32', {})).toEqual({ file: 'a.exe', argv: ['x\ny'] });
  expect(serializeProcessLaunch('a.bat', ['x\ny'], 'linux', {})).toEqual({ file: 'a.bat', argv: ['x\ny'] });
});
