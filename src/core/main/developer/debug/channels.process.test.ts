/*
 * Checks the debug channels against scripted adapters, without a real debugger. The first test
 * goes through a whole host and the API of its windows. The next two call the registered handlers
 * directly, because they need collaborators for prepared tests and assistant tasks. The last feeds
 * made-up tool output to the process listing.
 */
import { expect, test } from 'vitest';
import type { Call, ChannelRegistrar } from '#contracts/shared/channels/host.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import type { DebugIpcPorts } from '../../ipc/developer/debug-ports.ts';
import { registerDebugIpc } from '../../ipc/developer/register-debug-ipc.ts';
import type { WindowDebugging } from '../../ipc/developer/window-debugging.ts';
import { apiOf } from '../../bootstrap/testing.ts';
import { listAttachProcesses } from './attach-processes.ts';
import { startDebugHost } from './testing/debug-host.ts';
import { scriptedAdapter, startScriptedManager } from './testing/scripted-manager.ts';

const { signal } = new AbortController();

test(
  'a start needs a fresh admission and an open root, and its session is its window’s alone',
  { timeout: 60_000 },
  async () => {
    const debug = await startDebugHost({ 'sub/a.x': '' }, [scriptedAdapter({})]);
    const { api } = debug;
    const launch = debug.launchOf({ type: 'scripted' });
    const options = await debug.admitted();
    // The folder `sub` lies inside the open root but is not itself one. The refused start still
    // spends its admission, which is why the same options fail as already used on the next call.
    expect(await api.debugStart(launch, { ...options, cwd: debug.at('sub') })).toEqual({
      ok: false,
      error: 'Debug workspace root is not open',
    });
    await expect(api.debugStart(launch, options)).rejects.toThrow('Debug start admission is missing or already used');
    await expect(debug.start({ _vornTestToken: 'token' })).rejects.toThrow('Test debug runner or token unavailable');
    await expect(debug.start({ type: 'scripted', envFile: '/etc/passwd' })).rejects.toThrow('workspace-relative');
    await expect(api.debugSetTemporaryBreakpoints('task', debug.at('sub/a.x'), [])).rejects.toThrow(
      'Debug task authority is unavailable',
    );
    // Refused starts must leave no trace: not one event may have reached the window so far.
    expect(debug.events).toEqual([]);

    const id = await debug.start({ type: 'scripted' });
    const other = apiOf(debug.openWindow());
    await expect(other.debugEvaluate(id, '1')).rejects.toThrow(t('debug.sessionGone'));
    // Stopping another window's session does not reject, unlike evaluating in it. It has no effect
    // either, as the session is still `running` below.
    await other.debugStop(id);
    expect([await other.debugSessions(), await api.debugSessions()]).toMatchObject([
      [],
      [{ sessionId: id, status: 'running' }],
    ]);
    // The cast gets a context past the type check that the channel does not accept, so that the
    // check of arguments at run time is reached.
    await expect(api.debugEvaluate(id, '1', 1, 'console' as never)).rejects.toMatchObject({
      code: 'invalid_ipc_arguments',
    });
  },
);

/** The handlers alone, over a manager and with collaborators that the host does not have by itself. */
function handlersOver(
  { manager, root }: ReturnType<typeof startScriptedManager>,
  collaborators: Partial<DebugIpcPorts>,
) {
  // Handlers are kept by channel name, so a test can call one without any IPC.
  const handlers = new Map<string, (...args: unknown[]) => Promise<unknown>>();
  const take = ({ name }: { name: string }, handler: never): unknown => handlers.set(name, handler);
  const registrar = { handle: take, on: take };
  const debugging = {
    manager,
    news: { flush() {} },
    overlayOwners: new Set(),
    noteRoot() {},
  } as unknown as WindowDebugging;
  registerDebugIpc(registrar as unknown as ChannelRegistrar, {
    debuggingFor: () => debugging,
    // A test that got as far as preparing an ordinary launch would fail here; prepared tests and
    // tasks must not need it.
    prepareLaunch: () => expect.unreachable(),
    adapters: () => [],
    assertReadablePath: (path) => path,
    // Only the manager's own root counts as open, so `/closed` is refused below.
    workspaceRoot: (path) => (path === root ? root : null),
    resolveExecutable: () => null,
    ...collaborators,
  });
  return (name: string, ...args: unknown[]) => handlers.get(name)!({ signal, assertCurrent() {} } as Call, ...args);
}

