/*
 * Tests the protection of leased packages with real files and real child processes. The first
 * group covers the copies in memory: their encoding and proof, reads after a change on disk, and
 * the reuse of bytes within one run. The second group passes win32 as the platform and lets small
 * shell scripts play the launcher, so it needs a POSIX shell and not Windows. Those scripts write
 * their arguments or input to a log, and the tests compare that log to see what was asked, in
 * which order, and what was never run.
 */
import { randomBytes } from 'node:crypto';
import { linkSync, readFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';

import { describe, expect, onTestFinished, test, vi } from 'vitest';

import { finishSteps } from '#core/shared/lifecycle/steps.ts';
import { temporaryFolder } from '../../../../../filesystem/testing/temporary-folder.ts';
import type { GenerationLease } from '../contract.ts';
import { PluginPackageGenerationCache } from '../generation-cache.ts';
import { VerifiedArtifactObservation } from '../reads/artifact-observation.ts';
import { readTree } from '../reads/tree-walk.ts';
import { cacheEntries, rootsIn, tamper, writePackage } from '../testing/packages.ts';
import * as checks from './cache-windows-acl.ts';
import { PluginGenerationProtection } from './generation-protection.ts';
import { decodeSnapshotRowAsync, encodeSnapshotRows, proveGenerationSnapshot } from './snapshot-rows.ts';

const leaseOf = (directory: string): GenerationLease => ({ digest: '', directory, release: () => {} });

/** A stand-in for the native launcher, which can note lines in "$0.log". */
function launcherDoing(script: string): { launcher: string; log: () => string[] } {
  const launcher = path.join(temporaryFolder(), 'launcher');
  writeFileSync(launcher, `#!/bin/sh\n${script}\n`, { mode: 0o700 });
  writeFileSync(`${launcher}.log`, '');
  // Each logged line ends in a newline, so the split leaves an empty last item, which slice
  // removes.
  return { launcher, log: () => readFileSync(`${launcher}.log`, 'utf8').split('\n').slice(0, -1) };
}

describe('copies in memory', () => {
  test('a row is compressed only where that pays, and the proof takes only the whole generation', async () => {
    // Random bytes don't shrink under deflate, so they are stored as they are. The two files of
    // repeated letters would both shrink, but they lie on either side of the size from which
    // compression is tried.
    const data = { empty: '', noise: randomBytes(4096), short: 'x'.repeat(1023), text: 'x'.repeat(1024) };
    const { source, digest, artifacts } = writePackage(temporaryFolder(), data);
    const rows = readTree(source, artifacts, false);
    const encoded = await encodeSnapshotRows(rows);
    expect([...encoded].filter(([, row]) => row.compressed).map(([name]) => name)).toEqual(['text']);
    const prove = (input = rows, of = digest) => finishSteps(proveGenerationSnapshot(input, of, artifacts, encoded));
    for (const { relative, bytes } of rows)
      expect(await decodeSnapshotRowAsync(prove().rows.get(relative)!)).toEqual(bytes);
    // A missing row already fails at the count, before anything is hashed. The wrong digest below
    // passes the check of every file and fails only at the last step, with the same message.
    expect(() => prove(rows.slice(1))).toThrow('snapshot aggregate digest changed');
    expect(() => prove(rows, `sha256:${'0'.repeat(64)}`)).toThrow('snapshot aggregate digest changed');
    // The hash is compared before the encoded row is looked at, so changed bytes show up as a
    // changed artifact and not as an invalid encoding.
    expect(() => prove(rows.with(0, { ...rows[0]!, bytes: Buffer.from('x') }))).toThrow('artifact digest changed');
  });

  test('a protected lease answers the proven bytes, until the change on disk is seen', async () => {
    const folder = temporaryFolder();
    const { source, digest, artifacts } = writePackage(path.join(folder, 'source'));
    const protection = new PluginGenerationProtection(() => '', vi.fn(), undefined, 'linux');
    const none = undefined;
    const cache = new PluginPackageGenerationCache(
      () => rootsIn(folder).cacheRoot,
      none,
      none,
      none,
      none,
      none,
      protection,
    );
    onTestFinished(() => cache.disposeProtection());
    cache.prepare(source, digest, artifacts);
    const lease = cache.lease(digest);
    // The copy is made behind the lease, so the lease exists before it is protected.
    await vi.waitFor(() => expect(cache.isProtected(lease)).toBe(true), 10_000);
    const bytes = (await cache.readArtifactAsync(lease, 'main.js', 9))!;
    // The text run() has 5 bytes, and a memory of just 5 shows that the buffer isn't a slice of a
    // larger one. Filling it with zeros also prepares the next read, which must still give the
    // original text.
    expect(bytes.fill(0).buffer.byteLength).toBe(5);
    // The new text has 5 bytes as well, so the size of the file doesn't give the change away.
    tamper(path.join(lease.directory, 'main.js'), 'ruin(');
    // This read comes in the same turn as the change and is still answered from memory. The wait
    // after it expects reads to fail once the change has been noticed.
    expect(String(cache.readArtifact(lease, 'main.js', 9))).toBe('run()');
    await vi.waitFor(() => expect(() => cache.readArtifact(lease, 'main.js', 9)).toThrow('digest changed'), 10_000);
    lease.release();
    expect(cache.isProtected(lease)).toBe(false);
  });

  test('one run reads a file once, for one lease and until it is interrupted', () => {
    const observation = new VerifiedArtifactObservation();
    const [first, second] = [leaseOf('1'), leaseOf('2')];
    let opened = 0;
    // Answers how often a file was opened, so the expected strings below count real reads.
    const open = () => Buffer.from(String((opened += 1)));
    const read = (lease = first, most = 9) => String(observation.read('a', lease, 'file', most, open, () => {}));
    observation.run('a', () => {
      expect([read(), read()]).toEqual(['1', '1']);
      expect(() => read(first, 0)).toThrow('File exceeds 0 bytes');
      // The refused read above opened nothing, as the count goes on with 2. The read for the
      // second lease replaces what was remembered for the first, which therefore opens again and
      // gets 3.
      expect([read(second), read()]).toEqual(['2', '3']);
    });
    // A new run remembers nothing from the one before, hence 4. The inner run reads for itself and
    // gets 5, and the outer one has lost its bytes afterwards and gets 6.
    observation.run('a', () => expect([read(), observation.run('a', read), read()]).toEqual(['4', '5', '6']));
  });
});

describe('on Windows', () => {
  // Hands the cache both the blocking and the asynchronous checks, all bound to the same launcher
  // script.
  function cacheWith(launcher: string) {
    const folder = temporaryFolder();
    const root = rootsIn(folder).cacheRoot;
    const cache = new PluginPackageGenerationCache(
      () => root,
      undefined,
      (at) => checks.verifyPluginPackageCacheWindowsRoot(at, launcher, 'win32'),
      (tree, initialize) => checks.verifyPluginPackageCacheWindowsTree(tree, launcher, initialize, 'win32'),
      (at, tree) => checks.verifyPluginPackageCacheWindowsAdmission(at, tree, launcher, 'win32'),
      {
        root: (at, signal) => checks.verifyPluginPackageCacheWindowsRootAsync(at, launcher, signal, 'win32'),
        tree: (tree, initialize, signal) =>
          checks.verifyPluginPackageCacheWindowsTreeAsync(tree, launcher, initialize, signal, 'win32'),
        admission: (at, tree, signal) =>
          checks.verifyPluginPackageCacheWindowsAdmissionAsync(at, tree, launcher, signal, 'win32'),
      },
      undefined,
      { platform: 'win32' },
    );
    const { source, digest, artifacts } = writePackage(path.join(folder, 'source'));
    return { cache, root, digest, artifacts, prepare: () => cache.prepare(source, digest, artifacts) };
  }

  test('a tree gets its bytes only after it is secured, and a lease only after its admission', async () => {
    // The second argument is the directory being checked. While it has no main.js, cat prints
    // nothing to the log, so a line without run() proves that the bytes weren't there yet. The
    // words are unquoted, so a missing one leaves no blank behind.
    const { launcher, log } = launcherDoing('echo $1 $3 $(cat "$2/main.js") >> "$0.log"');
    const { cache, prepare, digest, artifacts } = cacheWith(launcher);
    prepare();
    (await cache.leaseCapturedAsync(digest, artifacts))!.release();
    // Lines for securing the root are dropped; what counts here is the order of the tree checks
    // and the admission.
    expect(log().filter((line) => line !== '--secure-cache-root')).toEqual([
      '--secure-cache-tree',
      '--verify-cache-tree run()',
      '--verify-cache-tree run()',
      '--admit-cache-root --admit-cache-tree',
    ]);
  });

  test('a refusal, or a launcher that is not to be run, publishes and leases nothing', async () => {
    // The test is the script's last command, so its result is the exit status: the named flag
    // fails, and other flags succeed.
    const refusing = (flag: string) => cacheWith(launcherDoing(`[ $1 != ${flag} ]`).launcher);
    const unsecured = refusing('--secure-cache-tree');
    expect(unsecured.prepare).toThrow('cache entry owner or DACL is untrusted');
    expect(cacheEntries(unsecured.root)).toEqual([]);
    const { cache, prepare, digest, artifacts, root } = refusing('--admit-cache-root');
    prepare();
    expect(() => cache.lease(digest)).toThrow('package_cache_acl_untrusted');
    await expect(cache.leaseCapturedAsync(digest, artifacts)).rejects.toThrow('package_cache_acl_untrusted');
    // Only the lease was refused, so the published entry stays where it is.
    expect(cacheEntries(root)).toHaveLength(1);

    const { launcher, log } = launcherDoing('echo ran >> "$0.log"');
    expect(() => checks.verifyPluginPackageCacheWindowsAdmission('/a', '/a/b/c', launcher, 'win32')).toThrow(
      'unavailable',
    );
    // A second hard link raises the link count to 2, and isRunnableLauncher accepts only 1. The
    // empty log shows that the script wasn't run.
    linkSync(launcher, `${launcher}-twin`);
    expect(cacheWith(launcher).prepare).toThrow('cache root owner or DACL is untrusted');
    expect(log()).toEqual([]);
  });

  function protectionBy(answer: string) {
    // Cuts the id out of the request, which relies on id being its first member:
    // {"id":2,"operation":"release"} loses everything up to the first colon and from the first
    // comma on, which leaves 2.
    const { launcher, log } = launcherDoing(
      `while read -r line; do echo "$line" >> "$0.log"; id=\${line#*:}; id=\${id%%,*}; ${answer}; done`,
    );
    const failures: string[] = [];
    const report = (error: unknown) => failures.push((error as Error).message);
    const protection = new PluginGenerationProtection(() => launcher, report, undefined, 'win32');
    onTestFinished(() => protection.dispose());
    return { protection, failures, log, launcher };
  }

  test('a lease is pinned once, and released even when it ends before the answer', async () => {
    // Answers at once except for id 2, which is held back until the ".go" file exists. That keeps
    // the second pin open for as long as the test needs.
    const { protection, failures, log, launcher } = protectionBy(
      `while [ $id = 2 ] && [ ! -e "$0.go" ]; do sleep 0.01; done; echo '{"id":'$id',"ok":true}'`,
    );
    const [first, second] = [leaseOf('/first'), leaseOf('/second')];
    const files = new Map([['a', 'f']]);
    await Promise.all([protection.protect(first, files), protection.protect(first, files)]);
    const pinning = protection.protect(second, files);
    // Two lines mean that the second pin has reached the launcher and still waits for its answer.
    // They also show that the doubled call for the first lease sent just one request.
    await vi.waitFor(() => expect(log()).toHaveLength(2), 10_000);
    protection.retire(second);
    writeFileSync(`${launcher}.go`, '');
    // Covers the release too, since it is sent within the same exchange, so the log is complete
    // afterwards.
    await pinning;
    expect([protection.holds(first), protection.holds(second)]).toEqual([true, false]);
    expect(log()[0]).toBe('{"id":1,"operation":"pin","directory":"/first","artifacts":[{"path":"a","sha256":"f"}]}');
    expect(log().slice(2)).toEqual(['{"id":2,"operation":"release"}']);
    await protection.dispose();
    // Disposal ends the script's input and with it the loop, and this orderly end must not be
    // reported.
    expect([protection.holds(first), failures]).toEqual([false, []]);
  });

  // Each row has the shell command that answers the request and the end of the expected message.
  // The printf row writes 300 blanks without a newline, so it runs over the output budget before
  // any line is complete.
  test.each([
    [`echo '{"id":9,"ok":true}'`, 'response is invalid'],
    [`echo '{"id":1,"ok":true,"more":1}'`, 'response is invalid'],
    [`printf '%300s'`, 'response exceeds budget'],
    ['echo no >&2', 'reported a failure'],
    ['exit', 'ended'],
  ])('a launcher that does %s ends the protection with one report', async (answer, message) => {
    const { protection, failures, log } = protectionBy(answer);
    const lease = leaseOf('/first');
    await protection.protect(lease, new Map());
    // Nothing is sent for this lease, because the first one has ended the protection; the log
    // therefore stays at one line.
    await protection.protect(leaseOf('/second'), new Map());
    expect([protection.holds(lease), failures, log().length]).toEqual([false, [`generation protection ${message}`], 1]);
  });
});
