/*
 * Checks when a prepared token yields its launch and when it yields null, using a fake clock and
 * workspace. setUp gives each test its own mutable world, which the ports read at each call, so a
 * test can move time, close the folder or swap the attachment after a token was stored.
 */
import { expect, test } from 'vitest';
import type { Page } from '#contracts/shared/shell/index.ts';
import {
  MAX_PREPARED_RUNS,
  PREPARED_RUN_TTL_MS,
  PreparedRunTokenStore,
  type RebuildLaunch,
  type RunLaunch,
} from './prepared-run-tokens.ts';

const LAUNCH: RunLaunch = { command: '/usr/bin/make', args: ['all'], cwd: '/work', env: { A: '1', B: '2' } };
/**
 * Pages are compared by identity, so an empty object is enough and another `{}` counts as another
 * page.
 */
const page = {} as Page;

function setUp() {
  const world = { now: 0, open: true, attachment: {} };
  const tokens = new PreparedRunTokenStore({
    workspaceRoot: (root) => (world.open ? root : null),
    workspaceAttachment: () => world.attachment,
    platform: 'linux',
    now: () => world.now,
  });
  const prepare = (rebuild: RebuildLaunch = () => LAUNCH): string => {
    const answer = tokens.store(page, 'build', '/work', world.attachment, LAUNCH, rebuild);
    if (!answer.ok) throw new Error(answer.failureCode);
    expect(answer.commandPreview).toBe('make');
    return answer.runToken;
  };
  return { world, tokens, prepare };
}

test('a token gives its launch once, and only to the page that prepared it', async () => {
  const { tokens, prepare } = setUp();
  // The rebuilt variables come in another order and must still count as the same launch.
  const runToken = prepare(() => ({ ...LAUNCH, env: { B: '2', A: '1' } }));
  expect(await tokens.consume({} as Page, runToken)).toBeNull();
  expect(await tokens.redeem({ page, runToken, pluginId: 'other' })).toBeNull();
  // The two refused tries above must not have spent the token. Of these simultaneous calls the
  // first takes it before the second looks.
  expect(await Promise.all([tokens.consume(page, runToken), tokens.consume(page, runToken)])).toEqual([LAUNCH, null]);
});

test.each<[string, (world: ReturnType<typeof setUp>['world']) => RunLaunch]>([
  ['another argument', () => ({ ...LAUNCH, args: ['clean'] })],
  ['another value', () => ({ ...LAUNCH, env: { A: '1', B: '3' } })],
  ['one more variable', () => ({ ...LAUNCH, env: { ...LAUNCH.env, C: '' } })],
  ['a folder closed meanwhile', (world) => ((world.open = false), LAUNCH)],
  ['a folder opened anew meanwhile', (world) => ((world.attachment = {}), LAUNCH)],
  ['a failure', () => JSON.parse('{') as RunLaunch],
])('a rebuild that meets %s starts nothing', async (_name, rebuild) => {
  const { world, tokens, prepare } = setUp();
  // The rebuild gets the world, so it can close or reattach the folder in the middle of consume.
  const runToken = prepare(() => rebuild(world));
  expect(await tokens.consume(page, runToken)).toBeNull();
});

test('a token ends when it is discarded, crowded out or as old as its life', async () => {
  const { world, tokens, prepare } = setUp();
  // One token more than the store holds, so the last call pushes out the first.
  const [oldest, kept, discarded, late] = Array.from({ length: MAX_PREPARED_RUNS + 1 }, () => prepare());
  tokens.discard(page, discarded!);
  expect(await Promise.all([oldest, kept, discarded].map((token) => tokens.consume(page, token!)))).toEqual([
    null,
    LAUNCH,
    null,
  ]);
  // The clock began at 0, so this is the exact moment of expiry, which already counts as too old.
  world.now = PREPARED_RUN_TTL_MS;
  expect(await tokens.consume(page, late!)).toBeNull();
  // The new object is not the current attachment, so store itself refuses.
  expect(tokens.store(page, 'build', '/work', {}, LAUNCH, () => LAUNCH).ok).toBe(false);
});
