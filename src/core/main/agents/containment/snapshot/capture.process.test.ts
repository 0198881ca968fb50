/*
 * Runs captures against real Git repositories and real file systems, with programs such as `find`,
 * `mkfifo` and `setpriv` where Node has no call of its own. Most tests build a `TestOrigin`,
 * change its files or its `.git` folder, and then either measure it, which gives a manifest alone,
 * or take a snapshot, which also fills a generation in the store. A refusal is recognised by its
 * `reason` and cleanup by what the store still lists. The later tests take the parts one by one:
 * generations, blobs, reads, byte reservations, limits and the texts exchanged with Git.
 */
import { execFileSync, spawnSync } from 'node:child_process';
import {
  appendFileSync,
  chmodSync,
  existsSync,
  linkSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import path from 'node:path';
import { describe, expect, onTestFinished, test, vi } from 'vitest';
import { temporaryFolder } from '../../../filesystem/testing/temporary-folder.ts';
import { readBlob, storeBlob } from './blob-store.ts';
import { capturePass } from './capture-pass.ts';
import { queryGlobalExcludesFile } from './excludes-file.ts';
import { measureOrigin, retrySnapshotCapture, snapshotCaptureFor, snapshotLimitsWithin } from './capture.ts';
import { discardGeneration, freeze, readGenerationReceipt } from './generations.ts';
import { nulRecords, parseContainedGitStatus, snapshotGitConfigText } from './git-text.ts';
import { SNAPSHOT_LIMITS } from './limits.ts';
import { readRegularNoFollow } from './regular-file.ts';
import { refuseSnapshot } from './snapshot-errors.ts';
import { SnapshotIo } from './snapshot-io.ts';
import { runGit, TestOrigin } from './testing.ts';

/**
 * Keeps the order of the manifest, so a comparison with a list checks the sorting as well as the
 * members.
 */
const pathsOf = ({ entries }: { readonly entries: readonly { readonly path: string }[] }): string[] =>
  entries.map((entry) => entry.path);

describe('what a capture takes', () => {
  test('the working tree as it is, without links, submodules, nested repositories and names that not every system has', async () => {
    const origin = new TestOrigin({
      'src/a.ts': 'one',
      'gone.ts': 'x',
      'aux.c': 'x',
      HEAD: 'a file of this name',
      'run.sh': '#',
    });
    symlinkSync('/etc/passwd', path.join(origin.root, 'link'));
    runGit(origin.folder, 'init', '--quiet', 'module');
    // Git can not add a repository without commits as a submodule, so the module gets an empty
    // one.
    runGit(path.join(origin.folder, 'module'), 'commit', '--quiet', '--allow-empty', '--message', 'x');
    // Git refuses to clone submodules over the file protocol unless it is told otherwise for the
    // command.
    runGit(origin.root, '-c', 'protocol.file.allow=always', 'submodule', '--quiet', 'add', '../module', 'module');
    origin.commit();
    // Made after the commit, so this repository is untracked, while `module` is the tracked kind.
    runGit(origin.root, 'init', '--quiet', 'nested');
    origin.write('src/a.ts', 'two');
    origin.write('new file.ts', 'new');
    rmSync(path.join(origin.root, 'gone.ts'));
    // Only the owner may execute this file. The copy still gets 0o755, because a capture keeps one
    // executable flag and not the mode itself.
    chmodSync(path.join(origin.root, 'run.sh'), 0o700);
    // Taken after the last change to the project, so any difference at the end comes from the
    // capture.
    const before = statusOf(origin.root);

    const { layout, manifest, baselineCommit } = await origin.snapshot();

    // `gone.ts` is committed but no longer on disk, and `aux.c` has a name that Windows reserves.
    // A file called `HEAD` stays, though Git could also read that word as a revision. Capitals
    // sort before small letters.
    expect(pathsOf(manifest)).toEqual(['.gitmodules', 'HEAD', 'new file.ts', 'run.sh', 'src/a.ts']);
    expect(manifest.entries.filter(({ executable }) => executable).map((entry) => entry.path)).toEqual(['run.sh']);
    expect(readFileSync(path.join(layout.workspace, 'src/a.ts'), 'utf8')).toBe('two');
    expect(statSync(path.join(layout.workspace, 'run.sh')).mode & 0o777).toBe(0o755);
    // The copy is a repository of its own whose commit already holds the uncommitted edit and the
    // new file, so its status is empty.
    expect(runGit(layout.workspace, 'status', '--porcelain')).toBe('');
    expect(runGit(layout.workspace, 'rev-parse', 'HEAD')).toBe(baselineCommit);
    expect(statusOf(origin.root)).toEqual(before);
  });

  test('nothing that the project ignores, wherever it says so, and no command of its settings', async () => {
    const origin = new TestOrigin({ '.gitignore': '*.log\n', 'a.ts': '1' });
    const marker = path.join(origin.folder, 'ran');
    // The list `own` is reached only through an included settings file, so it is missed by a
    // reader that does not follow includes.
    const lists = { own: 'own.txt\n', settings: `[core]\n\texcludesFile = ${origin.folder}/own\n` };
    for (const [name, text] of Object.entries(lists)) writeFileSync(path.join(origin.folder, name), text);
    runGit(origin.root, 'config', 'include.path', path.join(origin.folder, 'settings'));
    // Git runs the value of this setting as a command when it looks for changes. The marker file
    // would show that it ran.
    runGit(origin.root, 'config', 'core.fsmonitor', `touch ${marker}; false`);
    appendFileSync(path.join(origin.root, '.git/info/exclude'), 'local.txt\n');
    for (const name of ['x.log', 'own.txt', 'local.txt', 'seen.txt']) origin.write(name, '');

    const { manifest, layout } = await origin.snapshot();

    expect(pathsOf(manifest)).toEqual(['.gitignore', 'a.ts', 'seen.txt']);
    // These two names are ignored by lists outside the captured files. They stay out of the status
    // only because the capture writes those patterns into the copy's own `info/exclude`.
    for (const name of ['own.txt', 'local.txt']) writeFileSync(path.join(layout.workspace, name), 'x');
    expect(runGit(layout.workspace, 'status', '--porcelain')).toBe('');
    expect(existsSync(marker)).toBe(false);
  });

  test('only what the read scope names', async () => {
    const origin = new TestOrigin({ 'src/a.ts': '1', 'src/deep/b.md': '2', 'secret/key': '3' });
    const manifest = await measureOrigin(origin.capture({ readScope: ['src/**/*.md', 'src/a.ts'] }));
    expect(pathsOf(manifest)).toEqual(['src/a.ts', 'src/deep/b.md']);
  });

  test('a read-only copy in which nothing can be written', async () => {
    const { layout, receipt } = await new TestOrigin({ 'a/b.ts': '1' }).snapshot({ isReadOnly: true });
    // Without write permission on the folder no name can be added or removed in it, which file
    // modes alone would not prevent.
    expect(statSync(path.join(layout.workspace, 'a')).mode & 0o777).toBe(0o555);
    expect(statSync(path.join(layout.workspace, 'a/b.ts')).mode & 0o777).toBe(0o444);
    // Removal has to work although the folders are frozen. The receipt is what entitles the caller
    // to it.
    expect(await discardGeneration(path.dirname(layout.root), receipt)).toBe(true);
    expect(existsSync(layout.root)).toBe(false);
  });
});

/**
 * Fingerprints a repository by the name, size and modification time of each file in `.git`,
 * together with its status. `find` promises no order, so its lines are sorted.
 */
function statusOf(root: string): readonly string[] {
  const listed = execFileSync('find', ['.git', '-type', 'f', '-printf', '%p %s %T@\n'], {
    cwd: root,
    encoding: 'utf8',
  });
  // Without `--no-optional-locks` the status may refresh the index, and this function would then
  // change what it measures.
  return [listed.split('\n').toSorted().join('\n'), runGit(root, '--no-optional-locks', 'status', '--porcelain')];
}

describe('a project that can not be captured', () => {
  // Each key is the reason with which its case must be refused, so a new case needs no further
  // assertion.
  const refusals: Readonly<Record<string, (origin: TestOrigin) => unknown>> = {
    'not-top-level': (origin) => measureOrigin(origin.capture({ originRoot: path.join(origin.root, 'src') })),
    'not-a-repository': (origin) =>
      measureOrigin(origin.capture({ originRoot: origin.storeRoot.replace('generations', 'git-home') })),
    'bare-repository': (origin) => {
      runGit(origin.folder, 'clone', '--quiet', '--bare', 'project', 'bare');
      return measureOrigin(origin.capture({ originRoot: path.join(origin.folder, 'bare') }));
    },
    'historical-base': (origin) => {
      // The options are made before the commit, so the base they name is no longer HEAD when the
      // project is measured.
      const capture = origin.capture();
      origin.commit();
      return measureOrigin(capture);
    },
    'base-missing': (origin) => measureOrigin(origin.capture({ baseCommit: '0123456789'.repeat(4) })),
    'operation-in-progress': (origin) => {
      // Git marks an unfinished merge by this file, so writing it is enough and no real conflict
      // is needed.
      writeFileSync(path.join(origin.root, '.git/MERGE_HEAD'), runGit(origin.root, 'rev-parse', 'HEAD'));
      return measureOrigin(origin.capture());
    },
    'ignored-in-scope': (origin) => {
      // `*.log` ignores this file while the scope names it. The contradiction is refused and the
      // file is not silently left out.
      origin.write('x.log', '');
      return measureOrigin(origin.capture({ readScope: ['x.log'] }));
    },
    'sparse-unmaterialized': (origin) => {
      // The flag tells Git that the file is absent on purpose. Without it, the missing file would
      // count as an ordinary deletion, like `gone.ts` above.
      runGit(origin.root, 'update-index', '--skip-worktree', 'src/a.ts');
      rmSync(path.join(origin.root, 'src/a.ts'));
      return measureOrigin(origin.capture());
    },
    'outward-link': (origin) => {
      // `src/a.ts` can still be opened by its tracked name, but the path now leads through a link
      // to a folder outside the project.
      renameSync(path.join(origin.root, 'src'), path.join(origin.folder, 'src'));
      symlinkSync('../src', path.join(origin.root, 'src'));
      return measureOrigin(origin.capture());
    },
    'limit-exceeded': (origin) => measureOrigin(origin.capture({ limits: { ...SNAPSHOT_LIMITS, entries: 1 } })),
  };
  test.each(Object.keys(refusals))('is refused as %s', async (reason) => {
    const origin = new TestOrigin({ '.gitignore': '*.log\n', 'src/a.ts': '1' });
    await expect(refusals[reason]!(origin)).rejects.toMatchObject({ reason });
  });

  test('nothing is left of a capture that fails', async () => {
    const origin = new TestOrigin({ 'a.ts': '1' });
    // Zero is a valid limit here, so the refusal comes from reading the one byte of `a.ts` and not
    // from the check of the limits.
    const limits = { ...SNAPSHOT_LIMITS, fileBytes: 0 };
    await expect(origin.snapshot({ limits })).rejects.toMatchObject({ reason: 'limit-exceeded' });
    expect(readdirSync(origin.storeRoot)).toEqual([]);
  });

  test('a cancelled capture leaves nothing either', async () => {
    const origin = new TestOrigin({ 'a.ts': '1' });
    const cancel = new AbortController();
    // The clock is asked while the generation is being made, so the abort falls at a fixed point
    // inside the capture and needs no timer.
    const now = (): string => {
      cancel.abort(new Error('Stopped'));
      return '';
    };
    await expect(origin.snapshot({ now, signal: cancel.signal })).rejects.toThrow('Stopped');
    expect(readdirSync(origin.storeRoot)).toEqual([]);
  });
});

describe('a project that changes under the capture', () => {
  test('is captured again, as it is then', async () => {
    const origin = new TestOrigin({ 'a.ts': '1', 'b.ts': '1' });
    let rounds = 0;
    const { manifest, layout } = await snapshotCaptureFor({
      ...origin.capture(),
      storeRoot: origin.storeRoot,
      attemptId: 'lease',
      now: () => {
        // The generation is made before its files are read.
        rounds += 1;
        // Only the first round schedules a write. Later rounds find the project at rest, so the
        // tries do not run out.
        if (rounds === 1) setTimeout(() => origin.write(`late${rounds}.ts`, '2'), 5);
        return '';
      },
    });
    // The write may fall before, during or after a pass, so the manifest is compared with the copy
    // and not with a fixed list.
    expect(pathsOf(manifest)).toEqual(
      readdirSync(layout.workspace)
        .filter((name) => name !== '.git')
        .toSorted(),
    );
    // A round that was given up must have removed its generation before the next one began.
    expect(readdirSync(origin.storeRoot)).toEqual([layout.id]);
  });

  test.each(['a.ts', 'new.ts'])('is noticed when %s is written between two reads', async (name) => {
    const origin = new TestOrigin({ 'a.ts': '1', 'b.ts': '1' });
    // Writing from the callback puts the change inside the pass without any timing. `a.ts` stands
    // for an edited file and `new.ts` for an added one. Calling the pass directly keeps a retry
    // from hiding the race.
    const pass = capturePass(origin.capture(), SNAPSHOT_LIMITS, (file) => {
      if (file.path === 'b.ts') origin.write(name, 'changed');
    });
    await expect(pass).rejects.toMatchObject({ reason: 'capture-race' });
  });

  test('is given up after the admitted tries; a moved HEAD ends them', async () => {
    const tries: string[] = [];
    // Each try takes the next reason from the list and fails with it.
    const attempt = (reasons: ('capture-race' | 'historical-base')[]) =>
      retrySnapshotCapture(
        { captureAttempts: 2 },
        async () => refuseSnapshot(reasons.shift()!, 'x'),
        () => tries.push('reset'),
      );
    await expect(attempt(['capture-race', 'capture-race'])).rejects.toThrow('x');
    await expect(attempt(['historical-base'])).rejects.toMatchObject({ reason: 'historical-base' });
    // The first try ends in a race, so HEAD must have moved since. The second failure is therefore
    // reported as a race and not as a wrong base.
    await expect(attempt(['capture-race', 'historical-base'])).rejects.toThrow('HEAD moved during capture');
    // The first and the third sequence reset once each, between their two tries. Nothing is reset
    // after a last failure, nor after a wrong base at the first try.
    expect(tries).toEqual(['reset', 'reset']);
  });
});

describe('the digests of a manifest', () => {
  const changes: Readonly<Record<string, (origin: TestOrigin) => void>> = {
    'an edited file': (origin) => origin.write('a.ts', '2'),
    'a new file': (origin) => origin.write('b.ts', ''),
    'a staged change': (origin) => {
      // The file ends with its first content again, so only the index differs and a digest of the
      // working files could not tell.
      origin.write('a.ts', '2');
      runGit(origin.root, 'add', 'a.ts');
      origin.write('a.ts', '1');
    },
    'another list of ignored names': (origin) => appendFileSync(path.join(origin.root, '.git/info/exclude'), 'x\n'),
  };
  test.each(Object.keys(changes))('tell of %s', async (name) => {
    const origin = new TestOrigin({ 'a.ts': '1' });
    const digests = async (): Promise<string> => {
      const { readScopeDigest, repositoryStateDigest } = await measureOrigin(origin.capture());
      // Joined, so a change in either digest is enough.
      return `${readScopeDigest} ${repositoryStateDigest}`;
    };
    const before = await digests();
    // Two looks at an unchanged project must agree, or the difference checked below would prove
    // nothing.
    expect(await digests()).toBe(before);
    changes[name]!(origin);
    expect(await digests()).not.toBe(before);
  });
});

describe('a generation', () => {
  test('is trusted only where it was made, and removed only while it holds no second name of a file', async () => {
    const origin = new TestOrigin({ 'a.ts': '1' });
    const { layout, receipt } = await origin.snapshot();
    // Freezes the whole generation. Renaming it still works, because its name belongs to the store
    // folder.
    await freeze(layout.root);
    const moved = path.join(origin.storeRoot, `g-${'0'.repeat(32)}`);
    renameSync(layout.root, moved);
    // Under another name the receipt reads as null and removal answers false. Both depend on the
    // generation standing where it was made.
    expect(await readGenerationReceipt(origin.storeRoot, path.basename(moved))).toBeNull();
    expect(await discardGeneration(origin.storeRoot, receipt)).toBe(false);
    renameSync(moved, layout.root);
    const outside = path.join(origin.folder, 'outside');
    // A hard link shares its inode with the file in the copy, so a change of permissions made for
    // the removal would reach the outside name too. Removal throws until that name is gone.
    linkSync(path.join(layout.workspace, 'a.ts'), outside);
    await expect(discardGeneration(origin.storeRoot, receipt)).rejects.toThrow('linked or replaced');
    rmSync(outside);
    expect(await discardGeneration(origin.storeRoot, receipt)).toBe(true);
  });

  test('keeps each image once and notices a damaged one', async () => {
    const { layout } = await new TestOrigin({ 'a.ts': 'same', 'b.ts': 'same' }).snapshot();
    const [digest = ''] = readdirSync(layout.baseline);
    // Both files have the same bytes and so the same digest, which is the name of the image.
    expect(readdirSync(layout.baseline)).toHaveLength(1);
    // Storing bytes that are already there is no error.
    await storeBlob(layout.baseline, digest, Buffer.from('same'));
    chmodSync(path.join(layout.baseline, digest), 0o600);
    // As long as the true content, four bytes, so a comparison of sizes would not notice it.
    writeFileSync(path.join(layout.baseline, digest), 'evil');
    await expect(readBlob(layout.baseline, digest)).rejects.toThrow('does not match its digest');
    // A damaged image is neither accepted as present nor quietly replaced.
    await expect(storeBlob(layout.baseline, digest, Buffer.from('same'))).rejects.toThrow('does not match');
  });
});

const NOBODY = '65534';
/**
 * The supplementary groups are dropped as well, since one of them could still grant access.
 */
const AS_NOBODY = ['--reuid', NOBODY, '--regid', NOBODY, '--clear-groups'];

/**
 * Answers false when `setpriv` is missing, when this process may not change its user, or when that
 * user can not read the sources that the test imports.
 */
function canActAsNobody(): boolean {
  return spawnSync('setpriv', [...AS_NOBODY, 'test', '-r', import.meta.filename]).status === 0;
}

/** Frozen permissions mean nothing to the administrator, as whom tests may run. Others may not see this folder. */
test.skipIf(!canActAsNobody())('a frozen copy can not be written, but removed', () => {
  const folder = temporaryFolder();
  // The child process makes the generation itself, so it must own the folder that serves as the
  // store.
  execFileSync('chown', [NOBODY, folder]);
  const generations = path.join(import.meta.dirname, 'generations.ts');
  // Runs in a process of its own, because the change of user holds for a whole process.
  // `JSON.stringify` turns the paths into valid string literals of the program.
  const program = `
    import { mkdirSync, writeFileSync } from 'node:fs';
    import { createGeneration, discardGeneration, freeze } from ${JSON.stringify(generations)};
    const { layout, receipt } = await createGeneration(${JSON.stringify(folder)}, 'snapshot', 'lease', () => '');
    mkdirSync(layout.workspace + '/a');
    writeFileSync(layout.workspace + '/a/b', '');
    await freeze(layout.workspace);
    for (const name of ['/a/b', '/a/c', '/d']) {
      try {
        writeFileSync(layout.workspace + name, 'x');
      } catch (error) {
        console.log(error.code);
      }
    }
    console.log(await discardGeneration(${JSON.stringify(folder)}, receipt));`;
  const output = execFileSync('setpriv', [...AS_NOBODY, process.execPath, '--input-type=module', '--eval', program], {
    encoding: 'utf8',
  });
  // Three refusals: overwriting a file, adding one to a frozen subfolder and adding one at the
  // top. The last line is the answer of the removal.
  expect(output.trim().split('\n')).toEqual(['EACCES', 'EACCES', 'EACCES', 'true']);
  expect(readdirSync(folder)).toEqual([]);
});

test('a file is read whole or not at all', async () => {
  const { root } = new TestOrigin({ 'a.ts': '0123456789' });
  const file = path.join(root, 'a.ts');
  symlinkSync('a.ts', path.join(root, 'link'));
  // Opening a pipe for reading normally waits for a writer, so a careless read would hang here and
  // not fail.
  execFileSync('mkfifo', [path.join(root, 'pipe')]);
  expect(await readRegularNoFollow(file, 10)).toMatchObject({ bytes: Buffer.from('0123456789') });
  expect(await readRegularNoFollow(file, 9)).toBe('too-large');
  // The third argument is the expected size. The file has ten bytes, and the mismatch is reported
  // before the exceeded limit.
  expect(await readRegularNoFollow(file, 9, 9)).toBe('changed');
  expect(await readRegularNoFollow(path.join(root, 'link'), 10)).toBe('not-regular');
  expect(await readRegularNoFollow(path.join(root, 'pipe'), 10)).toBe('not-regular');
});

describe('reservations of bytes', () => {
  test('are never more than the ceiling, and a failure starts no more work', async () => {
    const io = new SnapshotIo(10);
    let held = 0;
    let most = 0;
    // The first piece needs the whole ceiling, so the peak is exactly 10. After it 4 and 6 fit
    // together, while 6, 3 and 3 would make 12 and may not.
    await io.each([10, 4, 6, 3, 3, 3, 9], (bytes) =>
      io.withBytes(bytes, async () => {
        held += bytes;
        most = Math.max(most, held);
        // Holds the bytes over a turn of the event loop, so that pieces running together are
        // counted together.
        await new Promise((resolve) => setImmediate(resolve));
        held -= bytes;
      }),
    );
    expect(most).toBe(10);
    // Eleven bytes could never be granted, so the request fails at once and does not wait for
    // ever.
    await expect(io.withBytes(11, async () => {})).rejects.toThrow(RangeError);
    const begun: number[] = [];
    const failing = io.each([0, 1, 2, 3, 4, 5, 6, 7], async (value) => {
      begun.push(value);
      if (value === 1) throw new Error('broken');
      await new Promise((resolve) => setImmediate(resolve));
    });
    await expect(failing).rejects.toThrow('broken');
    // Four pieces start together. The second fails before the others have finished, so 4 to 7 are
    // not begun.
    expect(begun).toEqual([0, 1, 2, 3]);
  });

  test('limits are the least of all, and refused when they are no numbers', () => {
    // One limit is lower in the request and the other in the reservation, and the result takes
    // each from where it is lower.
    const limits = snapshotLimitsWithin({ ...SNAPSHOT_LIMITS, entries: 5 }, { ...SNAPSHOT_LIMITS, fileBytes: 6 });
    expect(limits).toEqual({ ...SNAPSHOT_LIMITS, entries: 5, fileBytes: 6 });
    expect(() => snapshotLimitsWithin({ ...SNAPSHOT_LIMITS, captureAttempts: 0 })).toThrow(
      'not valid bounded integers',
    );
  });
});

test('what the person ignores everywhere comes from their Git, or from its usual place', async () => {
  const folder = temporaryFolder();
  // Git looks for its default list in `git/ignore` below this folder, so the list of whoever runs
  // the tests stays out.
  vi.stubEnv('XDG_CONFIG_HOME', folder);
  onTestFinished(() => void vi.unstubAllEnvs());
  const ask = (code: number, stdout: string) =>
    queryGlobalExcludesFile('/usr/bin/git', async () => ({ code, stdout, stderr: '' }));
  expect(await ask(0, '/home/ann/ignored\n')).toBe('/home/ann/ignored');
  // Git exits with 1 for a setting that is not there, and the usual file does not exist yet.
  expect(await ask(1, '')).toBeNull();
  mkdirSync(path.join(folder, 'git'));
  writeFileSync(path.join(folder, 'git/ignore'), '');
  // A relative answer is not used, even with exit code 0. The usual file, which exists by now,
  // takes its place.
  for (const code of [0, 1]) expect(await ask(code, 'relative\n')).toBe(path.join(folder, 'git/ignore'));
});

describe('texts for and from Git', () => {
  test('settings are escaped, or refused', () => {
    // The quote, the backslash, the line feed and the tab each become a backslash pair inside the
    // quoted value.
    expect(snapshotGitConfigText({ 'core.x': 'a"b\\\n\t' })).toBe('[core]\n\tx = "a\\"b\\\\\\n\\t"\n');
    // Git's settings have no escape for a carriage return, so the value is refused and not
    // altered.
    expect(() => snapshotGitConfigText({ 'core.x': '\r' })).toThrow(TypeError);
    expect(() => snapshotGitConfigText({ 'remote.origin.url': 'x' })).toThrow(TypeError);
  });

  test('records end with a zero byte', () => {
    expect(nulRecords(Buffer.from('a\0b\0'))).toEqual(['a', 'b']);
    // The first text lacks its final zero byte, and the other two contain an empty record.
    for (const text of ['a', 'a\0\0', '\0']) expect(() => nulRecords(Buffer.from(text))).toThrow();
    expect(() => nulRecords(Buffer.from([0xff, 0]))).toThrow('invalid UTF-8');
  });

  test('a status is read whole or not at all', () => {
    // Each record is two status letters, a space and a path, which may itself contain spaces.
    // Untracked files count as changed, and an ignored folder loses its trailing slash.
    const status = parseContainedGitStatus(Buffer.from(' M a.ts\0?? b c\0!! dist/\0'));
    expect(status).toEqual({ changed: new Set(['a.ts', 'b c']), ignored: new Set(['dist']) });
    // In order: the same path twice, a blank status, no space after the letters, and no final zero
    // byte. One bad record voids the whole status.
    for (const text of [' M a\0 M a\0', '   a\0', ' Mxa\0', ' M a']) {
      expect(parseContainedGitStatus(Buffer.from(text))).toBeNull();
    }
  });
});
