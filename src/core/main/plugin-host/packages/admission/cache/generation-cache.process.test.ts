/*
 * Runs the package cache against real directories, modes, links and processes, with no file system
 * mock. `profile` writes a small package and a cache over a temporary folder, and `leased` goes on
 * to publish the package and lease it. The tests then damage the source, the generation or the
 * root from outside and check what the cache answers and which names are left in its root. Further
 * instances from `start` share the roots but no memory of the first, so they stand for another
 * process or a restart.
 */
import { execFile, spawnSync } from 'node:child_process';
import fs from 'node:fs';
import path from 'node:path';
import { promisify } from 'node:util';

import { describe, expect, onTestFinished, test, vi } from 'vitest';

import { crashBeforeEachStep } from '../../../../filesystem/testing/crash-steps.ts';
import { temporaryFolder } from '../../../../filesystem/testing/temporary-folder.ts';
import type { GenerationLease } from './contract.ts';
import { PluginPackageGenerationCache } from './generation-cache.ts';
import { STALE_STAGING_MS } from './limits.ts';
import { reservePluginPackageCache } from './quota/capacity.ts';
import { digestGate } from './storage/generation-gate.ts';
import { generationDirectory, generationName } from './storage/layout.ts';
import { cacheEntries, rootsIn, tamper, writePackage } from './testing/packages.ts';

/**
 * The platform is passed to the cache and not taken from the machine, so the default runs act as
 * Linux wherever they run. `damages` collects the reports of every instance that `start` makes.
 */
function profile(folder = temporaryFolder(), platform: NodeJS.Platform = 'linux') {
  const roots = rootsIn(folder);
  const written = writePackage(path.join(folder, 'source'), { 'a/b/note': 'note' });
  const damages: string[] = [];
  const start = () =>
    new PluginPackageGenerationCache(
      () => roots.cacheRoot,
      () => roots.pluginsRoot,
      undefined,
      undefined,
      undefined,
      undefined,
      undefined,
      { platform, reportDamage: (_digest, error) => damages.push(error.message) },
    );
  const cache = start();
  // Takes the instance that publishes, so that a test can let a second one prepare the same
  // package.
  const prepare = (by = cache) =>
    by.prepare(written.source, written.digest, written.artifacts, { verifyTypedGraph: true });
  const directory = generationDirectory(roots.cacheRoot, written.digest);
  return { ...written, folder, roots, root: roots.cacheRoot, directory, cache, start, prepare, damages };
}

function leased() {
  const world = profile();
  world.prepare();
  const lease = world.cache.lease(world.digest);
  // Releases the lease even if the test fails. Tests that release it themselves thereby do so
  // twice, which must do no harm.
  onTestFinished(lease.release);
  return { ...world, lease };
}

/**
 * Sets the times of all entries in the root back by STALE_STAGING_MS, so that leftovers count as
 * stale without a wait.
 */
function age(root: string): void {
  const past = new Date(Date.now() - STALE_STAGING_MS);
  for (const name of cacheEntries(root)) fs.utimesSync(path.join(root, name), past, past);
}

