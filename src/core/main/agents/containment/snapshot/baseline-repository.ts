/** The private repository of a snapshot: one commit with exactly the captured files, and nothing of the project's own. */
import { lstatSync } from 'node:fs';
import { mkdir, readdir, realpath, rename, writeFile } from 'node:fs/promises';
import path from 'node:path';
import { PRIVATE_DIRECTORY_MODE } from '../../../filesystem/durable/limits.ts';
import { noneIfMissing } from '../../../filesystem/file-errors.ts';
import type { GenerationLayout, SnapshotManifest } from './contract.ts';
import { isCommitId, nulRecords, snapshotGitConfigText, trimmedText } from './git-text.ts';
import { fileIdentity, readRegularNoFollow } from './regular-file.ts';
import { refuseSnapshot } from './snapshot-errors.ts';
import type { SnapshotGit } from '../../../platform/process/tools/snapshot-git.ts';
import { SnapshotIo } from './snapshot-io.ts';

/** Files are stored byte for byte. */
const BASELINE_ATTRIBUTES = '* -text -eol -ident -filter -working-tree-encoding\n';
/**
 * A fixed author keeps the machine's identity out of the commit. The other settings keep Git from
 * signing, converting line ends, asking a file monitor or starting its own housekeeping in the
 * background.
 */
const BASELINE_CONFIG = Object.freeze({
  'user.name': 'Vorn',
  'user.email': 'snapshot@vorn.invalid',
  'commit.gpgSign': 'false',
  'core.autocrlf': 'false',
  'core.fsmonitor': 'false',
  'gc.auto': '0',
  'maintenance.auto': 'false',
});
/**
 * Serves as author and committer date. With the fixed author, the fixed message and no parent,
 * equal files with equal modes give an equal commit id.
 */
const BASELINE_DATE = '2000-01-01T00:00:00Z';
const MAX_CONFIG_BYTES = 65_536;
/** Settings that run a program, reach another repository or bring in more settings. */
const FORBIDDEN_CONFIG_RE =
  /^(?:include|includeif|remote|url|alias|filter|credential|submodule|branch|diff|merge|mergetool|difftool|gpg|hook|pager|protocol|trailer|uploadpack|extensions\.(?:partialclone|worktreeconfig)|core\.(?:alternaterefscommand|askpass|attributesfile|editor|excludesfile|gitproxy|pager|sshcommand|worktree))(?:\.|$)/;

/**
 * `buildBaseline` creates this directory and sets it as the hooks path, and
 * `snapshotIndependenceIssues` compares the setting with it, so both must get the path from here.
 */
const hooksDirectory = ({ gitDir }: GenerationLayout): string => path.join(gitDir, 'vorn-no-hooks');

/** Adds settings to the repository's own, and proves that they hold. */
export async function setBaselineConfig(
  git: SnapshotGit,
  config: Readonly<Record<string, string>>,
  layout: GenerationLayout,
): Promise<void> {
  const file = path.join(layout.gitDir, 'config');
  const current = await readRegularNoFollow(file, MAX_CONFIG_BYTES);
  if (typeof current === 'string') refuseSnapshot('not-independent', 'private config is not a bounded regular file');
  // With a second link the same file would also be known under another name, outside of this
  // repository's control.
  if (current.stat.nlink !== 1n) refuseSnapshot('not-independent', 'private config is not independent');
  // Git locks its config under this very name. As `wx` fails on an existing file, a Git that
  // writes settings at the same time and this function keep each other out.
  const lock = `${file}.lock`;
  // New settings go to the end, because Git takes the last value of a setting that holds only one.
  // The newline before them keeps them apart from a last line that has no end.
  const text = Buffer.concat([current.bytes, Buffer.from(`\n${snapshotGitConfigText(config)}`)]);
  await writeFile(lock, text, { flag: 'wx', mode: 0o600 });
  // The file must still be the one that was read: the rename would otherwise drop whatever was
  // written to it since.
  if (fileIdentity(lstatSync(file, { bigint: true })) !== current.identity) {
    refuseSnapshot('capture-race', 'private config changed before publication');
  }
  // Puts the whole text in place in one step, so a reader sees the old settings or the new ones,
  // and the lock is gone with it.
  await rename(lock, file);
  // Asks Git rather than the file, so a text that Git reads differently is noticed. Of repeated
  // keys the map keeps the last, as Git does.
  const settings = new Map(await localSettings(git, layout));
  for (const [key, value] of Object.entries(config)) {
    if (settings.get(key.toLowerCase()) !== value) {
      refuseSnapshot('not-independent', 'private config did not persist the host policy');
    }
  }
}

