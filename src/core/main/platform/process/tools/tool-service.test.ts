/*
 * Checks tool detection with an in-memory lookup instead of the real search path. Platform and
 * clock are passed in too, so results don't depend on the host, and the cache can expire without
 * real waiting.
 */
import { expect, test, vi } from 'vitest';
import { createTestClock } from '#core/shared/lifecycle/testing.ts';
import { ToolService } from './tool-service.ts';

test('a missing tool comes with the command of the first manager that is there', async () => {
  const present = new Map([
    ['dnf', '/usr/bin/dnf'],
    ['brew', '/opt/brew'],
    ['go', '/usr/bin/go'],
  ]);
  const service = (platform: NodeJS.Platform): ToolService =>
    new ToolService({ platform, find: async (program) => present.get(program) ?? null });
  const docs = expect.stringMatching(/^https:/);
  expect(await service('linux').status('git')).toEqual({
    id: 'git',
    name: 'Git',
    installed: false,
    path: '',
    command: 'sudo dnf install git',
    docs,
  });
  expect(await service('linux').status('go')).toMatchObject({ installed: true, path: '/usr/bin/go', command: '' });
  // The xcode recipe comes first on macOS, but the map has no xcode-select, so brew is the first
  // match.
  expect(await service('darwin').status('git')).toMatchObject({ command: 'brew install git' });
  expect(await service('win32').status('git')).toMatchObject({ installed: false, command: '' });
  expect(await service('linux').status('unknown')).toBeNull();
});

test('a lookup holds for some seconds, unless the status is refreshed', async () => {
  const clock = createTestClock();
  const find = vi.fn(async () => '/bin/go');
  const service = new ToolService({ find, clock });
  await service.status('go');
  await clock.advance(4999);
  await service.status('go');
  expect(find).toHaveBeenCalledTimes(1);
  // At 5000 ms the age is no longer below the limit, so the next status searches again.
  await clock.advance(1);
  await service.status('go');
  // Refreshing empties the cache, so even the answer just stored is looked up anew.
  await service.status('go', true);
  expect(find).toHaveBeenCalledTimes(3);
});
