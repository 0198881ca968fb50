/*
 * Runs the window side of plugin chrome and some neighbouring bridges against real registries,
 * with in-memory ports in place of workers, the file system and the schedule host. Most tests
 * collect what the code posts or runs in an array and compare it at the end, so the order of the
 * steps is part of what they check. Deadlines and renewals are driven by a test clock or a
 * counter, and no test waits in real time.
 */
import { expect, onTestFinished, test } from 'vitest';
import { createTestClock } from '#core/shared/lifecycle/testing/clock.ts';
import { CloseGuards } from '../../application/lifecycle/close-guards.ts';
import { element } from '../../ui/kit/element.ts';
import { probeWorkspaceRoots } from '../activation/workspace-probes.ts';
import {
  SCHEDULE_RENEWAL_MS,
  startScheduleParticipation,
  type ScheduleParticipant,
} from '../activation/schedule-participation.ts';
import { WorkerTerminalAssistantBridge } from '../terminals/assistant-bridge.ts';
import { PluginTerminalAssistants } from '../terminals/assistant-registry.ts';
import { MAX_ITEMS, WorkerStatusBarBridge, WorkerTitleBarBridge } from './bar-bridges.ts';
import { createWorkerCloseGuard, PREPARE_TIMEOUT_MS } from './close-guard.ts';
import { PluginKeybindingDispatcher } from './keybindings.ts';
import { pluginDeclaredKeybindings, pluginDeclaredMenuEntries } from './projections.ts';
import { PluginStatusLines } from './status-lines.ts';
import { PluginTitleBarItems } from './title-bar-items.ts';

test('a running plugin takes its declared items over, and gives them back as they were', () => {
  const [slot, left, right] = [element('div'), element('div'), element('div')];
  const heard: unknown[] = [];
  const lines = new PluginStatusLines(slot, (command) => heard.push(command));
  const items = new PluginTitleBarItems({ left, right }, (command) => heard.push(command));
  const declared = { id: 'x', title: 'X', text: 'rest', command: 'a.run' };
  // Declared first, with no plugin running: `x` shows `rest` in the status bar, and the title bar
  // gets one `x` from each of two plugins. The running items added later reuse the id `x`, which
  // is what makes them take over the declared ones.
  lines.syncStatusBar([{ pluginId: 'a', items: [declared] }]);
  items.syncTitleBar(['b', 'a'].map((pluginId) => ({ pluginId, items: [{ ...declared, text: pluginId }] })));
  // Held across the whole test: the same element must answer for the running item and, after
  // disposal, for the declared one.
  const button = right.querySelector('button')!;
  const shown = () => [slot, left, right].map((each) => each.textContent);

  const status = new WorkerStatusBarBridge({ add: (spec) => lines.addStatusBarItem('a', spec) });
  const link = { post: ({ type }: { type: string }) => void heard.push(type), beginGesture: () => undefined };
  const title = new WorkerTitleBarBridge({ ...link, add: (spec) => items.addTitleBarItem('a', spec) });
  status.add('1', { id: 'x', text: 'busy' });
  // This item has no id in its spec, so it replaces nothing and stands beside `busy`.
  status.add('2', { text: '+' });
  // Order 2 moves the item of plugin `a` behind that of `b`, giving `bA`; at rest the two read
  // `ab`.
  title.add({ id: 'x', order: 2, text: 'A' });
  // A monogram is cut to three characters: `LONG` shows as `LON`.
  title.add({ id: 'y', align: 'left', monogram: 'LONG' });
  expect(shown()).toEqual(['busy+', 'LON', 'bA']);
  button.click();
  title.update('x', { disabled: true });
  // This click lands on a disabled item and must leave no trace: `heard` ends with one
  // `titlebar-click`, not two.
  button.click();
  // `x` and `y` are mounted already, so the loop adds `n2` to `n7` and reaches the limit of 8. The
  // next `add` is the ninth.
  for (let index = 2; index < MAX_ITEMS; index++) title.add({ id: `n${index}` });
  expect(() => title.add({ id: 'z' })).toThrow(`Too many title-bar items at once (limit ${MAX_ITEMS})`);

  for (const bridge of [status, title]) bridge.dispose();
  // With the bridge gone, the same button runs the declared command `a.run` and posts nothing to a
  // worker.
  button.click();
  expect([shown(), heard]).toEqual([
    ['rest', '', 'ab'],
    ['titlebar-click', 'a.run'],
  ]);
  lines.syncStatusBar([]);
  items.syncTitleBar([]);
  expect(shown()).toEqual(['', '', '']);
});