describe('publication', () => {
  test.each(['linux', 'darwin'] as const)('on %s seals the tree, and a second one writes nothing', (platform) => {
    const { prepare, start, root, directory, digest } = profile(undefined, platform);
    expect(prepare()).toBe(directory);
    // Directories are sealed as 0500 and files as 0400: not even their owner may write.
    const modes = ['', 'a', 'a/b', 'a/b/note'].map((name) => fs.statSync(path.join(directory, name)).mode & 0o777);
    expect(modes).toEqual([0o500, 0o500, 0o500, 0o400]);
    expect(cacheEntries(root)).toEqual([generationName(digest)]);
    // Any name created in the root or removed from it, even for a moment, would move this time.
    // Equal values show that the second instance staged nothing.
    const before = fs.statSync(root, { bigint: true }).mtimeNs;
    prepare(start());
    expect(fs.statSync(root, { bigint: true }).mtimeNs).toBe(before);
  });

  // Each change happens after the digest and inventory were taken from the source, so `prepare`
  // has to notice it by itself.
  test.each<[string, (source: string) => void, string]>([
    ['a changed byte', (source) => fs.writeFileSync(`${source}/main.js`, 'ruin('), 'aggregate package digest changed'],
    ['a further file', (source) => fs.writeFileSync(`${source}/more.js`, ''), 'its inventory lacks'],
    ['a missing file', (source) => fs.rmSync(`${source}/main.js`), 'lacks a file'],
    [
      'a link to the right bytes',
      (source) => {
        // The bytes stay right and are found under the right name, so only the kind of the entry
        // can be the reason for the refusal.
        fs.renameSync(`${source}/main.js`, `${source}.js`);
        fs.symlinkSync(`${source}.js`, `${source}/main.js`);
      },
      'not a regular file',
    ],
  ])('refuses a source with %s', (_name, change, message) => {
    const { prepare, source, directory } = profile();
    change(source);
    expect(prepare).toThrow(message);
    expect(fs.existsSync(directory)).toBe(false);
  });

  test('needs a private root, the right digest and a reservation that covers it', async () => {
    const { cache, roots, root, source, digest, artifacts } = profile();
    // A generation that doesn't exist is null and no error.
    expect(cache.leaseCaptured(digest, artifacts)).toBeNull();
    expect(() => cache.prepare(source, `sha256:${'0'.repeat(64)}`, artifacts)).toThrow('aggregate package digest');
    // Nine bytes are what "main.js" (5) and "a/b/note" (4) take by themselves, and the package
    // must need more than that.
    const reservation = await reservePluginPackageCache({ ...roots, candidateDigest: digest, candidateBytes: 9 });
    expect(() => cache.prepare(source, digest, artifacts, {}, reservation)).toThrow('cache reservation is too small');
    reservation.release();
    // Once released the same reservation fails in another way: it no longer stands, whatever its
    // size.
    expect(() => cache.prepare(source, digest, artifacts, {}, reservation)).toThrow('cache reservation changed');
    expect(cacheEntries(root)).toEqual([]);
    fs.chmodSync(root, 0o755);
    expect(() => cache.leaseCaptured(digest, artifacts)).toThrow('cache root is not private');
  });

  test('after a crash at any step of publishing or collecting, the package runs and nothing is left', async () => {
    await crashBeforeEachStep({
      prepare: (folder) => profile(folder),
      // Publishing and collecting are one operation here, so a crash may fall into either of them.
      operate({ prepare, cache }) {
        prepare();
        cache.collect();
      },
      verify({ start, prepare, root, digest, damages }) {
        const cache = start();
        // Without this, what the crash left could still pass for the work of a living process.
        age(cache.inspectCacheRoot());
        prepare(cache);
        const lease = cache.lease(digest);
        expect(String(cache.readArtifact(lease, 'a/b/note', 9))).toBe('note');
        lease.release();
        cache.collect();
        // Lock files are the one thing that may stay behind after a crash.
        expect(cacheEntries(root).filter((name) => !name.endsWith('.lock'))).toEqual([]);
        expect(damages.filter((message) => !message.includes('not private'))).toEqual([]);
      },
    });
  });
});