async function localSettings(git: SnapshotGit, { workspace }: GenerationLayout): Promise<[string, string][]> {
  const records = nulRecords(await git.run(['config', '--local', '--list', '-z'], { cwd: workspace }));
  // With `-z` a newline divides key and value: `core.bare\nfalse` becomes `core.bare` and `false`.
  // Only the first one counts, so a value may have newlines itself; a key without a value gets an
  // empty text.
  return records.map((record) => {
    const end = record.indexOf('\n');
    return end < 0 ? [record.toLowerCase(), ''] : [record.slice(0, end).toLowerCase(), record.slice(end + 1)];
  });
}

/** Answers the commit. The captured files are in the workspace already. */
export async function buildBaseline(
  git: SnapshotGit,
  layout: GenerationLayout,
  manifest: Pick<SnapshotManifest, 'entries'>,
): Promise<string> {
  const { workspace, gitDir } = layout;
  const { entries } = manifest;
  const isWindows = process.platform === 'win32';
  const call = { cwd: workspace };
  // The empty template keeps hooks and other files of the machine's Git template out, and the
  // named branch makes the machine's default branch irrelevant.
  await git.run(['init', '--quiet', '--template=', '--initial-branch=vorn-baseline', workspace], call);
  // Without `recursive` this fails on an existing directory, so the hooks path leads to a new and
  // empty one.
  await mkdir(hooksDirectory(layout), { mode: PRIVATE_DIRECTORY_MODE });
  await mkdir(path.join(gitDir, 'info'), { recursive: true, mode: PRIVATE_DIRECTORY_MODE });
  // Has to be there before `add`. Attributes in this place outrank the `.gitattributes` files
  // among the captured ones, which could otherwise convert contents or call filters.
  await writeFile(path.join(gitDir, 'info', 'attributes'), BASELINE_ATTRIBUTES, { mode: 0o600 });
  await setBaselineConfig(
    git,
    { ...BASELINE_CONFIG, 'core.hooksPath': hooksDirectory(layout), 'core.fileMode': isWindows ? 'false' : 'true' },
    layout,
  );
  // Zero bytes end the names, since a file name may contain a newline.
  const listed = (names: readonly { readonly path: string }[]): string =>
    names.map((entry) => `${entry.path}\0`).join('');
  if (entries.length > 0) {
    // `--force` also stages captured files that a `.gitignore` among them names. Literal pathspecs
    // make a file called `a*.txt` stand for itself alone.
    await git.run(['add', '--force', '--pathspec-from-file=-', '--pathspec-file-nul'], {
      ...call,
      input: listed(entries),
      env: { GIT_LITERAL_PATHSPECS: '1' },
    });
  }
  const programs = entries.filter(({ executable }) => executable);
  // Windows has no execute permission that `add` could find, so the index gets it from the
  // manifest.
  if (isWindows && programs.length > 0) {
    await git.run(['update-index', '--chmod=+x', '-z', '--stdin'], { ...call, input: listed(programs) });
  }
  await git.run(['commit', '--quiet', '--no-verify', '--allow-empty', '-m', 'Vorn private snapshot baseline'], {
    ...call,
    env: { GIT_AUTHOR_DATE: BASELINE_DATE, GIT_COMMITTER_DATE: BASELINE_DATE },
  });
  const commit = trimmedText(await git.run(['rev-parse', '--verify', 'HEAD^{commit}'], call));
  if (!isCommitId(commit)) refuseSnapshot('failed', 'the synthetic baseline has no commit');
  const tree = nulRecords(await git.run(['ls-tree', '-r', '-z', '--full-tree', 'HEAD'], call));
  // A record is mode, type and id, then a tab and the path, so the cut after the first tab leaves
  // the path.
  const committed = tree.map((record) => record.slice(record.indexOf('\t') + 1)).sort();
  // Compares place by place, so `entries` must be sorted by code units. `capturePass` does that
  // with `<`, and `sort()` without a function uses the same order.
  if (committed.length !== entries.length || committed.some((name, index) => name !== entries[index]!.path)) {
    refuseSnapshot('failed', 'the synthetic baseline tree is not the captured manifest');
  }
  return commit;
}

