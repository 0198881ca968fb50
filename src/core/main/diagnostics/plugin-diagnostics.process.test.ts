/*
 * Follows a plugin's diagnostic events from refusal or admission up to the exported file. The
 * first tests use the registry alone; the later ones start a test host and call it through the api
 * of its page. Where the rate limit matters, `Date.now` is mocked so that its window can be
 * stepped to the millisecond.
 */
import { existsSync, readFileSync, statSync } from 'node:fs';
import path from 'node:path';
import { afterEach, expect, test, vi } from 'vitest';
import { createRendererDiagnostics } from '../../renderer/ui/adapters/host/diagnostics.ts';
import { apiOf, startTestHost } from '../bootstrap/testing.ts';
import { RATE_LIMIT_MAX_EVENTS, RATE_LIMIT_WINDOW_MS } from './limits.ts';
import { PluginDiagnosticsRegistry } from './plugin-diagnostics.ts';

afterEach(() => void vi.restoreAllMocks());

const sync = { kind: 'git.sync', code: 'slow' };
const hostEvent = {
  ...sync,
  version: 1,
  level: 'warn',
  ownerId: 'main:application',
  operationId: 'sync',
  message: 'Slow',
};

test.each([
  { ...sync, more: 1 },
  { ...sync, kind: 'Two words' },
  { ...sync, code: '' },
  { ...sync, durationMs: -1 },
  { ...sync, dims: { token: 'a' } },
  { ...sync, dims: { URL: 'a' } },
  { ...sync, dims: { size: NaN } },
  { ...sync, dims: { size: {} } },
  { ...sync, dims: { name: 'a\0' } },
])('%o is dropped whole and takes no place', (event) => {
  // A fresh registry for each case, so an empty snapshot proves that the refused event did not
  // even create an entry for its plugin.
  const registry = new PluginDiagnosticsRegistry();
  expect(registry.record('git', event)).toEqual({ ok: false, reason: 'invalid' });
  expect(registry.snapshot()).toEqual({});
});

test('the registry keeps the latest events of the first plugins', () => {
  // Room for one plugin with two events: `c` pushes out `a`, and a second plugin is refused for
  // capacity.
  const registry = new PluginDiagnosticsRegistry({ maxPlugins: 1, maxEventsPerPlugin: 2, now: () => 5 });
  for (const code of ['a', 'b', 'c']) registry.record('git', { ...sync, code });
  expect(registry.record('other', sync)).toEqual({ ok: false, reason: 'capacity' });
  // Shortens only the copy; `b` and `c` must both still be there in the next snapshot.
  registry.snapshot('git').pop();
  expect(registry.snapshot()).toEqual({ git: ['b', 'c'].map((code) => ({ ts: 5, ...sync, code })) });
  // Clearing removes the plugin's entry itself, which frees its place for another.
  registry.clear('git');
  expect(registry.record('other', sync)).toEqual({ ok: true });
});

test('a plugin records in its own name, within one limit for both channels, and reaches the bundle', async () => {
  const clock = vi.spyOn(Date, 'now').mockReturnValue(1_000_000);
  const { features, shell, page, home, events } = await startTestHost();
  features.join({ provides: { resolvePluginPrincipal: (_page, principal) => principal.replace('bearer-', '') } });
  const api = apiOf(page);
  // Without a bearer the call is the window's own, and a window may not speak as
  // `main:application`.
  expect(await api.diagRecord(hostEvent)).toEqual({ ok: false, reason: 'invalid' });
  // With a bearer the claimed owner is replaced by the plugin's own name, as the next line shows.
  expect(await api.diagRecord(hostEvent, 'bearer-git')).toEqual({ ok: true });
  expect(events()).toMatchObject([{ ownerId: 'renderer:plugin:git' }]);
  // Counting starts at 1 because the `diagRecord` above used the first of the 100 places. The
  // other 99 go to invalid input, so an attempt counts whether or not its event is valid.
  for (let sent = 1; sent < RATE_LIMIT_MAX_EVENTS; sent += 1) await api.diagEmit('no event', 'bearer-git');

  // One millisecond before the window ends: the cutoff is 999,999, and the calls admitted at
  // 1,000,000 still count.
  clock.mockReturnValue(1_000_000 + RATE_LIMIT_WINDOW_MS - 1);
  for (let sent = 0; sent < RATE_LIMIT_MAX_EVENTS; sent += 1) {
    expect(await api.diagEmit(sync, 'bearer-git')).toEqual({ ok: false, reason: 'rate_limited' });
  }
  expect(await api.diagRecord(hostEvent, 'bearer-git')).toEqual({ ok: false, reason: 'rate_limited' });
  expect(await api.diagEmit(sync, 'bearer-other')).toEqual({ ok: true });
  // Now the cutoff is 1,000,000 itself and the old calls drop out. The refusals in between were
  // not counted, or this call would be refused too.
  clock.mockReturnValue(1_000_000 + RATE_LIMIT_WINDOW_MS);
  expect(await api.diagEmit({ ...sync, code: 'again' }, 'bearer-git')).toEqual({ ok: true });
  expect(await api.diagSnapshot('bearer-git')).toMatchObject([{ code: 'again' }]);

  const file = path.join(home, 'bundle.json');
  // A cancelled dialog must leave no file behind.
  shell.answers.saveDialog = () => null;
  expect([await api.exportSupportBundle({}), existsSync(file)]).toEqual([{ ok: false, reason: 'cancelled' }, false]);
  shell.answers.saveDialog = () => file;
  expect(await api.exportSupportBundle({})).toEqual({ ok: true, path: file, bytes: statSync(file).size });
  expect(JSON.parse(readFileSync(file, 'utf8'))).toMatchObject({
    plugins: { git: [{ code: 'again' }], other: [sync] },
  });
});

test("a window's failure reaches the host, or else the console", async () => {
  const warned = vi.spyOn(console, 'warn').mockImplementation(() => {});
  const { page, home, events } = await startTestHost();
  const { recordRendererFailure } = createRendererDiagnostics(apiOf(page));
  const failure = {
    operationId: 'save',
    code: 'save_failed',
    message: `Failed in ${home}/a`,
    error: new Error('full'),
  };
  recordRendererFailure({ ...failure, ownerId: 'renderer:application' });
  // The host refuses this owner from a window, so this failure alone falls back to the console.
  // The answer comes asynchronously, hence the polling below.
  recordRendererFailure({ ...failure, ownerId: 'main:application' });
  await expect.poll(() => warned).toHaveBeenCalledExactlyOnceWith(expect.stringContaining('"type":"vorn.diagnostic"'));
  expect(events()).toMatchObject([{ ownerId: 'renderer:application', message: 'Failed in ~/a' }]);
});
