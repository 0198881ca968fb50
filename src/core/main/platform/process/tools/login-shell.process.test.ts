/*
 * Checks how a login shell is asked for the user's variables and how its answer completes a search
 * path. The first three tests run real programs from temporary folders; the others fake the
 * question or call the parser and `UserEnvironment` directly. An answer has a marker before its
 * first variable and after each one, which separates settings from greetings and from values that
 * were cut off.
 */
import { chmod, mkdtemp, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { failOnHostLeaks } from '#core/shared/lifecycle/testing/host.ts';
import { LOGIN_SHELL_PROBE_ENV, parseLoginShellAnswer, probeLoginShellEnvironment } from './login-shell.ts';
import { UserEnvironment } from './search-path.ts';

failOnHostLeaks();

test('a real login shell tells what its start-up files set, past their greeting', async () => {
  const home = await mkdtemp(join(tmpdir(), 'login-shell-'));
  // The line break is a real one inside the quoted value, so the answer cannot be read line by
  // line. The greeting looks like a variable, but stands before the first marker.
  const profile = `echo "Welcome, NAME=x"; export TOOLS="a=b\nsecond line" PATH="$PATH:/from/profile"`;
  await writeFile(join(home, '.bash_profile'), profile);
  const environment = { SHELL: ' /bin/bash ', HOME: home, PATH: '/usr/bin:/bin', VORN_SECRET: 'x', ZDOTDIR: '/z' };
  const variables = await probeLoginShellEnvironment({ environment });
  expect(variables).toMatchObject({ TOOLS: 'a=b\nsecond line', HOME: home });
  // Only the end is compared, because the system's own start-up files run earlier and may set PATH
  // themselves.
  expect(variables?.['PATH']).toMatch(/:\/from\/profile$/);
  for (const name of ['PWD', 'SHLVL', 'VORN_SECRET', LOGIN_SHELL_PROBE_ENV]) expect(variables).not.toHaveProperty(name);
  await rm(home, { recursive: true });
});

test('a shell that hangs is killed, and what it said in time counts', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'login-shell-'));
  // The name matters: only programs named like a known shell are asked.
  const shell = join(folder, 'sh');
  // The pieces are an empty one, `A=1` and `PATH=/half`. No marker follows the last, so it may be
  // incomplete and is dropped.
  await writeFile(shell, `#!/bin/sh\nprintf 'markA=1markPATH=/half'; sleep 60`);
  await chmod(shell, 0o755);
  const probe = { environment: { SHELL: shell, PATH: '/usr/bin:/bin' }, marker: 'mark', timeoutMs: 300 };
  expect(await probeLoginShellEnvironment(probe)).toEqual({ A: '1' });
  await rm(folder, { recursive: true });
});

test('a program that the start-up files leave running does not hold up the answer', async () => {
  const home = await mkdtemp(join(tmpdir(), 'login-shell-'));
  const daemon = join(home, 'daemon');
  // The sleep gets a session of its own but inherits the shell's output, which therefore stays
  // open after the shell has ended.
  await writeFile(join(home, '.bash_profile'), `export TOOLS=1\nsetsid sleep 100 &\necho $! > ${daemon}`);
  const environment = { SHELL: '/bin/bash', HOME: home, PATH: '/usr/bin:/bin' };
  // The probe's limit of 60 seconds lies beyond the test's 50, so an answer that came only through
  // the timeout would fail.
  expect(await probeLoginShellEnvironment({ environment, timeoutMs: 60_000 })).toMatchObject({ TOOLS: '1' });
  process.kill(Number(await readFile(daemon, 'utf8')));
  await rm(home, { recursive: true });
}, 50_000);

test('only a shell that can be asked is asked', async () => {
  const ask = vi.fn(async () => '');
  const SHELL = '/bin/zsh';
  await probeLoginShellEnvironment({ ask, environment: { SHELL, VORN_E2E: '1' } });
  await probeLoginShellEnvironment({ ask, environment: { SHELL }, platform: 'win32' });
  await probeLoginShellEnvironment({ ask, environment: { SHELL: '  ' } });
  await probeLoginShellEnvironment({ ask, environment: { SHELL: '/usr/bin/python3' } });
  expect(ask).not.toHaveBeenCalled();
  const warn = vi.spyOn(console, 'warn').mockReturnValue();
  ask.mockRejectedValue(new Error('no shell'));
  expect(await probeLoginShellEnvironment({ ask, environment: { SHELL } })).toBeUndefined();
  expect(warn).toHaveBeenCalledOnce();
  warn.mockRestore();
});

test('only whole, well-named variables count, the later ones first', () => {
  // `hi` and `PATH=/ha` are the outer pieces and fall away. `1B` begins with a digit, `=3` has no
  // name and `C` no equals sign. The later `A=` replaces `A=1`, as an empty value is still a
  // value.
  expect(parseLoginShellAnswer('hi|A=1|1B=2|=3|C|A=|PATH=/ha', '|')).toEqual({ A: '' });
});

test('a search path is completed by the login shell and the user tool directories', () => {
  const user = new UserEnvironment({ environment: { PATH: '/a:/usr/local/bin:/a' }, homeDirectory: '/home/me' });
  const tools = '/opt/homebrew/bin:/home/me/.local/bin:/home/me/.npm-global/bin';
  expect(user.pathWithUserToolDirectories()).toBe(`/a:/usr/local/bin:${tools}`);
  expect(user.loginShellEnvironmentAdditions({})).toEqual({});
  user.storeLoginShellEnvironment({ PATH: '/b:/c', PROXY: 'p', LANG: 'ru' });
  // The empty entry goes, and `/b` takes its place in the login shell's order, behind the entries
  // that only the given path has.
  expect(user.pathWithUserToolDirectories('/a::/b')).toBe(`/a:/b:/c:/usr/local/bin:${tools}`);
  // An empty PATH counts as set, so the login shell's value does not replace it.
  expect(user.loginShellEnvironmentAdditions({ PATH: '', LANG: 'en' })).toEqual({ PROXY: 'p' });
});
