import { expect, it } from 'vitest';
import { quoteTerminalArgument, sanitizeTerminalCommandProposal, shellDialect } from '../proposals.ts';
import { diagnose } from './diagnose.ts';

it.each([
  ['gti log', 127, 'zsh: command not found: gti', 'notFoundDidYouMean', 'git', 'git log'],
  ['gti', 127, 'fish: Unknown command: gti', 'notFoundDidYouMean', 'git', 'git'],
  ['./b.sh', 127, './b.sh: line 2: cmake: command not found', 'notFound', 'cmake', undefined],
  [
    'node a',
    1,
    'listen EADDRINUSE: address already in use :::3000\n  at x (node:net:1:21)',
    'portInUseWho',
    '3000',
    'lsof -i :3000',
  ],
  ['node a', 1, 'EADDRINUSE :70000', 'portInUse', undefined, undefined],
  ['git push', 128, 'git push --set-upstream origin -f', 'noUpstream', '-f', undefined],
  ['npm t', 254, 'npm error code ENOENT\npackage.json', 'npmNoPackageJson', undefined, undefined],
  ['gcc a.c', 1, 'a.c: No such file or directory\ncompilation terminated.', 'missingFile', undefined, undefined],
  ['node a', 1, "ENOENT: no such file or directory, open 'x y'", 'missingFileNamed', 'x y', undefined],
  ['node a', 130, 'ENOENT', undefined, undefined, undefined],
])('explains %s (%i): %s', (command, exitCode, output, key, name, proposed) => {
  const hint = diagnose({ command, exitCode, output, platform: 'linux', shell: 'bash', known: ['git status'] });
  expect([hint?.key, Object.values(hint?.vars ?? {}).at(-1), hint?.proposal?.command]).toEqual([key, name, proposed]);
});

it.each([
  ['bash', "a'b", `'a'"'"'b'`],
  ['pwsh.exe', "a'’b", "'a''’’b'"],
  ['cmd', "a'b", undefined],
  ['fish', 'a\\', undefined],
  ['nu', 'a', undefined],
])('quotes for %s: %s', (shell, value, text) => {
  expect(quoteTerminalArgument(value, shellDialect(shell))?.text).toBe(text);
});

it('believes nothing that a provider says of its command, and takes one line only', () => {
  const claimed = { version: 1, command: 'rm -r x', effect: 'inspect', risk: 'safe', quoting: 'posix-single-v1' };
  expect(sanitizeTerminalCommandProposal(claimed, 'provider')).toMatchObject({ effect: 'unknown', risk: 'careful' });
  expect(sanitizeTerminalCommandProposal({ ...claimed, command: 'a\nb' }, 'provider')).toBeUndefined();
});
