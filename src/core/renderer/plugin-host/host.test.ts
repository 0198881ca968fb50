/*
 * Exercises the whole plugin host against a test window with simulated workers, clock and host
 * calls. Most cases start a window with a few plugins, cause an event such as a command, a lost
 * worker or a switch, let the window settle, and compare the recorded history, notices and
 * failures. Plugin objects are deliberately changed in the middle of a test, since the window
 * reads them again at its next listing or start. Leftover bearers, timers and refs are counted to
 * show that an ended plugin holds nothing.
 */
import { expect, test, vi } from 'vitest';
import { PLUGIN_ACTIVATION_DEADLINES } from '#contracts/plugin-api/activation/limits.ts';
import { IMPLEMENTED_PLUGIN_REF_KINDS } from '#contracts/plugin-api/contracts/refs.ts';
import type { PluginManifest } from '#contracts/plugin-api/packages/manifest.ts';
import { PLUGIN_CONTAINER_CODES, PLUGIN_CONTAINER_LATE } from '#contracts/plugin-api/workers/container.ts';
import { createTestPluginHost, EAGER, type TestCall, type TestPlugin } from './testing.ts';

/**
 * Stands for a hook that hangs: its promise neither resolves nor rejects, so only the host can end
 * the wait.
 */
const never = (): Promise<void> => new Promise(() => undefined);
const nothing = (): void => undefined;
const fail = (): never => {
  throw new Error('broken');
};
const provides = { services: { provides: [{ name: 'notes', version: 1 }] } };
const requires = (selection: 'single' | 'user' = 'single'): Partial<PluginManifest> => ({
  services: { requires: [{ name: 'notes', version: 1, selection }] },
});

/**
 * The start itself isn't awaited; a test goes on from whatever the window has done once it has
 * settled.
 */
async function started(plugins: readonly TestPlugin[], internals?: Parameters<typeof createTestPluginHost>[1]) {
  const window = createTestPluginHost(plugins, internals);
  void window.host.passes.start();
  await window.settle();
  return window;
}

// Both commands are given before the plugin is up, and they come to one start and one run. The
// single gesture pays for the first clipboard write; the second is refused as consumed, and a call
// from outside a command lacks consent altogether.
test('only the eager plugin starts; a command starts the other, runs once and has one gesture', async () => {
  const outcomes: unknown[] = [];
  const copy = async (call: TestCall): Promise<void> => {
    // A refusal is kept as text, so the command itself goes on and both outcomes can be compared.
    for (const text of ['first', 'second']) outcomes.push(await call('clipboard.writeText', text).catch(String));
  };
  const { host, history, clipboard, worker, settle } = await started([
    { id: 'eager', manifest: EAGER },
    { id: 'waiting', commands: { copy } },
  ]);
  expect(history).toEqual(['start eager']);
  host.executeCommand('copy');
  host.executeCommand('copy');
  await settle();
  expect(history).toEqual(['start eager', 'start waiting', 'run copy']);
  expect(outcomes).toEqual([null, expect.stringContaining('action_context_consumed')]);
  await expect(worker('waiting').call('clipboard.writeText', 'from a timer')).rejects.toThrow('consent_required');
  expect(clipboard).toEqual(['first']);
});

// The consumer doesn't get to start at all, so its failure names the provider's readiness and not
// an error of its own. Reloading either of the two must clear both failures.
test.each(['provider', 'consumer'])(
  'a failed provider is told once, and stays down until the %s is reloaded',
  async (id) => {
    const provider: TestPlugin = { id: 'provider', manifest: provides, activate: fail };
    const { host, history, notices, bearers, settle } = await started([
      provider,
      { id: 'consumer', manifest: { ...EAGER, ...requires() } },
      { id: 'other', manifest: EAGER },
    ]);
    // Another listing must neither try the provider again nor add a second notice, which is why
    // history and notices are compared only after it.
    await host.syncEnabled();
    // Sorted, because the order in which these two start isn't part of what is tested.
    expect(history.toSorted()).toEqual(['start other', 'start provider']);
    expect(notices).toEqual([expect.stringContaining('broken')]);
    expect([host.getFailure('provider'), host.getFailure('consumer')]).toEqual([
      expect.stringContaining('broken'),
      'Plugin provider readiness failed',
    ]);
    expect([...bearers.keys()]).toEqual(['other']);

    // The cause is removed before the reload, so a consumer that still stayed down would be held
    // by a remembered failure.
    provider.activate = nothing;
    await host.reload(id);
    await settle();
    expect(host.failures.size).toBe(0);
    await host.syncEnabled();
    expect(host.isActive('consumer')).toBe(true);
  },
);

