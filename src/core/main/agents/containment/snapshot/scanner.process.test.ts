/*
 * Runs the scanner against real Git repositories. Most scenarios commit a small project, take a
 * snapshot of it and let a callback edit the copy with ordinary file calls; the scan of that copy
 * then gives a change set or a refusal to check. The callback runs after the snapshot, so whatever
 * it does counts as a change. The last test edits the project itself instead and compares it with
 * its snapshot. Named pipes come from the `mkfifo` program, so the tests need a system that has
 * it.
 */
import { execFileSync } from 'node:child_process';
import { chmodSync, linkSync, mkdirSync, readdirSync, renameSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { describe, expect, test } from 'vitest';
import { isAgentChangeSet } from '#contracts/shared/ai-tasks/changes/change-set.ts';
import type { AgentChangePolicy } from '#contracts/shared/ai-tasks/changes/policy.ts';
import { readBlob } from './blob-store.ts';
import { capturedChanges } from './captured-changes.ts';
import type { WorkspaceSnapshot } from './contract.ts';
import { type ChangeScan, scanChangeSet } from './scanner.ts';
import { OPEN_POLICY, runGit, TestOrigin } from './testing.ts';

/**
 * `run.sh` is written without executable bits, so that a later chmod alone is a change. `old/b.ts`
 * is alone in its folder, so renaming the folder moves just this file.
 */
const FILES = {
  '.gitignore': 'dist/\n',
  'a.ts': 'one\n',
  'run.sh': '#!/bin/sh\n',
  'old/b.ts': 'moved\n',
  'gone.ts': 'x',
};

/** A copy of a small project, as an agent's work left it. */
async function agentWorked(
  work: (at: (name: string) => string) => void,
): Promise<{ origin: TestOrigin; snapshot: WorkspaceSnapshot }> {
  const origin = new TestOrigin(FILES);
  const snapshot = await origin.snapshot();
  // An empty name gives the workspace itself, since `path.join` drops empty parts.
  work((name) => path.join(snapshot.layout.workspace, name));
  return { origin, snapshot };
}

/**
 * The attempt is the one that `TestOrigin.snapshot` captures for. A null policy stays null, since
 * the default replaces only undefined.
 */
async function scan(
  work: (at: (name: string) => string) => void,
  changePolicy: AgentChangePolicy | null = OPEN_POLICY,
): Promise<ChangeScan & { readonly snapshot: WorkspaceSnapshot }> {
  const { origin, snapshot } = await agentWorked(work);
  return { ...(await scanChangeSet({ snapshot, attemptId: 'lease', changePolicy, git: origin.git })), snapshot };
}

describe('what an agent changed in its copy', () => {
  test('is told file by file, also what it committed', async () => {
    const outcome = await scan((at) => {
      writeFileSync(at('a.ts'), 'two\n');
      chmodSync(at('run.sh'), 0o755);
      mkdirSync(at('new'));
      renameSync(at('old/b.ts'), at('new/b.ts'));
      rmSync(at('gone.ts'));
      // These two bytes are no valid UTF-8, hence the content `opaque` below.
      writeFileSync(at('image'), Buffer.from([0xff, 0xfe]));
      runGit(at(''), 'add', '--all');
      // After this commit the agent's own Git has no difference left to tell. The scan still finds
      // all five, because it compares with the manifest.
      runGit(at(''), 'commit', '--quiet', '--message', 'By the agent');
    });
    if (!outcome.ok) throw new Error(outcome.detail);
    const { changeSet, snapshot } = outcome;
    expect(isAgentChangeSet(JSON.parse(JSON.stringify(changeSet)))).toBe(true);
    expect(
      changeSet.entries.map(({ kind, path: name, from, content, modeChanged }) => [
        kind,
        name,
        from,
        content,
        modeChanged,
      ]),
    ).toEqual([
      ['replace', 'a.ts', null, 'text', false],
      ['delete', 'gone.ts', null, 'none', false],
      ['create', 'image', null, 'opaque', false],
      ['rename', 'new/b.ts', 'old/b.ts', 'text', false],
      ['replace', 'run.sh', null, 'text', true],
    ]);
    // The entries are in order of path, so the first is `a.ts`. Its bytes are found by their
    // digest.
    const image = await readBlob(snapshot.layout.staged, changeSet.entries[0]!.after!.digest);
    expect(image.toString()).toBe('two\n');
    expect(readdirSync(snapshot.layout.root)).not.toContain('scan.git');
  });

  test('leaves out what the project ignores, whatever the agent made of its repository', async () => {
    const outcome = await scan((at) => {
      // A nested repository is refused by its name, unless it is ignored before the names are
      // looked at, as here.
      mkdirSync(at('dist/pkg/.git'), { recursive: true });
      symlinkSync('/etc', at('dist/link'));
      writeFileSync(at('.gitignore'), 'dist/\n*.tmp\n');
      writeFileSync(at('x.tmp'), '');
      // Without the `./` that the scanner puts before it, Git would take the beginning of this
      // name for pattern syntax.
      writeFileSync(at(':(top)y.tmp'), '');
      writeFileSync(at('.git/config'), '[core]\n\tfsmonitor = touch /tmp/ran\n\tworktree = /\n');
      rmSync(at('.git/info/exclude'));
      // Whoever opens this pipe to read waits for a writer, so the scan would hang if it took the
      // list from the agent's repository.
      execFileSync('mkfifo', [at('.git/info/exclude')]);
    });
    // The array must match in length too, so this also shows that none of the other names became
    // an entry.
    expect(outcome).toMatchObject({ ok: true, changeSet: { entries: [{ kind: 'replace', path: '.gitignore' }] } });
  });

  // The keys are the reasons expected for each.
  const traps: Readonly<Record<string, (at: (name: string) => string) => void>> = {
    link: (at) => symlinkSync('/etc/passwd', at('trap')),
    'special-entry': (at) => execFileSync('mkfifo', [at('trap')]),
    'hard-link': (at) => linkSync(path.join(at('..'), 'receipt.json'), at('trap')),
    // A device name on Windows, refused on other systems as well.
    name: (at) => writeFileSync(at('nul'), ''),
  };
  test.each(Object.keys(traps))('has no new entry that is a trap: %s', async (reason) => {
    const outcome = await scan(traps[reason]!);
    expect(outcome).toMatchObject({ ok: false, code: 'workspace_change_unsupported', items: [{ reason }], count: 1 });
  });

  // Both pipes are counted, the replaced file and the new list below. They are refused before Git
  // starts, which would open them.
  test.each(['.gitignore', 'a.ts'])('does not hang on %s as a named pipe', async (name) => {
    const outcome = await scan((at) => {
      rmSync(at(name));
      execFileSync('mkfifo', [at(name)]);
      mkdirSync(at('below'));
      execFileSync('mkfifo', [at('below/.gitignore')]);
    });
    expect(outcome).toMatchObject({ ok: false, code: 'workspace_change_unsupported', count: 2 });
  });

  test('has no repository of its own', async () => {
    const outcome = await scan((at) => runGit(at(''), 'init', '--quiet', 'inner'));
    // The folder `inner` is no entry and the repository's contents are not walked, which leaves
    // one item.
    expect(outcome).toMatchObject({ ok: false, items: [{ path: 'inner/.git', reason: 'name' }] });
  });

  test('is refused outside the policy; a rename that is not allowed counts as two changes', async () => {
    const [rule] = OPEN_POLICY.rules;
    const policy: AgentChangePolicy = {
      ...OPEN_POLICY,
      rules: [{ ...rule!, include: ['new/**', 'old/**'], operations: ['create', 'delete'] }],
    };
    // Moves `old/b.ts` to `new/b.ts`. Both ends are in the policy but the operation `rename`
    // isn't, so it is told as a create and a delete.
    const move = (at: (name: string) => string): void => renameSync(at('old'), at('new'));
    expect(await scan(move, policy)).toMatchObject({
      ok: true,
      changeSet: { entries: [{ kind: 'create' }, { kind: 'delete' }] },
    });
    const outcome = await scan((at) => writeFileSync(at('a.ts'), 'x'), policy);
    expect(outcome).toMatchObject({
      code: 'workspace_path_outside_policy',
      items: [{ path: 'a.ts', reason: 'outside-policy' }],
    });
    expect(await scan((at) => writeFileSync(at('a.ts'), 'x'), null)).toMatchObject({ ok: false });
  });

  test('can be scanned again after a crash left an image half written', async () => {
    const { origin, snapshot } = await agentWorked((at) => writeFileSync(at('a.ts'), 'two\n'));
    const input = { snapshot, attemptId: 'lease', changePolicy: OPEN_POLICY, git: origin.git };
    const first = await scanChangeSet(input);
    const [image = ''] = readdirSync(snapshot.layout.staged);
    // Lets the next line write, whatever mode the image was stored with.
    chmodSync(path.join(snapshot.layout.staged, image), 0o600);
    writeFileSync(path.join(snapshot.layout.staged, image), 'tw');
    expect(await scanChangeSet(input)).toEqual(first);
    // The second scan has put the whole image back and not kept the short one for its name.
    expect((await readBlob(snapshot.layout.staged, image)).toString()).toBe('two\n');
  });
});

test('what changed in the project itself since a snapshot is told without a policy', async () => {
  const origin = new TestOrigin(FILES);
  const snapshot = await origin.snapshot();
  origin.write('a.ts', 'two\n');
  // Ignored by `dist/`, so it is missing below.
  origin.write('dist/x', '');
  rmSync(path.join(origin.root, 'gone.ts'));
  const captured = await capturedChanges(snapshot, origin.capture({ changePolicy: null }), 'turn');
  const { entries } = captured.changeSet;
  expect(entries.map(({ kind, path: name }) => [kind, name])).toEqual([
    ['replace', 'a.ts'],
    ['delete', 'gone.ts'],
  ]);
  expect((await readBlob(snapshot.layout.staged, entries[0]!.after!.digest)).toString()).toBe('two\n');
});
