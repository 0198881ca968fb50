/*
 * Checks the folder rules of a workspace on two levels. The pure functions are tested with tables:
 * how an intent changes the list of folders, how a snapshot drops duplicates, and how a path
 * follows a moved folder. The controller is then run with a replaceable activation step, to show
 * that a failed change is rolled back and that listeners learn whether the first folder changed.
 */
import { describe, expect, test, vi } from 'vitest';
import { failOnLeaks } from '#core/shared/lifecycle/testing.ts';
import { retargetPath } from '#core/shared/files/moved-path.ts';
import { pathComparison } from '#core/shared/platform/path-comparison.ts';
import { makeSnapshot, reduceIntent, type RootsIntent } from './roots.ts';
import { WorkspaceController, WorkspaceTransitionError } from './workspace-controller.ts';

failOnLeaks();
/**
 * Both comparisons name their platform, so the results don't depend on the machine that runs the
 * tests.
 */
const posix = pathComparison('linux');
const windows = pathComparison('win32');

test.each<[string[], RootsIntent, string[]]>([
  [['/a', '/b'], { type: 'replace', folder: '/c' }, ['/c']],
  [['/a', '/b'], { type: 'replace', folder: null }, []],
  [['/a'], { type: 'attach', folder: '/a/' }, ['/a']],
  [['/a'], { type: 'attach', folder: '/b' }, ['/a', '/b']],
  [['/a', '/b'], { type: 'close', folder: '/a/.' }, ['/b']],
  [['/a'], { type: 'close', folder: '/b' }, ['/a']],
])('%j and %j give %j', (folders, intent, expected) => {
  expect(reduceIntent(folders, intent, posix)).toEqual(expected);
});

test('a snapshot holds each folder once, as it was written first', () => {
  // Under Windows rules case, slash direction and a trailing slash make no difference, so the
  // second spelling is dropped and the first is kept unchanged.
  expect(makeSnapshot(['C:\\Work', 'c:/work/', 'D:\\'], 3, windows)).toEqual({
    folders: ['C:\\Work', 'D:\\'],
    primary: 'C:\\Work',
    revision: 3,
  });
});

test.each([
  ['/a/b/c.ts', '/a/b', '/x', '/x/c.ts'],
  ['/a/b', '/a/b', '/a/c', '/a/c'],
  ['C:/a/b/c.ts', 'C:\\a\\', 'C:\\d\\', 'C:\\d\\b\\c.ts'],
])('%s moves with %s to %s', (file, from, to, expected) => expect(retargetPath(file, from, to)).toBe(expected));

describe('changing the folders', () => {
  const controllerWith = (activateRoots: () => Promise<void>): WorkspaceController =>
    new WorkspaceController({ paths: posix, activateRoots, commitRoots: vi.fn(), onListenerError: vi.fn() });

  test('happens whole or not at all', async () => {
    const activateRoots = vi.fn(async () => undefined);
    const controller = controllerWith(activateRoots);
    await controller.apply({ type: 'replace', folder: '/a' });
    // Only the activation of '/b' fails. The next call, which brings '/a' back, succeeds, so
    // rollbackErrors is empty and the last activation is that of '/a'.
    activateRoots.mockRejectedValueOnce(new Error('no access'));
    const failure = await controller.apply({ type: 'replace', folder: '/b' }).catch((error: unknown) => error);
    expect(failure).toBeInstanceOf(WorkspaceTransitionError);
    expect(failure).toMatchObject({ attempted: { primary: '/b' }, rollbackErrors: [] });
    expect(controller.current.folders).toEqual(['/a']);
    expect(activateRoots).toHaveBeenLastCalledWith(expect.objectContaining({ primary: '/a' }));
  });

  test('tells listeners whether the project changed', async () => {
    const controller = controllerWith(async () => undefined);
    const changes: boolean[] = [];
    controller.onChange(({ primaryChanged }) => changes.push(primaryChanged));
    await controller.apply({ type: 'replace', folder: '/a' });
    await controller.apply({ type: 'attach', folder: '/b' });
    await controller.apply({ type: 'close', folder: '/a' });
    // Replacing makes '/a' the first folder, attaching '/b' leaves it first, and closing '/a'
    // moves '/b' into its place.
    expect(changes).toEqual([true, false, true]);
  });
});