test('what a failed plugin declares does not come back for a moment with each listing', async () => {
  const { host, settle } = await started([
    { id: 'broken', manifest: EAGER, activate: fail },
    { id: 'sound', manifest: EAGER },
  ]);
  const declared: string[][] = [];
  // Joined after the start, so it records only the lists made by the sync below. Both of them must
  // already lack the broken plugin, not just the final one.
  host.features.join({ syncDeclared: (entries) => declared.push(entries.map(({ id }) => id)) });
  await host.syncEnabled();
  await settle();
  expect(declared).toEqual([['sound'], ['sound']]);
});

// Each row hangs a different hook of the same eager plugin. A command of another plugin must still
// run, and the stop must still finish.
test.each(['activate', 'ready', 'deactivate'] as const)(
  'a plugin that hangs in %s holds up neither the others nor the stop',
  async (hook) => {
    const { host, history, bearers, notices, clock, settle } = await started([
      { id: 'before', manifest: EAGER },
      { id: 'hanging', manifest: EAGER, [hook]: never },
      { id: 'later', commands: { go: nothing } },
    ]);
    host.executeCommand('go');
    await settle();
    expect(history).toContain('run go');
    const stopped = vi.fn<() => void>();
    void host.stop().then(stopped);
    // Half of the ready deadline: the stop has to finish without waiting for the hanging hook's
    // full time.
    await settle(PLUGIN_ACTIVATION_DEADLINES.readyMs / 2);
    expect(stopped).toHaveBeenCalledOnce();
    // The hanging plugin is left out on purpose, as it can't be expected to report a stop in every
    // row.
    expect(history).toEqual(expect.arrayContaining(['stop before', 'stop later']));
    expect([bearers.size, notices, clock.pendingTimers]).toEqual([0, [], 0]);
  },
);

// Each row ends the plugin by another route and the same leftovers are checked afterwards, so a
// new way to end a plugin belongs in this table.
test.each<[string, (window: Awaited<ReturnType<typeof started>>, plugin: TestPlugin) => unknown]>([
  ['its page is lost', ({ worker }) => worker('busy').transport.onfault?.('plugin_container_gone', 'gone')],
  ['it breaks the protocol', ({ worker }) => worker('busy').send({ type: 'nonsense' })],
  ['it is switched off', ({ host }, plugin) => Object.assign(plugin, { enabled: false }) && host.syncEnabled()],
  ['the project changes', ({ host }) => host.passes.suspend()],
  ['the host drains it', ({ host }) => host.quiesce({ opId: 'update', phase: 'draining', order: ['busy'] })],
  ['the window closes', ({ host }) => host.stop()],
])('nothing of a plugin stays when %s', async (_cause, end) => {
  // Leaves a child scope and an unanswered menu open, so the command is still under way when the
  // end comes.
  const hold = async (call: TestCall): Promise<void> => {
    await call('scope.detach.open', 'child');
    await call('ui.showMenu', [{ id: 'a', label: 'A' }]);
  };
  const plugin: TestPlugin = { id: 'busy', commands: { hold } };
  const closeMenu = vi.fn<() => void>();
  const window = await started([plugin], { showMenu: () => closeMenu });
  const { host, bearers, clock, settle } = window;
  const disposed = vi.fn<() => void>();
  // The plugin isn't eager, so this feature joins before its worker is made. The callback owned by
  // the scope shows whether that scope ends exactly once.
  host.features.join({ worker: ({ scope }) => scope.own(() => disposed()) && {} });
  host.executeCommand('hold');
  await settle();
  const { refBudget } = host.runtimes.factory;
  // Proves that the menu is really open; without it, the count of zero at the end would show
  // nothing.
  expect(refBudget.live('DialogRef')).toBe(1);
  await end(window, plugin);
  await settle();
  // Filtering by kind makes a failed run name the refs that were left over.
  expect(IMPLEMENTED_PLUGIN_REF_KINDS.filter((kind) => refBudget.live(kind) > 0)).toEqual([]);
  expect([bearers.size, clock.pendingTimers, host.runtimes.workers.size]).toEqual([0, 0, 0]);
  expect([host.contributions.hasCommand('hold'), closeMenu.mock.calls.length]).toEqual([false, 1]);
  expect(disposed).toHaveBeenCalledOnce();
});

