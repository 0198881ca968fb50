/*
 * Checks which new copies and applies the shared capacity lets onto the disk. Leases, generations
 * and journals are real files in a temporary folder, while the numbers of the volume come from a
 * function that the test passes in. A reserve call answers with a reservation that has a release,
 * or with a refusal that has a code and a detail. Reservations live in the memory of one capacity
 * object, whereas the disk is counted again at each call, so the order of calls within a test
 * matters.
 */
import { mkdirSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { describe, expect, test } from 'vitest';
import { temporaryFolder } from '../../../filesystem/testing/temporary-folder.ts';
import { createGeneration } from '../snapshot/generations.ts';
import { TestOrigin } from '../snapshot/testing.ts';
import { recoveryCapacityIssue, tightenedCapacity } from './ceilings.ts';
import type { VolumeStatistics } from './footprint.ts';
import { originKey } from './held.ts';
import { AGENT_WORKSPACE_CAPACITY as BASE } from './limits.ts';
import { AgentWorkspaceSharedCapacity } from './shared-capacity.ts';

const ESTIMATE = { bytes: 1000, entries: 10 };
/**
 * With files at 0 the inode check is skipped, and 1e9 blocks of 4096 bytes lie far above the byte
 * reserve, so tests with this volume meet the ceilings alone.
 */
const roomy: VolumeStatistics = async () => ({ bavail: 1e9, bsize: 4096, files: 0, ffree: 0 });
const ORIGIN = { dev: '1', ino: '2' };

class Stores {
  readonly folder = temporaryFolder();
  /**
   * Neither store exists until a test writes into it. A missing directory counts as an empty
   * store, not as an error.
   */
  readonly leases = path.join(this.folder, 'agent-workspaces');
  readonly attempts = path.join(this.folder, 'agent-containment');

  capacity(capacity = {}, statfs = roomy): AgentWorkspaceSharedCapacity {
    const stores = [
      { root: this.leases, records: 'leases' },
      { root: this.attempts, records: 'attempts' },
    ];
    return new AgentWorkspaceSharedCapacity(stores, { capacity, statfs });
  }

  /**
   * The count pairs a copy with its lease by the id returned here, which the test must put into
   * the lease as generationId. A copy whose id is in no record belongs to nobody.
   */
  async generation(attemptId = 'wl-1'): Promise<string> {
    const { layout } = await createGeneration(path.join(this.leases, 'generations'), 'snapshot', attemptId, () => '');
    return layout.id;
  }

  /**
   * The ending of the name decides how the file is counted: a plain .json is a record, while
   * .apply.json is the journal of an apply.
   */
  write(name: string, content: unknown): void {
    mkdirSync(path.join(this.leases, 'leases'), { recursive: true });
    writeFileSync(path.join(this.leases, 'leases', name), JSON.stringify(content));
  }

  /**
   * The extra members are spread last, so a test can replace the mode or state given here.
   */
  lease(leaseId: string, more: object): void {
    const owner = { pluginId: 'agents', installationId: 'home' };
    this.write(`${leaseId}.json`, {
      leaseId,
      owner,
      mode: 'isolated',
      state: 'ready',
      originIdentity: ORIGIN,
      ...more,
    });
  }
}

/**
 * Takes the detail of a refusal, not its code. A reservation has no detail and gives false, so it
 * can't pass for an expected text.
 */
const codeOf = (answer: object | null): unknown => answer && 'detail' in answer && answer.detail;

describe('a new copy', () => {
  test('finds the others of its project, also those that nobody names', async () => {
    const stores = new Stores();
    // This isolated lease is the one live copy on the disk. The read-only lease after it takes no
    // place.
    stores.lease('wl-1', { generationId: await stores.generation() });
    stores.lease('wl-2', { generationId: await stores.generation(), mode: 'read-only' });
    const capacity = stores.capacity({ generationsPerOrigin: 2, generationsPerApplication: 3 });
    // One live copy and this one make 2, which just fits. The next request would make 3 for the
    // project and is refused, although 3 would still fit the application.
    const first = await capacity.reserveGeneration(originKey(ORIGIN), ESTIMATE);
    expect(codeOf(await capacity.reserveGeneration(originKey(ORIGIN), ESTIMATE))).toBe(
      'this workspace holds its ceiling of 2 live workspace generations',
    );
    // A read-only copy is let in even though the project is full, and its reservation doesn't
    // count as live later.
    expect(await capacity.reserveGeneration(originKey(ORIGIN), ESTIMATE, undefined, { readOnly: true })).toHaveProperty(
      'release',
    );
    if ('release' in first) first.release();
    // No record names this copy, so it is charged to whoever asks. With wl-1 the project is at 2
    // again, although the first reservation was released.
    await stores.generation('unknown');
    expect(codeOf(await capacity.reserveGeneration(originKey(ORIGIN), ESTIMATE))).toMatch('this workspace holds');
    // The nameless copy counts for this project too: 1 and the new one make 2. The application
    // then has 3 live, so the next project is refused by the application's ceiling.
    expect(await capacity.reserveGeneration('other', ESTIMATE)).toHaveProperty('release');
    expect(codeOf(await capacity.reserveGeneration('third', ESTIMATE))).toMatch(
      'the application holds its ceiling of 3',
    );

    // Automations leave some to the person.
    const shared = new Stores().capacity({ generationsPerOrigin: 5 });
    // The automation reserve stays at 4, so of 5 places an automation may fill 5 - 4 = 1. Its
    // second request fails, while the person still gets a place.
    const automation = { automation: true };
    expect(await shared.reserveGeneration('x', ESTIMATE, undefined, automation)).toHaveProperty('release');
    expect(codeOf(await shared.reserveGeneration('x', ESTIMATE, undefined, automation))).toMatch(
      'this workspace holds',
    );
    expect(await shared.reserveGeneration('x', ESTIMATE)).toHaveProperty('release');
  });

  // In the second row 10,009 free inodes less the 10 of the estimate leave 9,999, one below the
  // reserve of 10,000.
  test.each([
    [{ bavail: 1, files: 0, ffree: 0 }, 'the volume would fall below its free-space reserve'],
    [{ bavail: 1e9, files: 20_000, ffree: 10_009 }, 'the volume would fall below its free-inode reserve'],
    [null, 'the free space of the volume cannot be read'],
  ])('leaves the volume its reserves (%j)', async (volume, detail) => {
    const statistics: VolumeStatistics = async () => {
      if (!volume) throw new Error('no volume');
      return { bsize: 4096, ...volume };
    };
    const capacity = new Stores().capacity({}, statistics);
    // Being read-only lifts the ceilings on generations, but not the reserves of the volume.
    expect(codeOf(await capacity.reserveGeneration('x', ESTIMATE, undefined, { readOnly: true }))).toBe(detail);
  });

  test('reserves several times what the project has', async () => {
    const origin = new TestOrigin({ 'a.ts': 'x'.repeat(1000), 'b.ts': 'y' });
    // The two files hold 1000 + 1 bytes, taken three times, plus 64 MiB of extra room and the
    // free-space reserve. The free inodes below are set just as tightly: 3 * 2 + 256 and their
    // reserve.
    const needed = 3 * 1001 + 64 * 1024 * 1024 + BASE.freeBytesReserve;
    const volumeOf =
      (bytes: number): VolumeStatistics =>
      async () => ({ bavail: bytes, bsize: 1, files: 1e6, ffree: 3 * 2 + 256 + BASE.freeInodesReserve });
    const stores = new Stores();
    expect(await stores.capacity({}, volumeOf(needed)).reserveSnapshot('x', origin.capture())).toMatchObject({
      limits: { captureAttempts: 3 },
    });
    // Landing exactly on the reserve is allowed, and one byte less is refused.
    expect(await stores.capacity({}, volumeOf(needed - 1)).reserveSnapshot('x', origin.capture())).toMatchObject({
      code: 'workspace_free_space_reserve',
    });
  });

  test('is refused where the others can not be counted', async () => {
    const stores = new Stores();
    // A plain file where the store's root should be is no empty store. Counting fails, and a
    // failed count must refuse instead of passing for zero.
    writeFileSync(stores.leases, 'no directory');
    expect(codeOf(await stores.capacity().reserveGeneration('x', ESTIMATE))).toBe(
      'the held generations cannot be counted',
    );
    expect(codeOf(await stores.capacity().recoveryIssue('home'))).toBe('the held recoveries cannot be counted');
  });
});

describe('a new apply', () => {
  test('waits until enough of those that were cut short are settled', async () => {
    const stores = new Stores();
    const capacity = stores.capacity({ recoveryPerProfile: 2 });
    // This lease is one unresolved apply of "home". The reservation below takes the second of its
    // two places.
    stores.lease('wl-1', { generationId: await stores.generation(), state: 'recovery-required' });
    const reserved = await capacity.reserveRecovery('home');
    expect(reserved).toHaveProperty('release');
    expect(await capacity.reserveRecovery('home')).toMatchObject({ code: 'workspace_recovery_capacity_exceeded' });
    // This question leaves reservations out and sees just the one apply on the disk, so it gets
    // null where reserving was refused.
    expect(await capacity.recoveryIssue('home')).toBeNull();
    // A journal without its record is everybody's.
    stores.write('wl-9.apply.json', {});
    expect(await capacity.recoveryIssue('home')).toMatchObject({
      detail: 'this installation holds its ceiling of unresolved workspace recoveries',
    });
    // The journal is charged to "work" as well, but it is the only one there: 1 is below 2.
    expect(await capacity.recoveryIssue('work')).toBeNull();
  });

  test('counts the bytes that they hold', () => {
    // A byte ceiling counts as reached at equality: 10 of 10 stops "home", and 20 of 20 stops even
    // "work", which holds nothing itself.
    const capacity = tightenedCapacity({ recoveryBytesPerProfile: 10, recoveryBytesPerApplication: 20 });
    const rows = [{ installationId: 'home', bytes: 10 }];
    expect(recoveryCapacityIssue(rows, 'work', capacity)).toBeNull();
    expect(recoveryCapacityIssue(rows, 'home', capacity)?.detail).toMatch('of this installation hold its byte ceiling');
    expect(recoveryCapacityIssue([...rows, ...rows], 'work', capacity)?.detail).toMatch(
      'hold the application byte ceiling',
    );
  });
});

test('callers can only make the ceilings tighter', () => {
  // The 1000 falls back to the base of 12 and the reserve of 1 rises to its base. The 1 for
  // recoveries is stricter than 8, so it stays.
  const tightened = tightenedCapacity({ generationsPerOrigin: 1000, freeBytesReserve: 1, recoveryPerProfile: 1 });
  expect(tightened).toEqual({ ...BASE, recoveryPerProfile: 1 });
});