describe('reads', () => {
  type Read = (cache: PluginPackageGenerationCache, lease: GenerationLease, name: string, most: number) => unknown;
  // `async` turns what the blocking read throws into a rejection, so that one set of expectations
  // fits both kinds.
  const reads: [string, Read][] = [
    ['blocking', async (cache, ...read) => cache.readArtifact(...read)],
    ['non-blocking', (cache, ...read) => cache.readArtifactAsync(...read)],
  ];

  describe.each(reads)('%s', (_name, read) => {
    test('answers bytes, null and "EFBIG", by a walk and after it', async () => {
      const { cache, lease } = leased();
      // The first round has to walk the generation, the second can build on what that walk proved.
      // Both must answer alike.
      for (let round = 0; round < 2; round += 1) {
        // "note" has 4 bytes: a limit of 3 fails and a limit of 4 passes, so the limit is
        // inclusive.
        await expect(read(cache, lease, 'a/b/note', 3)).rejects.toMatchObject({ code: 'EFBIG' });
        expect(String(await read(cache, lease, 'a/b/note', 4))).toBe('note');
        // A path that leads out of the package is answered like an absent file.
        expect(await read(cache, lease, '../plugin.json', 99)).toBeNull();
      }
      lease.release();
      await expect(read(cache, lease, 'main.js', 9)).rejects.toThrow('generation lease is not active');
    });

    test('hands out no byte that was written through a second name, of which no watch tells', async () => {
      const { cache, lease, folder, directory } = leased();
      await read(cache, lease, 'main.js', 9);
      // Both names stand for one file, so a write through the twin changes the generation without
      // touching its directory. "ruin(" is as long as "run()", so the size doesn't give it away,
      // and with the twin removed the link count is 1 again.
      fs.linkSync(path.join(directory, 'main.js'), path.join(folder, 'twin'));
      tamper(path.join(folder, 'twin'), 'ruin(');
      fs.rmSync(path.join(folder, 'twin'));
      await expect(read(cache, lease, 'main.js', 9)).rejects.toThrow('aggregate cached package digest changed');
    });

    test('takes a file rewritten with its own bytes, and refuses every file once another one differs', async () => {
      const { cache, lease, directory } = leased();
      // The file's times change but its content doesn't, so a new check has to accept it.
      tamper(path.join(directory, 'a/b/note'), 'note');
      expect(String(await read(cache, lease, 'main.js', 9))).toBe('run()');
      tamper(path.join(directory, 'a/b/note'), 'notes');
      // Another file than the damaged one is read: trust goes to the generation as a whole. The
      // read is tried again for up to ten seconds, as the change may be noticed late.
      await vi.waitFor(() => expect(read(cache, lease, 'main.js', 9)).rejects.toThrow('digest changed'), 10_000);
    });
  });

  test('a batch gives null for what is absent or too large', () => {
    const { cache, lease } = leased();
    for (let round = 0; round < 2; round += 1) {
      // With a limit of 4, "main.js" (5 bytes) is too large, "none" is absent and "a/b/note" (4)
      // fits. A batch doesn't tell the first two apart, where a single read would throw "EFBIG".
      const batch = cache.readArtifacts(lease, ['main.js', 'none', 'a/b/note'], 4);
      expect(Array.from(batch.values(), (bytes) => bytes && String(bytes))).toEqual([null, null, 'note']);
    }
    expect(() => cache.withStructuralObservation(async () => {})).toThrow('requires a synchronous callback');
  });

  test('a lease released during a read fails the read', async () => {
    const { cache, lease } = leased();
    // Not awaited, so the release comes while the read is still under way.
    const reading = cache.readArtifactAsync(lease, 'main.js', 9);
    lease.release();
    await expect(reading).rejects.toThrow('generation lease is not active');
  });

  test.each<[string, (world: ReturnType<typeof leased>) => void]>([
    ['cache-root-missing', ({ root }) => fs.renameSync(root, `${root}-moved`)],
    ['cache-root-private-refused', ({ root }) => fs.chmodSync(root, 0o750)],
    ['generation-directory-missing', ({ directory }) => fs.renameSync(directory, `${directory}-moved`)],
    [
      'generation-directory-identity-changed',
      ({ directory }) => {
        // The new directory has the same name and mode as the old one, so only its identity can
        // betray it.
        fs.renameSync(directory, `${directory}-moved`);
        fs.mkdirSync(directory, { mode: 0o500 });
      },
    ],
  ])('a lease is fenced with %s', async (reason, change) => {
    const world = leased();
    // Passes before the change, so the later failure comes from the change alone.
    world.cache.recheckIdentity(world.lease);
    change(world);
    const fences: string[] = [];
    const recheck = () => world.cache.recheckIdentity(world.lease, (fence) => fences.push(fence));
    await vi.waitFor(() => expect(recheck).toThrow(), 10_000);
    // Exactly one reason: attempts that still passed must not have reported any.
    expect(fences).toEqual([reason]);
  });
});