// Losing a worker is no failure: even an eager plugin rests through a listing and comes back with
// a command. After a protocol breach the command doesn't start it again, so the history stays at
// three entries.
test('a lost worker waits for its next command; one that broke the protocol stays failed', async () => {
  const { host, history, worker, settle } = await started([
    { id: 'eager', manifest: EAGER, commands: { go: nothing } },
  ]);
  await host.syncEnabled();
  worker('eager').transport.onfault?.('plugin_container_gone', 'gone');
  await settle();
  await host.syncEnabled();
  expect(history).toEqual(['start eager']);
  host.executeCommand('go');
  await settle();
  expect(history).toEqual(['start eager', 'start eager', 'run go']);

  worker('eager').send({ type: 'nonsense' });
  await settle();
  host.executeCommand('go');
  await settle();
  expect([history.length, host.failures.has('eager')]).toEqual([3, true]);
});

// Switching off either the consumer or its provider must wipe the memory of the loss, so that the
// consumer comes back by itself with the next listing and without a command.
test.each([
  ['its provider', 'provider', false],
  ['the plugin itself', 'consumer', false],
  ['the plugin itself, quickly,', 'consumer', true],
])('a plugin whose worker was lost runs again once %s is switched off and on', async (_name, id, isQuick) => {
  const plugins: TestPlugin[] = [
    { id: 'provider', manifest: provides },
    { id: 'consumer', manifest: { ...EAGER, ...requires() } },
  ];
  const { host, worker, settle } = await started(plugins);
  const switched = plugins.find((plugin) => plugin.id === id)!;
  // In the first round the loss has been dealt with before the switch. In the second the switch
  // comes while the loss is still being handled.
  for (const hasEnded of [true, false]) {
    worker('consumer').transport.onfault?.('plugin_container_gone', 'gone');
    if (hasEnded) await settle();
    const off = host.stoppedDuring(id, async () => {
      switched.enabled = false;
      // The sync is begun before the quick row turns the plugin on again, so both changes fall
      // within one listing.
      const sync = host.syncEnabled();
      // Then no plan ever lacks it.
      if (isQuick) switched.enabled = true;
      await sync;
    });
    await Promise.all([off, settle()]);
    switched.enabled = true;
    await Promise.all([host.syncEnabled(), settle()]);
    expect(host.isActive('consumer')).toBe(true);
  }
});

// Unlike a page that is gone, a revoked container leads to a new start without a command, and no
// end reason stays behind.
test('a worker whose package was replaced elsewhere starts again at once', async () => {
  const { host, history, worker, settle } = await started([{ id: 'eager', manifest: EAGER }]);
  await host.syncEnabled();
  worker('eager').transport.onfault?.('plugin_container_revoked', 'replaced');
  await settle();
  expect([history, host.runtimes.endReason('eager')]).toEqual([['start eager', 'start eager'], undefined]);
});

test('a held command asks once for the provider, starts that first, and then runs', async () => {
  // Picks the second option, so a host that simply took the first provider would be noticed.
  const pick = vi.fn<(title: unknown, options: readonly { value: string }[]) => Promise<string>>(
    async (_title, options) => options[1]!.value,
  );
  const { host, history, settle } = await started(
    [
      { id: 'first', manifest: provides },
      { id: 'second', manifest: provides },
      { id: 'consumer', manifest: requires('user'), commands: { go: nothing } },
    ],
    { pick },
  );
  expect(host.getHoldReason('consumer')).toContain('notes');
  host.executeCommand('go');
  host.executeCommand('go');
  await settle();
  await host.stop();
  expect(pick).toHaveBeenCalledOnce();
  // The dependency decides both orders: the provider starts before its consumer and stops after
  // it. Two commands gave one question and one run.
  expect(history).toEqual(['start second', 'start consumer', 'run go', 'stop consumer', 'stop second']);
});

