/*
 * Runs TreeRefresh on a real TreeState with a source in memory and records what it commits. The
 * seeded runs mix folder toggles, disk changes and expanding while reads are still under way, then
 * compare the rows with the disk. The other tests pin down the limit of expanding everything and
 * what a pause does to it.
 */
import { describe, expect, test } from 'vitest';
import { failOnLeaks } from '#core/shared/lifecycle/testing.ts';
import type { TreeEntry } from '../contract.ts';
import { EXPAND_ALL_MAX_DIRS } from '../limits.ts';
import { FakeDisk } from '../testing/fake-disk.ts';
import { TreeRefresh } from './refresh.ts';
import { TreeState } from './state.ts';

failOnLeaks();

function refreshOf(read: (folder: string) => Promise<readonly TreeEntry[] | null>) {
  const state = new TreeState(8);
  const shown = { rows: [] as readonly string[], commits: 0, isPaused: false };
  const refresh = new TreeRefresh({
    state,
    source: { read },
    isPaused: () => shown.isPaused,
    commitRows(rows) {
      shown.rows = rows.map(({ entry }) => entry.path);
      shown.commits += 1;
    },
  });
  return { state, shown, refresh };
}

/** A number from 0 up to below the limit, the same ones for every run with a seed. */
function randomFrom(seed: number): (limit: number) => number {
  let value = seed;
  return (limit) => {
    // The value stays below the modulus, so the quotient is below 1 and the result below the
    // limit.
    value = (value * 1_103_515_245 + 12_345) % 2_147_483_648;
    return Math.floor((value / 2_147_483_648) * limit);
  };
}

test.each([1, 2, 3, 4, 5, 6])('whatever happens at once, the tree ends as the disk is (run %i)', async (seed) => {
  const random = randomFrom(seed);
  const disk = new FakeDisk(['/p/']);
  const { refresh, shown, state } = refreshOf(async (folder) => {
    // The listing is taken before the wait of up to three turns, so it may be out of date when it
    // arrives. A folder that is gone answers null, as an unreadable one does.
    const entries = await disk.list(folder).catch(() => null);
    for (let turn = random(4); turn > 0; turn -= 1) await new Promise((resolve) => setTimeout(resolve, 0));
    return entries;
  });
  state.setRoots(['/p']);
  await refresh.requestRefresh();

  const pick = <Item>(items: readonly Item[]): Item => items[random(items.length)]!;
  const folders = (): readonly string[] =>
    disk.paths.filter((path) => path.endsWith('/')).map((path) => path.slice(0, -1));
  // Of ten chances one expands everything, three toggle a folder and six change the disk.
  const act = (): Promise<void> => {
    const folder = pick(folders());
    const path = `${folder}/${pick(['a', 'b', 'c'])}`;
    const chance = random(10);
    if (chance === 0) return refresh.expandAll();
    if (chance < 4) {
      refresh.cancelExpandAll();
      if (!state.expanded.delete(folder)) state.expanded.add(folder);
      return refresh.requestRefresh();
    }
    if (disk.has(path)) disk.remove(path);
    else disk.add(random(2) ? `${path}/` : path);
    // The mark must come before the pass, which would otherwise reuse the cached listing.
    state.applyChanges({ path: '/p', paths: [path], bulk: false });
    return refresh.queueRefresh();
  };
  const rowsOnDisk = async (folder: string): Promise<readonly string[]> => {
    const rows = [folder];
    if (!state.expanded.has(folder)) return rows;
    for (const { path, type } of await disk.list(folder)) {
      rows.push(...(type === 'directory' ? await rowsOnDisk(path) : [path]));
    }
    return rows;
  };
  for (let round = 0; round < 40; round += 1) {
    const pending: Promise<void>[] = [];
    for (let step = random(6); step >= 0; step -= 1) {
      // Not awaited, so that one to six actions overlap; the rows are compared only after all have
      // settled.
      pending.push(act());
      if (random(2)) await new Promise((resolve) => setTimeout(resolve, 0));
    }
    await Promise.all(pending);
    expect(shown.rows).toEqual(await rowsOnDisk('/p'));
  }
  refresh.cancel();
});

describe('opening all folders', () => {
  /** Ten folders in each folder. */
  const endless = async (folder: string): Promise<readonly TreeEntry[]> =>
    Array.from({ length: 10 }, (_, at) => ({ name: `${at}`, path: `${folder}/${at}`, type: 'directory' }));

  test('ends at the limit, level by level, and draws once', async () => {
    const { refresh, shown, state } = refreshOf(endless);
    state.setRoots(['/p']);
    const all = refresh.expandAll();
    // While everything is being expanded, a request joins that run instead of starting a pass.
    expect(refresh.requestRefresh()).toBe(all);
    await all;
    expect([state.expanded.size, shown.commits]).toEqual([EXPAND_ALL_MAX_DIRS, 1]);
    // The levels hold 1, 10, 100 and 1000 folders. The last folder of the third level is open and
    // the last of the fourth is not, so the limit falls within the fourth.
    expect([state.expanded.has('/p/9/9'), state.expanded.has('/p/9/9/9')]).toEqual([true, false]);
  });

  test('stops for a search, which later gives the tree back', async () => {
    const { refresh, shown, state } = refreshOf(endless);
    state.setRoots(['/p']);
    const all = refresh.expandAll();
    // The pause comes before the run has opened its first folder, so it ends without a commit.
    shown.isPaused = true;
    await all;
    expect(shown.commits).toBe(0);
    shown.isPaused = false;
    await refresh.requestRefresh();
    expect(shown.rows.length).toBeGreaterThan(0);
  });
});
