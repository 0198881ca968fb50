/*
 * Checks on real files how a command leads to its program, when opening a file would run it, and
 * how an executable is identified. All tests share one temporary folder, in which `bin/tool` is a
 * link to the script `bin/real`, while `decoy` holds a directory and a plain file that carry the
 * names of commands. The codesign runs are faked, so the signature cases do not need macOS.
 */
import { chmod, mkdir, mkdtemp, realpath, rm, symlink, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { codesignTeamPort, digestOf } from './executable-identity.ts';
import { resolveProcessExecutable } from './executable.ts';
import { opensByRunning } from './opens-by-running.ts';

let folder: string;

beforeAll(async () => {
  // The temporary directory may itself lie behind a link, and the search answers canonical paths,
  // so the expected paths must be canonical too.
  folder = await realpath(await mkdtemp(join(tmpdir(), 'executable-')));
  await mkdir(join(folder, 'bin'));
  await mkdir(join(folder, 'decoy/tool'), { recursive: true });
  await writeFile(join(folder, 'bin/real'), '#!/bin/sh\n', { mode: 0o755 });
  await writeFile(join(folder, 'decoy/text'), 'no program');
  await symlink('real', join(folder, 'bin/tool'));
  await writeFile(join(folder, 'mach'), Buffer.from('cffaedfe00', 'hex'));
});
afterAll(() => rm(folder, { recursive: true }));

test('a command answers the file behind it, past folders and files that are no programs', async () => {
  // The decoys come first, so `tool` meets a directory before it reaches the link in `bin`.
  const env = { PATH: `${folder}/decoy:${folder}/bin` };
  const find = (command: string, search = {}): Promise<string | null> =>
    resolveProcessExecutable(command, { cwd: folder, env, ...search });
  const real = join(folder, 'bin/real');
  expect(await find('tool')).toBe(real);
  expect(await find('bin/tool')).toBe(real);
  expect(await find(join(folder, 'bin/tool'), { env: {} })).toBe(real);
  // Suffixes are appended as they stand: `re`, `re.x` and then `real` are tried in each directory.
  expect(await find('re', { env: { ...env, PATHEXT: '.x;al' } })).toBe(real);
  for (const command of ['text', 'missing', '', 'decoy/tool']) expect(await find(command)).toBeNull();
  // Without a PATH nothing is searched, not even the working directory that holds `tool`.
  expect(await find('tool', { env: {}, cwd: join(folder, 'bin') })).toBeNull();
});

test('a file opens by running when it is executable, or by its suffix', async () => {
  const script = join(folder, 'run.txt');
  await writeFile(script, '');
  expect(opensByRunning(script)).toBe(false);
  await chmod(script, 0o755);
  expect(opensByRunning(script)).toBe(true);
  // Windows goes by the suffix alone, so the execute bits do not count there.
  expect(opensByRunning(script, { platform: 'win32' })).toBe(false);
  expect(opensByRunning('x.PS1', { platform: 'win32' })).toBe(true);
  expect(opensByRunning(folder)).toBe(false);
  expect(opensByRunning(join(folder, 'gone'))).toBe(false);
});

test('an executable is known by its bytes, and on macOS by who signed it', async () => {
  expect(await digestOf(join(folder, 'decoy/text'))).toBe(
    'sha256:77c81fb66a43b886cf465ef2634a071856e9529e7509b908ab5c2e70f6e2ddd9',
  );
  const mach = join(folder, 'mach');
  // `verified` is the exit code of the verifying run; the run that shows the signature succeeds
  // and prints `shown` to stderr.
  const team = (verified: number, shown: string, platform: NodeJS.Platform = 'darwin'): Promise<string | null> =>
    codesignTeamPort(
      async (_, argv) => ({ code: argv[0] === '--verify' ? verified : 0, stdout: '', stderr: shown }),
      platform,
    )(mach);
  expect(await team(0, 'Format=x\nTeamIdentifier=AB12CD34EF\n')).toBe('AB12CD34EF');
  expect(await team(0, 'TeamIdentifier=not set')).toBeNull();
  expect(await team(1, '')).toBe('invalid');
  // A negative code means that the check itself did not finish, which must not be taken for a
  // broken signature.
  expect(await team(-1, '')).toBeNull();
  expect(await team(0, 'TeamIdentifier=AB12CD34EF', 'linux')).toBeNull();
  expect(await codesignTeamPort(() => expect.unreachable(), 'darwin')(join(folder, 'bin/real'))).toBeNull();
});