test('what does not parse is left out', () => {
  // The first entry falls out for an order that is a string, the second for being null. The third
  // keeps index 2, its place in the manifest and not among the survivors, and gets order 0 by
  // default.
  const menus = [{ placement: 'tab', command: 'a', order: '1' }, null, { placement: 'tab', command: 'b' }];
  const keybindings = [
    { command: 'a', key: 'ctrl+k', mac: 'k' },
    { command: 'b', key: 'f5' },
  ];
  const manifest = { contributes: { menus, keybindings } };
  expect(pluginDeclaredMenuEntries(manifest)).toEqual([{ placement: 'tab', command: 'b', index: 2, order: 0 }]);
  expect(pluginDeclaredKeybindings(manifest)).toMatchObject([{ command: 'b' }]);
});

test.each([
  ['linux', ['ctrl+k', 'shift+enter', 'ctrl+up', 'ctrl+alt+z'], ['Ctrl+K', 'Shift+Enter', 'Ctrl+Up', 'Ctrl+Alt+Z'], []],
  ['linux', ['ctrl+z', 'ctrl+c', 'ctrl+shift+z', 'shift+a', 'ctrl+left', 'shift+insert'], [], undefined],
  ['linux', ['ctrl+alt+i', 'ctrl+shift+j', 'ctrl+s'], [], undefined],
  ['darwin', ['cmd+v', 'alt+e', 'alt+left', 'ctrl+v'], ['⌃V'], ['⌘V', '⌥E', '⌥Left']],
])('on %s, of %j a plugin gets %j and is told of the rest', (platform, declared, gets, refused) => {
  // Stays empty in each row: the keydown sent at the end is plain Ctrl+Z, which no row grants.
  // `ctrl+alt+z` in the first row must not answer to it.
  const ran: string[] = [];
  const keys = new PluginKeybindingDispatcher({
    platform,
    overrides: () => ({ keybindings: {} }),
    readContext: () => false,
    isTakenByFocus: () => false,
    runCommand: (command) => void ran.push(command),
  });
  // Registered before the assertions, so the dispatcher is disposed even when one fails and cannot
  // hear the keydown of the next row.
  onTestFinished(() => keys.dispose());
  // Each key doubles as its command id, so looking the commands up in declared order gives the
  // granted labels in that order.
  const contributes = { keybindings: declared.map((key) => ({ command: key, key })) };
  keys.sync([{ pluginId: 'a', keybindings: pluginDeclaredKeybindings({ contributes }) }]);
  expect(declared.flatMap((command) => keys.keysOf(command) ?? [])).toEqual(gets);
  expect(keys.refusedKeys('a')).toHaveLength(declared.length - gets.length);
  // Rows with `undefined` check only how many keys were refused. The empty list of the first row
  // is truthy, so it is compared too.
  if (refused) expect(keys.refusedKeys('a')).toEqual(refused);
  dispatchEvent(new KeyboardEvent('keydown', { key: 'z', code: 'KeyZ', ctrlKey: true }));
  expect(ran).toEqual([]);
});

test('a close waits a while for a plugin that is silent, and tells of one that fails', async () => {
  const [guards, clock] = [new CloseGuards(), createTestClock()];
  const guard = createWorkerCloseGuard({ guards, clock, isActive: () => true, post: () => undefined });
  guard.set('busy');
  // Clearing the reason does not unregister the guard: it no longer reports the window as busy,
  // yet is still asked to prepare.
  guard.set(null);
  // Two closes give two requests. `close-1` is answered with an error and rejects; the other gets
  // no answer and resolves once the timeout has passed.
  const [failed, silent] = [guards.prepareToClose(), guards.prepareToClose()];
  guard.settle('close-1', 'disk full');
  await expect(failed).rejects.toThrow('disk full');
  await clock.advance(PREPARE_TIMEOUT_MS);
  await silent;
  expect(guards.busyReasons()).toEqual([]);
});