/** What a private copy shares with the project, or could run from it. An independent one has none. */
export async function snapshotIndependenceIssues(
  git: SnapshotGit,
  layout: GenerationLayout,
  manifest: Pick<SnapshotManifest, 'entries'>,
  originInodes: ReadonlySet<string>,
  signal?: AbortSignal,
): Promise<string[]> {
  const { workspace, gitDir } = layout;
  const issues: string[] = [];
  // `lstat` doesn't follow links, so a link to a real metadata directory is an issue too.
  if (!lstatSync(gitDir, { throwIfNoEntry: false })?.isDirectory()) {
    issues.push('the private metadata is not a directory of its own (a gitfile or a link)');
  }
  // Each of these ties a repository to another one: for its objects, its shared metadata or its
  // worktrees.
  for (const name of ['commondir', 'gitdir', path.join('objects', 'info', 'alternates'), 'worktrees']) {
    if (lstatSync(path.join(gitDir, name), { throwIfNoEntry: false })) issues.push(`the private metadata has ${name}`);
  }
  if ((await namesIn(path.join(gitDir, 'hooks'))).length > 0) issues.push('the private metadata carries hooks');
  const common = trimmedText(await git.run(['rev-parse', '--git-common-dir'], { cwd: workspace }));
  // Git may answer with a relative path such as `.git`, hence the workspace as its base. Both
  // sides are resolved, so a link further up in the path makes no difference.
  if ((await realpath(path.resolve(workspace, common))) !== (await realpath(gitDir))) {
    issues.push('the common dir resolves outside the snapshot');
  }
  for (const [key, value] of await localSettings(git, layout)) {
    // The keys are in lower case already, as the expression needs. `remote.origin.url` matches by
    // its first part, `core.filemode` doesn't.
    if (FORBIDDEN_CONFIG_RE.test(key)) issues.push(`the private config sets ${key}`);
    if (key === 'core.hookspath' && value !== hooksDirectory(layout)) {
      issues.push('the private config points hooks elsewhere');
    }
  }
  // Filled by index, so the issues keep the order of the manifest whichever entry is done first.
  // `flat` skips the gaps that entries without issues leave.
  const found: string[][] = [];
  await new SnapshotIo(0, signal).each(manifest.entries, (entry, index) => {
    const status = lstatSync(path.join(workspace, ...entry.path.split('/')), { bigint: true });
    const own: string[] = [];
    if (!status.isFile() || status.nlink !== 1n) own.push(`${entry.path} is not a single-link regular file`);
    // The same form as `CapturedFile.inode`. Device and inode together name a file, and as bigint
    // they keep all their digits.
    if (originInodes.has(`${status.dev}:${status.ino}`)) own.push(`${entry.path} is a hardlink of an origin file`);
    if (own.length > 0) found[index] = own;
  });
  return [...issues, ...found.flat()];
}

function namesIn(directory: string): Promise<string[]> {
  return readdir(directory).catch(noneIfMissing);
}
