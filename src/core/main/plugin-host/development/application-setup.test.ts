/*
 * Starts development sessions from real temporary folders, with a fake shell and a made-up
 * environment. `start` writes a descriptor that would be accepted, changed only where a case asks
 * for it, and names it on the command line. The `write` it answers replaces that file later, to
 * show which changes a running session accepts.
 */
import { randomUUID } from 'node:crypto';
import { chmodSync, mkdirSync, mkdtempSync, realpathSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { isolatedHomeEnvironment } from '../../bootstrap/start/plugin-startup.ts';
import { initializePluginDevelopmentApplication } from './application-setup.ts';

interface Case {
  readonly descriptor?: object;
  readonly mode?: number;
  readonly packaged?: boolean;
  readonly prefix?: string;
}

function start({ descriptor, mode = 0o600, packaged = false, prefix = 'vorn-plugin-dev-' }: Case = {}) {
  // The temporary folder can itself be a symbolic link, as on macOS, so it is resolved first and
  // the paths in the descriptor are real ones.
  const directory = mkdtempSync(path.join(realpathSync(tmpdir()), prefix));
  // Registered before anything can throw, so a refused start leaves no folder behind.
  onTestFinished(() => rmSync(directory, { recursive: true }));
  const [file, userData, builtOutput] = ['session.json', 'profile', 'revision-1'].map((name) =>
    path.join(directory, name),
  );
  for (const folder of [userData!, builtOutput!]) mkdirSync(folder, 0o700);
  // The code under test runs in this process, so the owner it accepts is this process's parent.
  const identity = { sessionId: randomUUID(), ownerPid: process.ppid, pluginId: 'notes', root: directory, userData };
  const build = { revision: 1, builtOutput, digest: `sha256:${'0'.repeat(64)}`, inspect: false, status: 'ready' };
  // Each write starts from the defaults again and not from the last write: after "closed", a write
  // of another plugin id is "ready" once more.
  const write = (change?: object) =>
    writeFileSync(file!, JSON.stringify({ schemaVersion: 1, ...identity, ...build, ...change }));
  write(descriptor);
  // The mode is set apart from the write because the umask may narrow the mode a new file is
  // given.
  chmodSync(file!, mode);
  const setPath = vi.fn();
  const variables: NodeJS.ProcessEnv = { HOME: '/home/me', HISTFILE: '/home/me/.history', PATH: '/bin' };
  // The default refusal would end the test process; this one throws, which a test can expect.
  const refuse = (): never => {
    throw new Error('refused');
  };
  const session = initializePluginDevelopmentApplication(
    { shell: { info: { packaged }, setPath }, variables, refuse },
    isolatedHomeEnvironment,
    [`--vorn-plugin-dev-session=${file}`, `--vorn-plugin-dev-user-data=${userData}`],
  );
  return { session: session!, directory, setPath, variables, write };
}

test('a development session moves profile, home and variables, and stays its owner’s', () => {
  const { session, directory, setPath, variables, write } = start();
  const home = path.join(directory, 'home');
  // Each call is a pair of name and path, so the calls turn into one object and their order does
  // not matter.
  expect(Object.fromEntries(setPath.mock.calls)).toEqual({ userData: path.join(directory, 'profile'), home });
  expect(variables).toMatchObject({ HOME: home, XDG_CONFIG_HOME: home, PATH: '/bin' });
  expect(variables).not.toHaveProperty('HISTFILE');
  write({ status: 'closed' });
  expect(session.read().status).toBe('closed');
  write({ pluginId: 'other' });
  expect(() => session.read()).toThrow('plugin_dev_session_changed');
});

// Each case breaks one condition of a start that is otherwise accepted, so the refusal can only
// come from that condition.
test.each<[string, Case]>([
  ['a packaged build', { packaged: true }],
  ['a descriptor that others can read', { mode: 0o644 }],
  ['a folder of another name', { prefix: 'vorn-other-' }],
  ['an owner that is not the parent', { descriptor: { ownerPid: process.pid } }],
  ['the person’s own profile', { descriptor: { userData: '/home/me/.config/Vorn' } }],
  ['an output outside the session', { descriptor: { builtOutput: '/tmp' } }],
])('the start is refused with %s', (_name, one) => {
  expect(() => start(one)).toThrow('refused');
});