// The last column is the list of exit codes the observer must get: the 3 that the script reports,
// or 1 when no adapter has the type.
test.each([
  ['ends', 'scripted', [3]],
  ['has no adapter', 'unknown', [1]],
])('a prepared test that %s tells its observer of one end', { timeout: 60_000 }, async (_name, type, expected) => {
  const debug = startScriptedManager({
    launch: [{ event: 'initialized' }, { answer: {} }],
    pause: [{ event: 'exited', body: { exitCode: 3 } }],
  });
  const exits: unknown[] = [];
  const texts: string[] = [];
  const configuration = { name: 'Test', type, request: 'launch' } as const;
  const observer = { onData: (text: string) => texts.push(text), onExit: (code: unknown) => exits.push(code) };
  const call = handlersOver(debug, { tests: { consumeDebug: () => ({ configuration, observer }) } });
  // The call must not reject even when there is no adapter; the observer is told instead.
  await call(
    'debug:start',
    { ...configuration, _vornTestToken: 't' },
    { cwd: debug.root, admissionId: debug.manager.claimStart() },
  );
  // Asking for `pause` plays the script above, whose `exited` event carries the code 3.
  for (const session of debug.manager.sessions()) await session.resume('pause');
  await expect.poll(() => exits).toEqual(expected);
  expect(texts).toEqual(debug.outputs('heard'));
});

test('a task lays temporary breakpoints only inside its own open project', async () => {
  const debug = startScriptedManager({});
  const call = handlersOver(debug, {
    taskOwner: (_page, taskId) => ({ projectRoot: taskId === 'closed' ? '/closed' : debug.root }),
  });
  // The root itself is not a file within the project. The sibling's path begins with the same text
  // as the root, so a plain comparison of prefixes would wrongly let it in.
  for (const outside of [debug.root, `${debug.root}-sibling/a.x`]) {
    await expect(call('debug:temporary-set', 'task', outside, [])).rejects.toThrow('outside the task project');
  }
  // This path does lie inside the task's project, so the refusal can only come from that project
  // not being open.
  await expect(call('debug:temporary-set', 'closed', '/closed/a.x', [])).rejects.toThrow('no longer open');
  await call('debug:temporary-set', 'task', `${debug.root}/a.x`, [{ line: 1 }]);
});

test('of too many processes the newest are listed, by name', async () => {
  const list = (stdout: string, platform: NodeJS.Platform, code = 0) =>
    listAttachProcesses(async () => ({ code, stdout, stderr: '' }), signal, platform);
  const many = Array.from({ length: 600 }, (_, index) => `  ${index + 1} old`).join('\n');
  // Of these extra lines only 9000 is valid. The name of 9001 is one character over the 256
  // allowed, 9002 holds a control character, 0 is not a positive id and the last has no id.
  const listed = await list(
    `${many}\n 9000 /usr/bin/node  \n9001 ${'x'.repeat(257)}\n9002 a\u0007b\n0 idle\nrubbish`,
    'linux',
  );
  // The 500 kept are 9000 and the ids 600 down to 102. Sorting by name then puts `node` before
  // `old`, and equal names go by rising id, so 102 follows.
  expect([listed.length, ...listed.slice(0, 2)]).toEqual([500, { id: 9000, name: 'node' }, { id: 102, name: 'old' }]);
  expect(await list('{"ProcessId":4,"Name":"System"}', 'win32')).toEqual([{ id: 4, name: 'System' }]);
  await expect(list('', 'linux', 1)).rejects.toThrow('Enter a processId or port');
});
