/*
 * Composes the real workspace edits over a disk in memory, with a host that imitates a Linux file
 * system. Files live in the test disk. Folders have no entry there: one exists when a file lies
 * below it or when it was recorded in a set, which lets it outlast its files. Removed entries wait
 * in a trash list until they are restored. Host calls change the disk, the set and the list
 * together, and fail with codes as a file system does.
 */
import type { FileMutation } from './contract.ts';
import { systemClock } from '#core/shared/lifecycle/clock.ts';
import { editTargetsOf } from '../../../application/tabs/edit-targets.ts';
import { joined, type TestDisk, type TestWindow } from '../../../application/tabs/testing.ts';
import { pathComparison } from '#core/shared/platform/path-comparison.ts';
import { composeWorkspaceEdits, type WorkspaceEdits } from './compose-workspace-edits.ts';

const failure = (code: string): Error => Object.assign(new Error(code), { code });

export interface TestEdits extends WorkspaceEdits {
  /**
   * The paths given to writeFile, in order and with repeats. Resource mutations don't show up
   * here.
   */
  readonly writes: string[];
  /** The folders that edits made. */
  readonly folders: ReadonlySet<string>;
}

/** The review of edits in a window of a test, over the window's disk in memory. */
export function openTestEdits(disk: TestDisk, window: TestWindow): TestEdits {
  const files = disk.host();
  const writes: string[] = [];
  const revisionOf = async (path: string): Promise<string | null> =>
    disk.files.has(path) ? (await files.readFile(path)).revision : null;
  // An undefined or null revision demands that nothing stands at the path.
  const expect = async (path: string, revision: string | null | undefined): Promise<void> => {
    if ((await revisionOf(path)) !== (revision ?? null)) throw failure('ESTALE');
  };
  const trash: { readonly files: [path: string, text: string][]; readonly folders: string[] }[] = [];
  const below = (folder: string): string[] => [...disk.files.keys()].filter((path) => path.startsWith(`${folder}/`));
  /** Those that came with a file, and stay without it. */
  const folders = new Set<string>();
  const takeFolders = (path: string): string[] => {
    // The slash added to both sides lets a folder match itself, while /p/ab is not taken for a
    // part of /p/a.
    const taken = [...folders].filter((folder) => `${folder}/`.startsWith(`${path}/`));
    for (const folder of taken) folders.delete(folder);
    return taken;
  };
  const makeFoldersOf = (path: string): void => {
    // For /p/new/deep/3 this adds /p/new/deep, /p/new and /p, and stops before the root.
    for (let end = path.lastIndexOf('/'); end > 0; end = path.lastIndexOf('/', end - 1))
      folders.add(path.slice(0, end));
  };
  const edits = composeWorkspaceEdits(
    {
      clock: systemClock,
      host: {
        platform: 'linux',
        async readFileSnapshot(path) {
          if (!disk.files.has(path)) return null;
          const read = await files.readFile(path);
          const content = disk.files.get(path)!;
          // One CRLF is enough to call the whole file crlf, even where other lines end in a line
          // feed.
          const eol = content.includes('\r\n') ? 'crlf' : 'lf';
          return { content, encoding: 'utf8', eol, revision: read.revision, lossy: content.includes('\ufffd') };
        },
        writeFile(path, text, options) {
          writes.push(path);
          return files.writeFile(path, text, options);
        },
        async statFile(path) {
          const directory = folders.has(path) || below(path).length > 0;
          if (!directory && !disk.files.has(path)) return null;
          return { mtime: 0, size: 0, directory, identity: null };
        },
        async rename(path, newPath) {
          if (disk.files.has(newPath) || below(newPath).length > 0) throw failure('EEXIST');
          makeFoldersOf(newPath);
          // The folder itself is added although it may not have been recorded, since files below
          // are enough to make it one. Moving /p/b to /p/3 turns a recorded /p/b/deep into
          // /p/3/deep.
          for (const folder of [path, ...takeFolders(path)]) folders.add(newPath + folder.slice(path.length));
          for (const file of below(path)) {
            const text = disk.files.get(file)!;
            disk.change(file, null);
            disk.change(newPath + file.slice(path.length), text);
          }
        },
        async removeEntry(path, recursive) {
          if (!recursive && below(path).length > 0) throw failure('ENOTEMPTY');
          const files = disk.files.has(path) ? [path] : below(path);
          // Texts are kept before the files go, and recorded folders leave the set here. The place
          // in the list is the id that restoreEntry gets back.
          trash.push({ files: files.map((file) => [file, disk.files.get(file)!]), folders: takeFolders(path) });
          for (const file of files) disk.change(file, null);
          return String(trash.length - 1);
        },
        async restoreEntry(id) {
          const removed = trash[Number(id)]!;
          for (const [file, text] of removed.files) disk.change(file, text);
          for (const folder of removed.folders) folders.add(folder);
        },
        async mutateFileResource({ kind, path, newPath, expectedRevision, content, ...rest }: FileMutation) {
          // A stale revision rejects before the file is touched, which is how an edit learns that
          // somebody else changed it.
          await expect(path, expectedRevision);
          if (kind !== 'delete') makeFoldersOf(newPath ?? path);
          if (kind === 'create') return disk.change(path, joined(content ?? ''));
          // Read before the old path is emptied, or a rename would have no text to put down.
          const text = disk.files.get(path)!;
          if (newPath !== undefined) await expect(newPath, rest.expectedTargetRevision);
          disk.change(path, null);
          if (newPath !== undefined) disk.change(newPath, text);
        },
      },
      ...editTargetsOf(window),
      comparablePath: pathComparison('linux').comparable,
      defaultEol: () => 'lf',
      notify: (message) => void window.notices.push(message),
      // Drops the leading /p/, so /p/a/x shows as a/x.
      displayPath: (path) => path.slice(3),
    },
    { show: () => undefined, finished: () => undefined },
  );
  document.body.append(edits.preview.el);
  return { ...edits, writes, folders };
}