describe('leases and collection', () => {
  test('a generation stays while it is leased, retained or reserved, and goes with its dead holder', async () => {
    const { cache, start, lease, roots, root, digest, directory } = leased();
    // Neither the holder's own instance nor another one may remove the generation. That this and
    // the next two collections spared it shows only at the check of `directory` further down.
    cache.collect();
    start().collect();
    lease.release();
    cache.collect(new Set([digest]));
    const reservation = await reservePluginPackageCache({ ...roots, candidateDigest: digest, candidateBytes: 1 });
    cache.collect();
    reservation.release();
    // `spawnSync` returns after its process has ended, so this lease marker names a holder that is
    // gone.
    const marker = path.join(root, `.${generationName(digest)}.${spawnSync('true').pid}.${'0'.repeat(24)}.lease`);
    fs.writeFileSync(marker, '');
    // With this mode the marker isn't private, and the collection leaves the generation alone.
    // Once it is 0600, the marker of the dead holder is removed, while the retained digest keeps
    // the directory.
    fs.chmodSync(marker, 0o644);
    cache.collect();
    expect(fs.existsSync(directory)).toBe(true);
    fs.chmodSync(marker, 0o600);
    cache.collect(new Set([digest]));
    expect([marker, directory].map((each) => fs.existsSync(each))).toEqual([false, true]);
    cache.collect();
    expect(cacheEntries(root)).toEqual([]);
  });

  test('a damaged generation is reported and published anew, unless somebody holds it', async () => {
    const { start, lease, prepare, digest, artifacts, directory, damages } = leased();
    tamper(path.join(directory, 'main.js'), 'ruin(');
    const other = start();
    // The first instance still holds its lease, so the damaged generation can't be cleared away
    // and both calls fail. After the release the same call clears it and answers null, which lets
    // `prepare` publish again.
    await expect(other.leaseCapturedAsync(digest, artifacts)).rejects.toThrow('cached package digest changed');
    expect(() => prepare(other)).toThrow('cached package digest changed');
    lease.release();
    expect(await other.leaseCapturedAsync(digest, artifacts)).toBeNull();
    prepare(other);
    tamper(path.join(directory, 'main.js'), 'ruin(');
    prepare(other);
    expect(fs.readFileSync(path.join(directory, 'main.js'), 'utf8')).toBe('run()');
    tamper(path.join(directory, 'main.js'), 'ruin(');
    other.collect();
    // Three reports, as many as the times the damage met no holder: at the lease, at `prepare` and
    // at the collection.
    expect([damages.length, fs.existsSync(directory)]).toEqual([3, false]);
  });

  test("a caller's wrong inventory gets no lease and costs no generation", () => {
    const { cache, prepare, digest, artifacts, root } = profile();
    prepare();
    // The fault is in the given inventory and not on disk, so the generation must survive the
    // refusal.
    expect(() => cache.leaseCaptured(digest, new Map([...artifacts, ['main.js', '0'.repeat(64)]]))).toThrow();
    expect(cacheEntries(root)).toEqual([generationName(digest)]);
  });

  test('an abort at any moment of a lease leaves no marker', async () => {
    const { cache, prepare, digest, artifacts, root } = profile();
    prepare();
    // Round n lets n checks of the signal pass and fails at the next: the first round gives up at
    // the first check, the second at the second. The loop ends with the round that has enough
    // checks to get its lease.
    for (let checks = 0, lease = null; lease === null; checks += 1) {
      const controller = new AbortController();
      let left = checks;
      // Replaced on this one signal to count the calls. The signal itself is never aborted.
      controller.signal.throwIfAborted = () => {
        if ((left -= 1) < 0) throw new Error('gave up');
      };
      lease = await cache.leaseCapturedAsync(digest, artifacts, {}, controller.signal).catch((error: Error) => {
        expect(error.message).toBe('gave up');
        return null;
      });
      lease?.release();
      expect(cacheEntries(root)).toEqual([generationName(digest)]);
    }
  });

  test('a held gate refuses a blocking lease and delays a non-blocking one; a stale gate is taken over', async () => {
    const { cache, prepare, digest, artifacts, root } = profile();
    prepare();
    const unlock = digestGate(root, digest);
    expect(() => cache.lease(digest)).toThrow('generation is being changed by another process');
    // A collection doesn't fail on a held gate: it passes the generation over, which can still be
    // leased afterwards.
    cache.collect();
    // The non-blocking lease below starts while the gate is held and succeeds only because it
    // waits for this release.
    setTimeout(unlock, 30);
    (await cache.leaseCapturedAsync(digest, artifacts))!.release();
    // Nobody opens this second gate. Only its age lets the next lease take it over, and no trace
    // of it may stay in the root.
    digestGate(root, digest);
    age(root);
    cache.lease(digest).release();
    expect(cacheEntries(root)).toEqual([generationName(digest)]);
  });

  test('instances of an ordinary user that publish, lease and collect at once all read their bytes', async () => {
    const folder = temporaryFolder();
    // Open to everyone, so that instances which run as another user than the test can write here.
    fs.chmodSync(folder, 0o777);
    const script = path.join(import.meta.dirname, 'testing/instance.ts');
    // `execFile` rejects when a process exits with an error, so an instance that fails also fails
    // the test.
    const outputs = await Promise.all([1, 2, 3, 4].map(() => promisify(execFile)(process.execPath, [script, folder])));
    expect(outputs.map(({ stderr }) => stderr).join('')).not.toContain('damaged');
    // Generations may remain, depending on who collected last. Names with a leading dot, such as
    // lease markers, may not.
    expect(cacheEntries(rootsIn(folder).cacheRoot).filter((name) => name.startsWith('.'))).toEqual([]);
  }, 60_000);
});
