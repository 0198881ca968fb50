/*
 * Tests how plugins run native tools, from one-shot runs and streams to terminals, against real
 * processes. Each test builds its own host through withTool and makes its calls as the plugin
 * "tools", with "other" standing in for a plugin that owns nothing. The operations and their
 * limits come from the manifest in package.ts, so a change there shifts the numbers expected here.
 * Tests that leave processes or launch folders behind wait for them to go, because that happens
 * after the call has returned.
 */
import { expect, it, vi } from 'vitest';
import type { PluginRef } from '#contracts/plugin-api/contracts/refs.ts';
import { isNativeProcessSnapshot } from '#contracts/plugin-api/workers/messages/processes.ts';
import { isProcessAlive } from '#core/main/platform/process/process-alive.ts';
import { SECRET, startProcessHost } from './host.ts';
import { PROCESSES_MANIFEST } from './package.ts';
import { PATIENT } from './waiting.ts';

vi.setConfig({ testTimeout: 60_000 });

/**
 * Fills the slot "token" with the secret that startProcessHost stored under the key "token".
 */
const bindings = { token: { secret: { key: 'token' } } };

/**
 * Starts the host and ties the helpers to the bearer of "tools" and to the tool profile "tool".
 */
async function withTool(manifest?: object) {
  const host = await startProcessHost(manifest);
  const { api, bearer } = host;
  // Reads a stream from its start to its end, page by page. An ended stream can still have unread
  // text, so the loop stops only at an empty page whose state is no longer open.
  async function readAll(stream: PluginRef | null) {
    let [text, cursor] = ['', 0];
    for (;;) {
      await api.textStreamWait(stream!, cursor, 10_000, bearer);
      const page = await api.textStreamRead(stream!, cursor, bearer);
      if (page.text === '' && page.state !== 'open') return { text, state: page.state, failure: page.failure };
      [text, cursor] = [text + page.text, page.cursor];
    }
  }
  const run = (operation: string, params = {}, options = {}, runId?: string) =>
    api.nativeRun('tool', operation, params, options, bearer, runId);
  // The last argument is the id under which the exit events of this process are reported.
  const start = (operation: string, params = {}, options = {}) =>
    api.nativeStart('tool', operation, params, options, bearer, 'receipt');
  return { ...host, readAll, run, start };
}

it('runs an operation in a root, once and as a stream, and its paths come relative', async () => {
  const { api, bearer, folder, run, start, readAll, launchRoots } = await withTool();
  // An empty relativePath means the root itself.
  const cwd = { root: (await api.locateInRoots(folder, bearer))!.root, relativePath: '' };
  const text = 'src/a.c and . and <path>/b.c\n';
  // stderr is null rather than empty because the operation discards it. The stream below must give
  // the same text.
  expect(await run('where', {}, { cwd })).toEqual({ terminationCode: 'exit', exitCode: 0, stdout: text, stderr: null });
  expect(await readAll((await start('whereStream', {}, { cwd })).stdout)).toEqual({
    text,
    state: 'ended',
    failure: null,
  });
  // Makes the folder a repository first, so that the declared git status has something to report.
  expect(await api.exec('git', ['init', '-q'], folder, null, bearer)).toMatchObject({ code: 0 });
  expect((await api.nativeRun('git', 'status', {}, { cwd }, bearer)).stdout).toContain('No commits yet');
  await vi.waitFor(() => expect(launchRoots()).toEqual([]), PATIENT);
});

it('refuses what the declaration does not allow, and keeps nothing of it', async () => {
  const { api, bearer, folder, run, launchRoots } = await withTool();
  // The calls are wrapped in functions so that each starts only when its turn comes and its
  // rejection is awaited at once. "serve" is declared, but as a child, so run does not know it.
  // The letter "я" takes two bytes in UTF-8: 2,097,153 of them make 4,194,306 bytes, just over 4
  // MiB, though the character count is far below that.
  const refusals: [() => Promise<unknown>, string][] = [
    [() => run('shell'), 'native_operation_undeclared'],
    [() => run('serve'), 'native_operation_undeclared'],
    [() => run('flood', { value: '--option' }), 'native_params_invalid: value'],
    [() => run('flood', { value: '4' }, { stdin: '' }), 'this operation takes no initial stdin'],
    [() => run('flood', { value: '4' }, { cwd: folder }), 'native_cwd_refused'],
    [() => run('where'), 'native_cwd_refused'],
    [() => run('where', {}, { cwd: '/etc' }), 'native_cwd_refused'],
    [() => run('leak'), 'slot token is required'],
    [() => run('leak', {}, { bindings: { token: { secret: { key: 'none' } } } }), 'slot token has no stored secret'],
    [() => run('file', {}, { bindings: { key: bindings.token } }), 'slot key is not a supported key'],
    [() => api.nativeStart('tool', 'contexts', {}, null, bearer), 'a projected stream this host cannot project'],
    [() => api.exec('cat', [], null, { stdin: 'я'.repeat(2 * 1024 * 1024 + 1) }, bearer), 'at most'],
  ];
  for (const [call, message] of refusals) await expect(call()).rejects.toThrow(message);
  // More often than it has process slots and streams.
  for (let count = 0; count < 34; count += 1) {
    // A failed start has to give back what it took. If it did not, a later round would fail with
    // another message than spawn_failed.
    await expect(api.nativeRun('absent', 'missing', {}, null, bearer)).rejects.toThrow('spawn_failed');
    await expect(api.nativeStart('absent', 'missing', {}, null, bearer)).rejects.toThrow('spawn_failed');
  }
  // As a run, the operation succeeds and reports the missing projector beside an empty stdout.
  // Started as a stream, it was refused outright above.
  expect(await run('contexts')).toMatchObject({
    stdout: null,
    projection: { code: 'native_output_projector_missing' },
  });
  expect(launchRoots()).toEqual([]);
});