// All three files are opened before the handler's start has finished. Each needs its own answer,
// in the order of opening, whether the start succeeds or fails.
test.each([
  [nothing, ['open a', 'open b', 'open c']],
  [fail, ['undelivered a', 'undelivered b', 'undelivered c']],
])('each file that is opened while its handler starts gets its answer', async (activate, expected) => {
  const { host, settle } = await started([{ id: 'viewer', activate }]);
  // Makes the first listed plugin, here the viewer, the owner of any path.
  host.features.join({ ports: { fileOwnerAmong: (entries) => entries[0]?.id ?? null } });
  const answers: string[] = [];
  for (const path of 'abc') {
    const tell = (what: string) => () => void answers.push(`${what} ${path}`);
    expect(host.openFileWhenHandlerArrives(path, tell('open'), tell('undelivered'))).toBe(true);
  }
  await settle();
  expect(answers).toEqual(expected);
});

// Both declare the same event, so an activation by event alone would start both. Going by plugin
// id starts just the one, and an undeclared contribution is rejected.
test('two plugins that declare the same agent contribution each start for their own', async () => {
  const manifest = { activationEvents: ['onAgent:review'] };
  const { host, history } = await started([
    { id: 'first', manifest },
    { id: 'second', manifest },
  ]);
  await host.deferred.activateForAgent('second', 'review');
  expect(history).toEqual(['start second']);
  await expect(host.deferred.activateForAgent('first', 'other')).rejects.toThrow('does not declare');
});

test('an agent contribution of a plugin that has failed says so', async () => {
  const { host } = await started([
    { id: 'broken', manifest: { activationEvents: ['onAgent:review'] }, activate: fail },
  ]);
  // The first demand resolves although the plugin breaks in it. Only the next one meets the
  // recorded failure and rejects.
  await host.deferred.activateForAgent('broken', 'review');
  await expect(host.deferred.activateForAgent('broken', 'review')).rejects.toThrow('Plugin broken readiness failed');
});

/** A window whose plugin "waiting" is refused its container, that many times. */
async function refusing(times: number, reason: string = PLUGIN_CONTAINER_LATE.start, plugin?: Partial<TestPlugin>) {
  const activate = vi.fn<() => unknown>();
  const window = createTestPluginHost([{ id: 'waiting', commands: { go: nothing }, activate, ...plugin }]);
  // Reports the fault while activate is still running and then hangs, so the attempt can end only
  // through the fault and not through the hook.
  const refuse = (): Promise<void> => {
    const code = PLUGIN_CONTAINER_CODES.unavailable;
    window.worker('waiting').transport.onfault?.(code, `${code}: ${reason}`);
    return never();
  };
  // Queues one refusal for each time; later activations fall back to the plain mock and succeed.
  for (let time = 0; time < times; time++) activate.mockImplementationOnce(refuse);
  void window.host.passes.start();
  // Returns without settling, so that a test can place its own demands while the first start is
  // still open.
  await window.host.passes.prepared();
  return { ...window, activate };
}

// A late container is tried again, up to three starts in all: one refusal gives two starts and no
// notice, three give three starts and one notice. Any other reason ends it at the first. The two
// demands share these attempts.
test.each([
  [PLUGIN_CONTAINER_LATE.start, 1, { starts: 2, told: 0 }],
  [PLUGIN_CONTAINER_LATE.session, 3, { starts: 3, told: 1 }],
  ['the package is no longer admitted', 1, { starts: 1, told: 1 }],
])('demands that nobody waits on and that meet "%s" %i time(s) make for %o', async (reason, times, expected) => {
  const { host, activate, notices, settle } = await refusing(times, reason);
  for (let demand = 0; demand < 2; demand++) void host.deferred.activateForEvent(['waiting']);
  await settle();
  expect({ starts: activate.mock.calls.length, told: notices.length }).toEqual(expected);
  expect([host.isActive('waiting'), host.failures.size]).toEqual(expected.told === 0 ? [true, 0] : [false, 1]);
});

