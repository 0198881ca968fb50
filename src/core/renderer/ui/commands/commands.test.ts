/*
 * Checks the command layer from the bottom up: declared context keys, a router over fake ports,
 * the mirrored plugin commands, and the reading of key presses. The router tests share a helper
 * whose mutable state stands for the active tab and whose list records the calls in order.
 * Changing that state is enough to switch tabs, because each dispatch reads the target afresh
 * before it decides.
 */
import { describe, expect, test, vi } from 'vitest';
import { CommandRouter, type CommandRouterPorts, type CommandTarget } from './command-router.ts';
import { ContextKeyRegistry, MAX_CONTEXT_KEYS } from './context-keys.ts';
import { acceleratorsOf } from './hotkey-registry.ts';

describe('context keys', () => {
  test('are declared once, by a proper name, up to their limit', () => {
    const keys = new ContextKeyRegistry();
    expect(['ready', 'ready', 'not ready', ''].map((name) => keys.declare(name))).toEqual([true, false, false, false]);
    // With "ready" already declared, indexes 1 to 255 fill the registry to exactly 256 keys, so
    // the next name is refused although it is well formed.
    for (let index = 1; index < MAX_CONTEXT_KEYS; index += 1) expect(keys.declare(`key-${index}`)).toBe(true);
    expect(keys.declare('late')).toBe(false);
  });

  test('tell of changes only, and of nothing once closed', () => {
    const keys = new ContextKeyRegistry();
    const changes: unknown[] = [];
    keys.onChange((change) => changes.push(change));
    keys.declare('ready');
    expect([keys.set('gone', true), keys.get('gone')]).toEqual([false, false]);
    // Setting an equal value succeeds but is no change: the listener hears once and the generation
    // stays at 1.
    expect([keys.set('ready', true), keys.set('ready', true)]).toEqual([true, true]);
    expect(changes).toEqual([{ key: 'ready', value: true, generation: 1 }]);
    keys.dispose();
    // Closing forgets the values, so even a key that was true reads false, while the generation
    // keeps its last number.
    expect([keys.set('ready', false), keys.declare('new'), keys.get('ready'), keys.generation]).toEqual([
      false,
      false,
      false,
      1,
    ]);
    expect(changes).toHaveLength(1);
  });
});

const names = ['newFile', 'togglePreview', 'save', 'saveAs', 'closeTab', 'openFolder'] as const;

/**
 * Builds a router over only the ports these tests reach. The cast hides the absent ones, which is
 * harmless as long as no test dispatches their commands, since registering merely wraps the calls.
 */
function windowWith(target: CommandTarget | null) {
  const state = { target };
  const ran: string[] = [];
  const ports = {
    activeTarget: () => state.target,
    runBackground: (label: string, operation: () => Promise<unknown>) => {
      ran.push(label);
      void operation();
    },
    ...Object.fromEntries(names.map((name) => [name, () => void ran.push(name)])),
  } as unknown as CommandRouterPorts<CommandTarget>;
  return { state, ran, router: new CommandRouter(ports, { 'reload-from-disk': () => ran.push('reload') }) };
}

describe('a command', () => {
  test('runs by its menu action and by its id', () => {
    const { router, ran } = windowWith(null);
    // Menu actions are translated to ids, and other strings are looked up as they stand. The last
    // two have no route in this window, so they answer false and leave no trace.
    const ids = ['new-file', 'builtin.new-file', 'open-folder', 'reload-from-disk', 'builtin.unknown', 'find'];
    expect(ids.map((id) => router.dispatch(id))).toEqual([true, true, true, true, false, false]);
    expect(ran).toEqual(['newFile', 'newFile', 'open folder dialog', 'openFolder', 'reload']);
  });

  test.each([
    [null, []],
    ['terminal', ['closeTab']],
    ['protected', ['save', 'closeTab']],
    ['file', ['save', 'saveAs', 'closeTab']],
  ])('applies to the active tab only: %s', (kind, expected) => {
    const { router, ran } = windowWith(kind === null ? null : { kind });
    for (const action of ['save', 'save-as', 'close-tab']) router.dispatch(action);
    expect(ran).toEqual(expected);
  });

  test('picked from a list is refused once the window is another', () => {
    const { router, state, ran } = windowWith({ kind: 'file' });
    const listed = router.generation();
    // Another object of the same kind changes no context key, so the noted generation still holds.
    state.target = { kind: 'file' };
    expect(router.dispatch('save', listed)).toBe(true);
    state.target = { kind: 'plugin' };
    expect(router.dispatch('new-file', listed)).toBe(false);
    // Going from "file" to "plugin" turns the file and document keys false, while the key for a
    // present target stays true: two changes.
    expect(router.generation()).toBe(listed + 2);
    expect(router.dispatch('new-file')).toBe(true);
    router.dispose();
    expect(router.dispatch('new-file')).toBe(false);
    expect(ran).toEqual(['save', 'newFile']);
  });
});

test("plugins' commands are replaced as a whole, and only while their list is current", () => {
  const { router } = windowWith({ kind: 'file' });
  const run = vi.fn();
  const sync = (ids: readonly string[], isCurrent?: () => boolean) => {
    // An id ending in "?" gets a clause that does not parse, so its command is listed but never
    // runs.
    const steps = router.syncPluginCommandRoutesSteps(
      ids.map((id) => ({ id, when: id.endsWith('?') ? 'a &' : 'active-target-file', run: () => run(id) })),
      isCurrent,
    );
    // The verdict is the generator's return value, which comes only with the step that is done.
    let step = steps.next();
    while (!step.done) step = steps.next();
    return step.value;
  };
  expect(sync(['a', 'broken?', 'builtin.save'])).toBe(true);
  let steps = 0;
  // The check passes before "b" and fails before "c", so the half-built list is dropped and "a"
  // stays in force.
  expect(sync(['b', 'c'], () => (steps += 1) < 2)).toBe(false);
  expect(['a', 'b', 'broken?'].map((id) => router.dispatch(id))).toEqual([true, false, false]);
  expect(sync(['b'])).toBe(true);
  expect(['a', 'b'].map((id) => router.dispatch(id))).toEqual([false, true]);
  expect(run.mock.calls).toEqual([['a'], ['b']]);
});

// Equal readings collapse into one, as with "s" on KeyS. For "z" the place is ignored, so KeyW
// adds no control+w.
test.each([
  ['a Latin layout', 's', 'KeyS', ['control+s']],
  ['a Russian layout', 'ы', 'KeyS', ['control+ы', 'control+s']],
  ['the slash of a Russian layout', '.', 'Slash', ['control+.', 'control+/']],
  ['Undo on a French layout, where W is on an English one', 'z', 'KeyW', ['control+z']],
  ['a letter that was recorded by its place', 'm', 'Semicolon', ['control+m', 'control+;']],
])('a key press means its character first, then its place: %s', (_, key, code, accelerators) => {
  const press = { key, code, ctrlKey: true, metaKey: false, altKey: false, shiftKey: false } as KeyboardEvent;
  expect(acceleratorsOf(press, 'linux')).toEqual(accelerators);
});
