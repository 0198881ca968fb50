/** Applies to a small project whose Git is a stand-in, so that a test can run hundreds of them. */
import { hash } from 'node:crypto';
import { chmodSync, lstatSync, mkdirSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { storeBlob } from '../snapshot/blob-store.ts';
import { measureOrigin } from '../snapshot/capture.ts';
import { type ChangedFile, changedFile, changeSetOf, composeChanges } from '../snapshot/changes.ts';
import type { CaptureOptions, ManifestEntry } from '../snapshot/contract.ts';
import { GENERATION_RECEIPT_FORMAT, generationLayout } from '../snapshot/generations.ts';
import { type SnapshotGit, SnapshotGitError } from '../../../platform/process/tools/snapshot-git.ts';
import { OPEN_POLICY } from '../snapshot/open-policy.ts';
import type { ApplyInput } from './contract.ts';

/** Files by their paths, each as its permissions and its text: "644 text". */
export type Tree = Readonly<Record<string, string>>;

/**
 * parseInt stops at the space, so "644 one" gives 0o644, which is 420.
 */
const modeOf = (file: string): number => Number.parseInt(file, 8);
/**
 * Cuts three digits and a space, so a mode must be written with exactly three digits.
 */
const textOf = (file: string): string => file.slice(4);
/**
 * One execute bit of the three is enough: 755 leaves 0o111, 644 leaves 0.
 */
const isProgram = (file: string): boolean => (modeOf(file) & 0o111) !== 0;

/**
 * Adds or replaces the files of the tree and leaves others under the root alone, so it does not
 * remove what a tree lacks.
 */
export function writeTree(root: string, tree: Tree): void {
  mkdirSync(root, { recursive: true });
  for (const [name, file] of Object.entries(tree)) {
    const target = path.join(root, name);
    mkdirSync(path.dirname(target), { recursive: true });
    // The old file goes first, so that the text lands in a new file and not in the target of a
    // link. With force a missing file is no error.
    rmSync(target, { force: true });
    writeFileSync(target, textOf(file));
    // chmod sets the exact mode, whatever the umask made of it at creation.
    chmodSync(target, modeOf(file));
  }
}

/** All files below a folder, but for those of its repository. */
export function readTree(root: string): Record<string, string> {
  // The walk goes through .git as well; its files are read and dropped only at the end. Links
  // count as files here and are followed below, so a dangling one throws.
  const files = readdirSync(root, { recursive: true, withFileTypes: true }).filter((entry) => !entry.isDirectory());
  const tree = files.map(({ parentPath, name }) => {
    const file = path.join(parentPath, name);
    // The mask drops the file type bits: 0o100644 becomes "644", the form in which a Tree is
    // written.
    const mode = (statSync(file).mode & 0o777).toString(8);
    return [path.relative(root, file), `${mode} ${readFileSync(file, 'utf8')}`] as const;
  });
  return Object.fromEntries(tree.filter(([name]) => !name.startsWith('.git/')));
}

const COMMIT = 'c'.repeat(40);

/** Answers like the Git of a repository in which nothing is committed but everything listed. */
export function listingGit(root: string): SnapshotGit {
  // These are functions so that each call lists the files as they are at that moment, also after
  // an apply has changed them.
  const answers: Readonly<Record<string, () => string>> = {
    'ls-files': () =>
      Object.keys(readTree(root))
        .map((name) => `? ${name}\0`)
        .join(''),
    'ls-tree': () => '',
    diff: () => '',
    'rev-parse': () => COMMIT,
  };
  return {
    executable: '/usr/bin/git',
    excludesFile: null,
    // The checks run from the special to the general: two options are looked at before the command
    // itself. An empty argument list falls through to the error.
    async run([command = '', option, ...more]) {
      // Must come before the table, or a listing of ignored files would get the answer of ls-files
      // and name every file. Only arguments from the third on are searched.
      if (more.includes('--ignored')) return Buffer.alloc(0);
      // One rev-parse call asks for five values and expects them one per line; the plain rev-parse
      // in the table answers the commit alone.
      if (option === '--is-bare-repository') return Buffer.from(`false\nfalse\n${root}\n${root}/.git\n${COMMIT}\n`);
      const answer = answers[command];
      // Any other command fails like a Git that exits with 1.
      if (!answer) throw new SnapshotGitError('nothing', 1);
      return Buffer.from(answer());
    },
  };
}

/**
 * Has to give the digest that the manifest has for the same content, or pendingApply would take
 * unchanged files for changed ones.
 */
const digestOf = (text: string): string => hash('sha256', text, 'hex');

/** What brings a project from one tree to the other. The project, its images and its journal lie in the folder. */
export async function pendingApply(folder: string, before: Tree, after: Tree): Promise<ApplyInput> {
  const root = path.join(folder, 'project');
  writeTree(root, before);
  const layout = generationLayout(folder, `g-${'0'.repeat(32)}`);
  for (const store of [layout.baseline, layout.staged]) mkdirSync(store, { recursive: true });
  const git = listingGit(root);
  const capture: CaptureOptions = {
    originRoot: root,
    baseCommit: COMMIT,
    readScope: ['**'],
    changePolicy: OPEN_POLICY,
    git,
  };
  const manifest = await measureOrigin(capture);
  // The manifest names contents by digest only, so the old texts are stored here for whoever reads
  // the baseline later.
  for (const file of Object.values(before)) {
    await storeBlob(layout.baseline, digestOf(textOf(file)), Buffer.from(textOf(file)));
  }
  const known = new Map<string, ManifestEntry>(manifest.entries.map((entry) => [entry.path, entry]));
  const changed: ChangedFile[] = [];
  for (const [name, file] of Object.entries(after)) {
    const bytes = Buffer.from(textOf(file));
    const image = { path: name, digest: digestOf(textOf(file)), size: bytes.length, executable: isProgram(file) };
    const old = known.get(name);
    // Skips a file only if both text and executability stay: same.ts is left out, while the same
    // text going from 644 to 755 is a change. A new path has no old entry and is always recorded.
    if (old?.digest === image.digest && old.executable === image.executable) continue;
    changed.push(changedFile(image, bytes));
    await storeBlob(layout.staged, image.digest, bytes);
  }
  // For a move from old/b.ts to new/b.ts the old name is listed here and the new one in changed;
  // composeChanges gets both.
  const removed = [...known.keys()].filter((name) => !(name in after));
  // The receipt is filled in by hand and its dev and ino of 0 do not describe the folder on disk;
  // heldApply writes one that does.
  const snapshot = {
    layout,
    manifest,
    baselineCommit: COMMIT,
    identities: {},
    receipt: { format: '', id: layout.id, kind: 'snapshot', attemptId: 'a', createdAt: '', dev: '0', ino: '0' },
  } as const;
  return {
    originRoot: root,
    snapshot,
    changeSet: changeSetOf(snapshot, 'a', composeChanges(known, changed, removed)),
    capture,
    journalFile: path.join(folder, 'a.apply.json'),
    attemptId: 'a',
    key: 'k',
  };
}

/**
 * Read as bigint because an inode number can exceed what a double holds exactly, and given as
 * strings because JSON cannot carry a bigint.
 */
export function identityOf(place: string): { readonly dev: string; readonly ino: string } {
  const { dev, ino } = lstatSync(place, { bigint: true });
  return { dev: String(dev), ino: String(ino) };
}

/** The same with the copy in a store's "generations", under a receipt of its holder. */
export async function heldApply(storeRoot: string, holder: string, before: Tree, after: Tree): Promise<ApplyInput> {
  // The generation id is the same at each call, so a store root can take one such apply.
  const input = await pendingApply(path.join(storeRoot, 'generations'), before, after);
  const { workspace, root, id } = input.snapshot.layout;
  mkdirSync(workspace, { recursive: true });
  // The receipt on disk names the holder, while the returned input keeps the attempt id "a". The
  // folder must exist by now, as its identity goes into the receipt.
  const receipt = { format: GENERATION_RECEIPT_FORMAT, id, kind: 'snapshot', attemptId: holder, createdAt: '' };
  writeFileSync(path.join(root, 'receipt.json'), JSON.stringify({ ...receipt, ...identityOf(root) }));
  return input;
}