// Both windows meet the same single refusal. The only difference is the extra demand placed before
// settling, which turns a notice into a second, successful start.
test('a late start with the window is told at once, unless a tab of the session has it tried again', async () => {
  const alone = await refusing(1, undefined, { manifest: EAGER });
  await alone.settle();
  expect([alone.notices.length, alone.host.isActive('waiting')]).toEqual([1, false]);
  const wanted = await refusing(1, undefined, { manifest: EAGER });
  void wanted.host.deferred.activateForEvent(['waiting']);
  await wanted.settle();
  expect([wanted.notices.length, wanted.host.isActive('waiting')]).toEqual([0, true]);
});

// The background demand has the start repeated and it succeeds, but the command isn't run late:
// the history has two starts and no "run go", and the person gets one notice.
test('whoever runs a command hears that its plugin came too late, also when that is tried again', async () => {
  const { host, history, notices, settle } = await refusing(1);
  void host.deferred.activateForEvent(['waiting']);
  host.executeCommand('go');
  await settle();
  expect([history, notices.length]).toEqual([['start waiting', 'start waiting'], 1]);
});

test('an unattended demand that keeps meeting moved facts is reported once, and the plugin goes on waiting', async () => {
  const { host, api, reports, notices } = await started([{ id: 'moving' }]);
  // Rejects every time, so the three calls below are the host's own limit and not a success at the
  // third try.
  const prepare = vi.spyOn(api, 'pluginsPrepareRuntime').mockRejectedValue(new Error('plugin_activation_facts_fenced'));
  await host.deferred.activate('moving', 'background', true);
  expect([prepare.mock.calls.length, reports, notices]).toEqual([3, ['moving: plugin_activation_facts_moved'], []]);
  // Still pending means that a later demand can start it; running out of tries isn't recorded as a
  // failure.
  expect(host.deferred.isPending('moving')).toBe(true);
});

test.each([
  ['untrusted', { attestation: 'untrusted' }],
  ['of another declaration', { declarationTag: 'b'.repeat(64) }],
] as const)('code that the host admits as %s reaches no worker, and its bearer is released', async (_name, change) => {
  const { host, api, history, bearers } = await started([{ id: 'doubtful' }]);
  // Starts from an answer the host really gives, so exactly one member is wrong in each row and
  // the refusal can be laid to that member.
  const admitted = await api.pluginsPrepareRuntime('doubtful');
  vi.spyOn(api, 'pluginsPrepareRuntime').mockResolvedValue({ ...admitted, ...change });
  await host.deferred.activate('doubtful');
  expect([history, bearers.size, host.getFailure('doubtful')]).toEqual([[], 0, 'plugin_code_preparation_invalid']);
});

test('a drained plugin can’t be started, and runs again when it is released', async () => {
  const { host, history, settle } = await started([{ id: 'notes', commands: { go: nothing } }]);
  await host.deferred.activate('notes');
  const notice = { opId: 'update', order: ['notes'] };
  // The counts are taken before the plugins are deactivated, so the report still lists a plugin
  // that has stopped by the time it arrives.
  expect(await host.quiesce({ ...notice, phase: 'draining' })).toEqual({ notes: { dialogs: 0, drafts: 0 } });
  host.executeCommand('go');
  await settle();
  expect(await host.quiesce({ ...notice, phase: 'released', committed: true })).toEqual({ notes: 'ready' });
  // No "run go" appears: the command given during the drain is neither run then nor kept for the
  // release.
  expect(history).toEqual(['start notes', 'stop notes', 'start notes']);
});