it('runs nothing for an installed plugin without a profile', async () => {
  // Keeps only the two service profiles, so the ones for tools, commands and terminals are all
  // absent.
  const nativeProfiles = PROCESSES_MANIFEST.nativeProfiles.filter(({ id }) => id.startsWith('service.'));
  const { api, bearer, run } = await withTool({ nativeProfiles });
  await expect(run('sleep')).rejects.toThrow('native_profile_refused');
  await expect(api.exec('true', [], null, null, bearer)).rejects.toThrow('native_profile_refused');
  await expect(api.ptyCreate({ cols: 80, rows: 24, principal: bearer })).rejects.toThrow('native_profile_refused');
});

it('gives a tool its secret, and the plugin no part of it', async () => {
  const { run, start, readAll } = await withTool();
  // The tool reports the length of the secret, which shows that it got it. "a b" comes back whole,
  // so the value was passed as one argument.
  const { stdout } = await run('facts', { value: 'a b' }, { bindings });
  expect(stdout).toEqual({
    value: 'a b',
    length: SECRET.length,
    home: expect.stringContaining('vorn-native-process-'),
  });
  await expect(run('leak', {}, { bindings })).rejects.toMatchObject({ code: 'secret_echo_detected' });
  const { text, failure } = await readAll((await start('leak', {}, { bindings })).stdout);
  // The harmless text before the secret may or may not have been released when the echo was
  // noticed, so both are accepted. The failure is the same either way.
  expect([['', 'token '].includes(text), failure]).toEqual([true, 'secret_echo_detected']);
});

it('bounds a run by its ceiling, its time and its caller, and a long one holds up no other', async () => {
  const { api, bearer, run } = await withTool();
  // Neither call is awaited here, so the runs below have to finish while both are still going. The
  // ids "long" and "command" are what the cancels name later.
  const long = run('sleep', {}, {}, 'long');
  const command = api.exec('sleep', ['60'], null, null, bearer, 'command');
  // The operation allows 4096 bytes. Exactly 4096 pass, while 4100 end the run and leave no
  // partial output.
  expect((await run('flood', { value: '4096' })).stdout).toHaveLength(4096);
  expect(await run('flood', { value: '4100' })).toEqual({
    terminationCode: 'output_limit',
    stdout: null,
    stderr: null,
  });
  expect(await run('sleep', {}, { timeoutMs: 2000 })).toMatchObject({ terminationCode: 'timeout' });
  await Promise.all([api.nativeCancel('long', bearer), api.execCancel('command', bearer)]);
  // A cancelled run resolves with its termination code, and a cancelled command with -1. Neither
  // rejects.
  expect([(await long).terminationCode, (await command).code]).toEqual(['cancelled', -1]);
  // "echo" takes JSON as its initial input and returns a resource, so the result is a reference
  // that has to be read.
  const sealed = await run('echo', {}, { stdin: { a: 1 } });
  expect(await api.readResourceBase64(sealed.stdout as PluginRef, bearer)).toBe(btoa('{"a":1}'));
});