test("the best assistant for a folder is asked, never told the plan's folder, and ends with its plugin", async () => {
  const registry = new PluginTerminalAssistants({
    workspaceFolders: () => ['/p'],
    liesIn: (path, roots) => roots.includes(path),
    demandAdvisors: () => undefined,
  });
  const posted: unknown[] = [];
  const bridges = (['window', 'workspace'] as const).map((scope, priority) => {
    const options = {
      pluginId: scope,
      generation: 1,
      registry,
      clock: createTestClock(),
      post: (message: unknown) => void posted.push(message),
    };
    const bridge = new WorkerTerminalAssistantBridge({ ...options, advisors: [{ id: 'h', scope, priority }] });
    // `7` is not a method name; it must not keep `handOff` beside it from being offered.
    bridge.set('h', { methods: ['handOff', 7] });
    return bridge;
  });
  expect(() => bridges[0]!.set('other', {})).toThrow('does not declare');
  // `/tmp` lies outside the workspace folder `/p`, so only the window-wide assistant qualifies.
  // Nobody offers `explain`, hence `undefined`.
  expect([registry.select('handOff', '/tmp')?.pluginId, registry.select('explain', '/p')]).toEqual([
    'window',
    undefined,
  ]);
  const handOff = (signal: AbortSignal) =>
    registry.select('handOff', '/p')!.assistant.handOff!({} as never, { cwd: '/secret' } as never, signal);
  const person = new AbortController();
  const [cancelled, orphaned] = [handOff(person.signal), handOff(new AbortController().signal)];
  // Abort comes before disposal, or both calls would end as `no longer running`. The second call
  // has a signal that nobody aborts, so only disposal can end it.
  person.abort();
  bridges[1]!.dispose();
  await Promise.all([
    expect(cancelled).rejects.toThrow('abort'),
    expect(orphaned).rejects.toThrow('no longer running'),
  ]);
  expect(JSON.stringify(posted)).not.toContain('secret');
  // The last message is the cancel from the abort: disposing the bridge posts nothing after it.
  // With the workspace assistant gone, `/p` falls to the window one.
  expect([posted.at(-1), registry.select('handOff', '/p')?.pluginId]).toMatchObject([
    { type: 'terminal-assistant-cancel' },
    'window',
  ]);
});

test.each([
  [['/a', '/b'], '**/x.toml', { matched: true, rootIndex: 1 }],
  [['/a'], '**/x.toml', { matched: false, incomplete: false }],
  [['/gone', '/a'], 'x', { matched: false, incomplete: true }],
  [['/slow', '/b'], '**/x.toml', { matched: false, incomplete: true }],
])('probing %j for %s', async (roots, glob, answer) => {
  const tree: Record<string, string[]> = { '/a': ['f.txt'], '/b': ['sub'], '/b/sub': ['x.toml'], '/slow': ['sub'] };
  let now = 0;
  async function readDir(path: string) {
    // Reading `/slow` moves the clock on by a minute, which uses up the probe's time: `/b` holds a
    // match but the answer is incomplete. `/gone` is not in the tree, so reading it rejects, and
    // that also counts as incomplete.
    if (path === '/slow') now += 60_000;
    return tree[path]!.map((name) => ({ name, type: name.includes('.') ? 'file' : 'directory' }));
  }
  expect(await probeWorkspaceRoots({ readDir, now: () => now }, roots, [glob])).toEqual(answer);
});

test('a window announces itself for schedules while it has plugins, also after a failure', async () => {
  const clock = createTestClock();
  let announced = 0;
  const participants: ScheduleParticipant[] = [];
  const host = {
    // Counts the announcement, then fails it, so a second one shows that a failure does not end
    // the renewals.
    scheduleCandidacy: () => Promise.reject(new Error(`${++announced}`)),
    onScheduleRun: () => () => undefined,
    scheduleReport() {},
  };
  const stop = startScheduleParticipation(host, () => participants[0], clock);
  // The window starts with no participant and must not announce itself. One joins before the clock
  // moves, so two renewal periods give exactly two announcements, and `stop` leaves no timer
  // behind.
  participants.push({ run: async ({ token: { runId } }) => ({ runId, outcome: 'succeeded' }) });
  await clock.advance(2 * SCHEDULE_RENEWAL_MS);
  stop();
  expect([announced, clock.pendingTimers]).toEqual([2, 0]);
});
