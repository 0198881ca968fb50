/*
 * Runs PluginNotebookSessions against real child processes: the Python bridge with a live kernel,
 * and one-line Python programs that play a bridge which misbehaves. setUp builds the sessions over
 * a temporary project and returns helpers: ask sends one operation, and run executes a cell and
 * polls until an output of the wanted type arrives. The session has to be begun with "start" or
 * "discover", since other operations only look for an open one. The same holder and notebook id
 * are used unless a test passes another, so successive asks reach the same session.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { type AddressInfo, createServer } from 'node:net';
import { resolve } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import type { NotebookRequest } from '#contracts/plugin-api/resources/host-requests.ts';
import { systemClock } from '#core/shared/lifecycle/clock.ts';
import { makeProject } from '#test/driver/fixture.ts';
import { program } from '#test/program.ts';
import { spawnDirectly } from '../../../platform/process/supervised-child.ts';
import { refusalOf } from '../testing.ts';
import type { NotebookRemote } from './session.ts';
import { PluginNotebookSessions } from './sessions.ts';

// Longer than the 90 seconds after which a session gives up a request, so a bridge that hangs
// shows as a closed session and not as a test that ran out of time.
vi.setConfig({ testTimeout: 180_000 });
const patience = { timeout: 90_000 };
const BRIDGE = ['-B', resolve('resources/notebook/bridge.py')];
const actor = {
  pluginId: 'p',
  installationId: 'i',
  ownerId: 'w',
  signal: new AbortController().signal,
  assertCurrent() {},
};

/**
 * What a test gives in remote is spread last, so it replaces the permissive guard and the empty
 * headers. Without a server in the request bindNotebook is not called and remote has no effect.
 */
function setUp(argv = BRIDGE, remote?: Partial<NotebookRemote>, files: Readonly<Record<string, string>> = {}) {
  const [python, folder] = [program('systemPython'), makeProject(files)];
  const close = vi.fn();
  const sessions = new PluginNotebookSessions({
    files: { rootLocation: () => ({ path: folder, control: actor }) },
    clock: systemClock,
    bindNotebook: async (_actor, { url }) => ({
      url,
      headers: {},
      address: '127.0.0.1',
      assertCurrent() {},
      guard() {},
      close,
      ...remote,
    }),
  });
  // Runs after a failed assertion too, so no bridge outlives its test. A shutdown that fails is
  // not reported here, as forget swallows it.
  onTestFinished(() => sessions.forget(() => true));
  const env = { HOME: folder, PATH: '/usr/bin:/bin' };
  const ask = (
    operation: NotebookRequest['operation'],
    more: Partial<NotebookRequest> = {},
    who = actor,
  ): Promise<any> =>
    sessions.call(
      who,
      { handle: 'h', revision: 'r' },
      { id: 'n', operation, ...more },
      async (cwd) => () => spawnDirectly(python, argv, { cwd, env, stdio: ['pipe', 'pipe'], detached: true }),
    );
  // One poll may bring only part of what a cell gave, so the outputs of all polls are gathered
  // until the wanted type is among them.
  async function outputsUntil(type: string): Promise<any[]> {
    const outputs: any[] = [];
    while (!outputs.some((each) => each.type === type)) outputs.push(...(await ask('poll')).outputs);
    return outputs;
  }
  const run = (source: string, until = 'done') => ask('execute', { source }).then(() => outputsUntil(until));
  return { sessions, ask, run, outputsUntil, close, env };
}

test('cells run, show their variables, are interrupted and restarted, and leave no program', async () => {
  program('ipykernel');
  // Files of the project that are named like modules which a kernel needs.
  const taken = ['json', 'random', 'types', 'string', 'queue', 'tornado'];
  // The project folder is the bridge's working directory. Importing one of these files instead of
  // the real module would end the program at once.
  const { ask, run, outputsUntil } = setUp(
    BRIDGE,
    undefined,
    Object.fromEntries(taken.map((name) => [`${name}.py`, 'raise SystemExit()'])),
  );
  expect((await ask('discover')).kernels[0]).toMatchObject({ name: 'python3', language: 'python' });
  await ask('start');
  const first = await run(`import os\nos.system('echo x')\nrows = [{'n': n} for n in range(250)]\n1 + 1`);
  expect(first.find(({ type }) => type === 'execute_result').data).toEqual({ 'text/plain': '2' });
  expect((await ask('variables')).rows).toMatchObject([{ name: 'rows', type: 'list' }]);
  // Of 250 rows, offset 248 leaves two. The next offset then equals the total, which marks the
  // end.
  expect(await ask('table', { variable: 'rows', offset: 248 })).toEqual({
    columns: ['n'],
    rows: [['248'], ['249']],
    total: 250,
    next: 250,
  });
  expect(await refusalOf(() => ask('table', { variable: 'exit()' }))).toBe('notebook_variable_unknown');
  const printed = await run(`for _ in range(500): print('😀' * 1000)\nprint('the end')`);
  const whole = printed.map((output) => output.text ?? '').join('');
  // An emoji counts as two in a JavaScript string, so each print gives 2 * 1000 + 1 = 2001, and
  // the last line adds 8. In UTF-8 this is about 2 MB, far above the 512 KiB at which a session
  // ends over one line, so it has to come in several answers.
  expect([whole.length, whole.slice(-8)]).toEqual([500 * 2001 + 8, 'the end\n']);
  expect((await run(`'x' * 1_000_000`))[0]).toMatchObject({ type: 'execute_result', truncated: true });
  expect(await refusalOf(() => ask('poll', {}, { ...actor, ownerId: 'other' }))).toBe('notebook_session_closed');

  // This cell never finishes, so the wait is for its first printed text and not for "done".
  await run(`import time\nprint('looping', flush=True)\nwhile True: time.sleep(0.1)`, 'stream');
  await ask('interrupt');
  expect((await outputsUntil('done')).map(({ ename }) => ename)).toContain('KeyboardInterrupt');
  await ask('restart');
  expect((await ask('variables')).rows).toEqual([]);

  const [{ text }] = await run(`import subprocess\nprint(subprocess.Popen(['sleep', '300']).pid)`);
  await ask('close');
  // Signal 0 only asks whether the process exists. ESRCH shows that even a program started by a
  // cell is gone.
  await expect.poll(() => refusalOf(() => process.kill(Number(text), 0)), patience).toBe('ESRCH');
});