test.each([
  ['stays off', true, ['start notes', 'stop notes']],
  ['goes on when the switch fails', false, ['start notes', 'stop notes', 'start notes']],
])('a plugin that is still asked for while it is switched off %s', async (_outcome, succeeds, expected) => {
  const plugin: TestPlugin = { id: 'notes', manifest: { activationEvents: ['onAgent:review'] } };
  const { host, api, history, notices, settle } = await started([plugin]);
  await host.deferred.activateForAgent('notes', 'review');
  const listed = vi.spyOn(api, 'pluginsRuntimeList');
  const switched = host.stoppedDuring('notes', async () => {
    // Asks for the plugin in the middle of the switch. The demand must not start it now, yet it
    // must not be lost if the switch fails.
    await host.deferred.activate('notes');
    expect(history).toEqual(['start notes', 'stop notes']);
    if (!succeeds) fail();
    Object.assign(plugin, { enabled: false });
    await host.syncEnabled();
  });
  // Turns both outcomes into a value: undefined for success, the error's text for a failure that
  // has to reach the caller.
  expect(await switched.then(nothing, String)).toBe(succeeds ? undefined : 'Error: broken');
  await settle();
  expect([history, notices]).toEqual([expected, []]);
  // Either way the switch costs one listing, and the demand made meanwhile adds none.
  expect(listed).toHaveBeenCalledOnce();
});

test('a plugin that comes back with a failing ready hook is reported as failed', async () => {
  let isBroken = false;
  const ready = (): void => {
    if (isBroken) throw new Error('No index');
  };
  const { host } = await started([{ id: 'notes', manifest: EAGER, ready }]);
  const notice = { opId: 'update', order: ['notes'] };
  await host.quiesce({ ...notice, phase: 'draining' });
  // Changed between drain and release, so the first start was sound and only the ready hook of the
  // second throws.
  isBroken = true;
  expect(await host.quiesce({ ...notice, phase: 'released', committed: true })).toEqual({ notes: 'failed' });
});

test('a plugin that is switched off while it comes back has not failed', async () => {
  const plugin: TestPlugin = { id: 'notes', manifest: EAGER };
  const { host } = await started([plugin]);
  const notice = { opId: 'update', order: ['notes'] };
  await host.quiesce({ ...notice, phase: 'draining' });
  // Not awaited, so the switch below overlaps the release. By the time of its report the plugin
  // has left the plan, is not active and has no failure, so the release leaves it out and answers
  // an empty object.
  const released = host.quiesce({ ...notice, phase: 'released', committed: true });
  await host.stoppedDuring('notes', async () => {
    Object.assign(plugin, { enabled: false });
    await host.syncEnabled();
  });
  expect(await released).toEqual({});
});

// Three syncs follow, but only two things changed: the value set by the worker and its removal. A
// sync that finds nothing new must send nothing.
test('a worker hears of each change of its settings once, also of a removal', async () => {
  const { host, worker, configs, settle } = await started([{ id: 'notes', manifest: EAGER }]);
  await worker('notes').call('settings.set', 'size', 3);
  host.runtimes.syncSettings();
  configs.delete('notes');
  host.runtimes.syncSettings();
  host.runtimes.syncSettings();
  await settle();
  const changes = worker('notes').received.filter(({ type }) => type === 'setting-changed');
  expect(changes).toMatchObject([
    { key: 'size', value: 3 },
    { key: 'size', removed: true },
  ]);
});

test('the time in a menu is not the command’s, and the choice pays for the clipboard', async () => {
  let choose = nothing;
  // The choice made in the menu becomes the text to copy, so the write can't begin before the
  // person has chosen.
  const ask = async (call: TestCall) =>
    call('clipboard.writeText', await call('ui.showMenu', [{ id: 'a', label: 'A' }]));
  const { host, clipboard, notices, settle } = await started([{ id: 'notes', commands: { ask } }], {
    showMenu([entry]) {
      choose = (entry as { action: () => void }).action;
      return nothing;
    },
  });
  host.executeCommand('ask');
  // Keeps the menu open for five minutes. The command must not be timed out meanwhile, and the
  // later choice has to supply the gesture for the write.
  await settle(5 * 60_000);
  choose();
  await settle();
  expect([clipboard, notices]).toEqual([['a'], []]);
});
