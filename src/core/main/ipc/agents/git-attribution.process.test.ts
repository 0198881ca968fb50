/*
 * These tests run commit attribution against a real Git repository in a temporary folder. Each
 * call of project builds its own repository with two uncommitted files, a ledger holding two
 * reviews of them, and the function under test wired to stubbed ports. A test calls attribute
 * before it commits and the function it gets back afterwards, then reads the ledger text to see
 * what was recorded. The cases that must give null use the same setup with one condition changed.
 */
import { execFileSync } from 'node:child_process';
import { mkdirSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test, vi } from 'vitest';
import { ledgerContent, ledgerRecord, ledgerReview, LEDGER_OWNER } from '#contracts/shared/ai-tasks/ledger/testing.ts';
import type { Page } from '#contracts/shared/shell/index.ts';
import { ledgerText, testLedgers } from '../../agents/ledger/testing.ts';
import { temporaryFolder } from '../../filesystem/testing/temporary-folder.ts';
import { createGitAttributionRootPorts } from './git-attribution.ts';
import { createHash } from 'node:crypto';
import { program } from '#test/program.ts';

/**
 * Only destroyed is read from the page here, so a cast object is enough.
 */
const page = { destroyed: false } as Page;
/**
 * The controller is not kept, so this signal never aborts.
 */
const { signal } = new AbortController();

async function project(changed: { readonly owners?: readonly string[]; readonly searchPath?: string } = {}) {
  const folder = temporaryFolder();
  const git = (...args: string[]): string =>
    execFileSync(program('git'), ['-c', 'user.name=A', '-c', 'user.email=a@b', ...args], {
      cwd: folder,
      encoding: 'utf8',
    }).trim();
  git('init', '-q');
  const reviewed = 'made by the agent\n';
  mkdirSync(path.join(folder, 'src'));
  writeFileSync(path.join(folder, 'src', 'a.ts'), reviewed);
  // This text differs from the reviewed one, so its hash cannot match the digest that the images
  // port gives for the path.
  writeFileSync(path.join(folder, 'other'), 'by the person\n');
  const { store } = testLedgers();
  const files = () => ['src/a.ts', 'other'].map((each) => ({ path: each, hunks: [] }));
  const content = [ledgerContent('1'), ledgerContent('2')];
  // An earlier turn had changed the same files.
  const earlier = ledgerReview(content[1]!, { id: 'earlier', turnId: 'earlier', files: files() });
  const reviews = [earlier, ledgerReview(content[0]!, { files: files() })];
  const records = [ledgerRecord('task', { content, reviews })];
  await store.publish(LEDGER_OWNER, null, ledgerText([], { records }));
  const report = vi.fn();
  const image = {
    digest: createHash('sha256').update(reviewed).digest('hex'),
    size: reviewed.length,
    executable: false,
  };
  const attribute = createGitAttributionRootPorts({
    ledgers: store,
    contexts: {
      capture: () => ({ folder, window: { ownerId: 'window' }, run: (effect) => effect(), assertCurrent() {} }),
    },
    plugins: {
      locations: { projectKey: () => 'project' },
      // The second owner has nothing published in the store, so filtering by stored ledgers still
      // leaves exactly one.
      agentLedgerOwners: () => changed.owners ?? [LEDGER_OWNER, 'acme.unused'],
      agentLedgerOwnerAdmitted: () => true,
      // The manifest is compared by identity at every check. Any object will do, as long as each
      // call returns the same one.
      admittedManifest: () => page,
      knownInstallationIdentity: () => 'installation',
    },
    // Both paths get the digest of the reviewed text, which only src/a.ts really has. The earlier
    // review gets 64 times the letter e, which matches neither file.
    images: async ({ id }, paths) => paths.map(() => (id === 'earlier' ? { ...image, digest: 'e'.repeat(64) } : image)),
    searchPath: () => changed.searchPath ?? process.env['PATH'] ?? '',
    homeDirectory: temporaryFolder(),
    report,
  });
  // The ledger is parsed afresh on each call, so a test sees what has been published since the
  // last one.
  const attributions = () =>
    (JSON.parse(store.read(LEDGER_OWNER).text!) as { commitAttributions?: readonly object[] }).commitAttributions;
  return { folder, git, attribute, attributions, report };
}

test('the first commit and a later one are attributed by what they contain', async () => {
  const { folder, git, attribute, attributions, report } = await project();
  const first = await attribute(page, folder, signal, () => {});
  // An unsuccessful commit records nothing, and the same function can still be called with true
  // later.
  await first?.(false);
  git('add', '.');
  git('commit', '-qm', 'first');
  await first?.(true);
  expect(report).not.toHaveBeenCalled();
  // An array in toMatchObject must match in length too, so this also proves that the file named
  // other was left out.
  expect(attributions()).toMatchObject([{ sha: git('rev-parse', 'HEAD'), paths: [{ path: 'src/a.ts' }] }]);
  const second = await attribute(page, folder, signal, () => {});
  writeFileSync(path.join(folder, 'other'), 'changed\n');
  git('commit', '-qam', 'second');
  await second?.(true);
  // The second commit changes only the file whose content no review produced, so the count stays
  // at one.
  expect(attributions()).toHaveLength(1);
});

test('no commit is attributed without Git, in another folder, or between two owners', async () => {
  const { folder, attribute } = await project({ searchPath: '' });
  expect(await attribute(page, folder, signal, () => {})).toBeNull();
  // The folder is that of the first project, while this attribute belongs to a window that shows
  // another one.
  expect(await (await project()).attribute(page, folder, signal, () => {})).toBeNull();
  const none = await project({ owners: [] });
  expect(await none.attribute(page, none.folder, signal, () => {})).toBeNull();
  const stale = await project();
  // This throws at the first check. The error goes to report, and the caller gets null instead of
  // a rejection.
  const leave = () => {
    throw new Error('the window has gone');
  };
  expect(await stale.attribute(page, stale.folder, signal, leave)).toBeNull();
  expect(stale.report).toHaveBeenCalledOnce();
});