it('feeds a long process by revisions, for its own plugin only', async () => {
  const { api, bearer, other, start, readAll, exits } = await withTool();
  const { process, stdout, stateEvents } = await start('cat');
  // A write names the revision it expects and returns the next: 0 gives 1. Repeating 0 is then a
  // conflict, which keeps a write from being applied twice.
  expect([stateEvents, await api.nativeWrite(process, 0, 'привет\n', bearer)]).toEqual([true, 1]);
  await expect(api.nativeWrite(process, 0, 'again', bearer)).rejects.toThrow('process_input_revision_conflict');
  await expect(api.nativeWrite(process, 1, 'x'.repeat(65_537), bearer)).rejects.toThrow('native_stdin_invalid');
  await expect(api.nativeWrite(process, 1, 'x', other)).rejects.toThrow('invalid_process_ref');
  // A stop by another plugin does not reject, but it changes nothing either: closing the input
  // still works below.
  await api.nativeStop(process, other);
  // The watch begins before the input is closed, so that it is already waiting when the state
  // moves on.
  const change = api.nativeWatch(process, 1, bearer);
  expect(await api.nativeCloseInput(process, 1, bearer)).toBe(2);
  expect((await change).revision).toBeGreaterThan(1);
  // Only the accepted write comes back, so the refused ones never reached the process.
  expect((await readAll(stdout)).text).toBe('привет\n');
  await vi.waitFor(
    () => expect(exits.at(-1)?.nativeState?.snapshot).toMatchObject({ state: 'exited', exitCode: 0 }),
    PATIENT,
  );
  expect(exits.every(({ id, nativeState }) => id === 'receipt' && isNativeProcessSnapshot(nativeState?.snapshot))).toBe(
    true,
  );
  // Stopping a process that has exited releases its reference, and a watch on it is refused from
  // then on.
  await api.nativeStop(process, bearer);
  await expect(api.nativeWatch(process, -1, bearer)).rejects.toThrow('invalid_process_ref');
});

it('holds a process back for a slow reader and loses nothing; a run, which has none yet, goes on', async () => {
  const { api, bearer, run, start, readAll } = await withTool();
  // 24 MiB, or 25,165,824 characters, and none of them read until both calls have returned.
  const value = String(24 * 1024 * 1024);
  const { process, stdout } = await start('floodStream', { value });
  const once = await run('floodStream', { value });
  // The run with the same output has finished by now, while the started process still waits for
  // its reader.
  expect((await api.nativeWatch(process, -1, bearer)).state).toBe('running');
  for (const stream of [stdout, once.stdout as PluginRef])
    expect((await readAll(stream)).text.length).toBe(Number(value));
});

it('ends processes and runs with their plugin', async () => {
  const { api, bearer, run, start, launchRoots } = await withTool();
  // The catch is attached at once, because switching the plugin off may reject this run before it
  // is awaited.
  const running = run('sleep').catch(() => null);
  const { stdout } = await start('sleep');
  await api.textStreamWait(stdout!, 0, 20_000, bearer);
  // The tool prints its process id first. The wait above makes sure that there is text to parse.
  const pid = Number.parseInt((await api.textStreamRead(stdout!, 0, bearer)).text);
  expect(isProcessAlive(pid)).toBe(true);
  await api.pluginsSetEnabled('tools', false);
  await running;
  await vi.waitFor(() => expect([isProcessAlive(pid), launchRoots()]).toEqual([false, []]), PATIENT);
});

it('opens a declared tool in a terminal, once, and probes a command in one', async () => {
  const { api, bearer, other } = await withTool();
  const { runToken } = await api.nativePrepareTerminal('tool', 'shell', { value: 'v' }, { bindings }, bearer);
  const open = (principal: string) => api.ptyCreate({ cols: 200, rows: 24, principal, launch: { runToken } });
  // The refusal of a stranger does not use up the token: its owner can still open the terminal
  // below, though only once.
  await expect(open(other)).rejects.toThrow('unknown or expired');
  let shown = '';
  api.onPtyData(({ data }) => (shown += data));
  api.ptyAttach((await open(bearer)).id, bearer);
  // The terminal shows the length of the secret, 21, as proof that the binding reached the tool.
  await vi.waitFor(() => expect(shown).toContain(`"length":${SECRET.length}`), PATIENT);
  await expect(open(bearer)).rejects.toThrow('unknown or expired');
  const pty = { input: 'typed', captureMs: 20_000 };
  // "test -t 0" succeeds only if stdin is a terminal. Without one the chain stops there and "got"
  // is never printed.
  const probe = await api.exec('sh', ['-c', 'test -t 0 && read line && echo "got $line"'], null, { pty }, bearer);
  expect(probe).toMatchObject({ code: 0, stdout: expect.stringContaining('got typed') });
});

it('lets a plugin write a text stream of its own and seal it', async () => {
  const { api, bearer, other } = await withTool();
  const stream = await api.textStreamCreate({ mode: 'log' }, bearer);
  expect(await api.textStreamAppend(stream, 'line\n', bearer)).toMatchObject({ state: 'open', totalBytes: 5 });
  await expect(api.textStreamFail(stream, other)).rejects.toMatchObject({ code: 'text_stream_unknown' });
  expect(await api.textStreamEnd(stream, bearer)).toBe('ended');
  // The snapshot is taken after the end, so it holds the whole text, here the five bytes of "line"
  // and its line end.
  const sealed = await api.textStreamSnapshot(stream, bearer);
  expect(await api.readResourceBase64(sealed, bearer)).toBe(btoa('line\n'));
});