// The flag -S leaves out the installed packages, so the import fails and the message on stderr
// becomes the code. The 600,000 characters without a line end pass the limit of 524,288 bytes.
test.each([
  ['lacks the client', ['-S', ...BRIDGE], 'notebook_install_jupyter_client_in_selected_python'],
  ['says no JSON', ['-c', `import time; print('hello', flush=True); time.sleep(300)`], 'notebook_session_closed'],
  [
    'says no end of line',
    ['-c', `import sys; print('x' * 600_000, end='', flush=True); sys.stdin.read()`],
    'notebook_session_closed',
  ],
])('a bridge that %s ends its session', async (_, argv, code) => {
  const { ask, sessions } = setUp(argv);
  expect([await refusalOf(() => ask('start')), sessions.active]).toEqual([code, 0]);
  await sessions.dispose();
});

test('a server whose kernel was not seen to end fails the shutdown', async () => {
  // The first input takes the line with the server's headers, the second the start request, which
  // has sequence 1. The end of the remote kernel is never reported.
  const lines = `print('{"sequence":0,"value":{"remoteStarted":true}}\\n{"sequence":1,"ok":true}', flush=True)`;
  const { ask, sessions, close } = setUp(['-c', `import sys; input(); input(); ${lines}; sys.stdin.read()`]);
  await ask('start', { server: { url: 'http://server.test' } });
  await expect(sessions.dispose()).rejects.toMatchObject({
    errors: [{ code: 'notebook_remote_shutdown_unconfirmed' }],
  });
  expect(close).toHaveBeenCalledOnce();
});

test('a secret that is printed in two parts ends the session before the second is told', async () => {
  const guard = (text: string): void => {
    if (text.includes('made-up-token')) throw new Error('echo');
  };
  const answer = (sequence: number, text: string) =>
    `input(); print('{"sequence":${sequence},"ok":true,"value":{"outputs":[{"text":"${text}"}]}}', flush=True)`;
  // Neither part holds the token. Only the printed text that the session keeps across answers
  // joins them, so its guard throws at the second.
  const { ask } = setUp(['-c', `input(); ${answer(1, 'made-up')}; ${answer(2, '-token')}; input()`], { guard });
  await ask('start', { server: { url: 'http://server.test' } });
  expect(await refusalOf(() => ask('poll'))).toBe('notebook_session_closed');
});

test('a cell runs on a server at its pinned address, and one that echoes the token ends the session', async () => {
  // The probe lets the system choose a free port and gives it up again for the server.
  const [token, probe] = ['made-up-token', createServer()];
  await once(probe.listen(0, '127.0.0.1'), 'listening');
  const { port } = probe.address() as AddressInfo;
  await once(probe.close(), 'close');
  const headers = { authorization: `token ${token}` };
  const guard = (text: string): void => {
    if (text.includes(token)) throw new Error('echo');
  };
  const { ask, run, sessions, env } = setUp(BRIDGE, { headers, guard });
  const options = ['--allow-root', '--no-browser', '--ip=127.0.0.1', `--port=${port}`, `--ServerApp.token=${token}`];
  const server = spawn(program('jupyterServer'), [...options, '--ServerApp.allow_remote_access=True'], {
    env,
    cwd: env.HOME,
    stdio: 'ignore',
  });
  onTestFinished(async () => {
    if (server.kill()) await once(server, 'exit');
  });
  const kernels = () => fetch(`http://127.0.0.1:${port}/api/kernels`, { headers }).then((answer) => answer.json());
  await expect.poll(kernels, patience).toEqual([]);

  // A name under .invalid never resolves, so the cell can run only through the pinned address.
  await ask('start', { server: { url: `http://server.invalid:${port}` } });
  expect((await run('6 * 7'))[0].data).toEqual({ 'text/plain': '42' });
  // The source holds the token in two parts; only the output has it whole.
  expect(await refusalOf(() => run(`print('made-up' + '-token')`))).toBe('notebook_session_closed');
  await sessions.forget(() => true);
  await expect.poll(kernels, patience).toEqual([]);
});
