/**
 * What a project has installed beside its own files. No snapshot has it, since git ignores it, but without it the
 * project's tests don't run.
 */
import { constants } from 'node:fs';
import { copyFile, lstat, mkdir, readdir, readlink, symlink } from 'node:fs/promises';
import path from 'node:path';
import { isInsideFsPath } from '../../../platform/paths/comparable-path.ts';
import type { Estimate } from '../../containment/capacity/footprint.ts';
import { SnapshotIo } from '../../containment/snapshot/snapshot-io.ts';
import { INSTALLED_PACKAGES_LIMITS as LIMITS } from '../limits.ts';

/** By the file that names the packages. */
const FOLDERS: ReadonlyMap<string, string> = new Map([
  ['package.json', 'node_modules'],
  ['composer.json', 'vendor'],
]);
const CHOICES =
  /(?:^|\/)(?:package\.json|composer\.(?:json|lock)|package-lock\.json|yarn\.lock|pnpm-lock\.yaml|bun\.lockb?)$/;

export interface InstalledPackages extends Estimate {
  /** Puts a copy of its own into a copy of the project. */
  copyTo(workspace: string): Promise<void>;
}

interface Found {
  readonly name: string;
  readonly kind: 'folder' | 'file' | 'link';
}

/** Null without any, with more than a copy may hold, and where the changes ask for other packages. */
export async function findInstalledPackages(
  originRoot: string,
  files: readonly string[],
  changed: readonly string[],
): Promise<InstalledPackages | null> {
  if (changed.some((file) => CHOICES.test(file))) return null;
  const io = new SnapshotIo(0);
  const found: Found[] = [];
  let bytes = 0;
  const note = async (name: string): Promise<boolean> => {
    const status = await lstat(path.join(originRoot, name)).catch(() => null);
    const kind = status?.isDirectory()
      ? 'folder'
      : status?.isFile()
        ? 'file'
        : status?.isSymbolicLink()
          ? 'link'
          : null;
    if (!status || !kind) return false;
    found.push({ name, kind });
    bytes += status.size;
    return kind === 'folder';
  };

  const tracked = files.filter((file) => /(?:^|\/)(?:node_modules|vendor)\//.test(file));
  let level: string[] = [];
  for (const file of files) {
    const folder = FOLDERS.get(path.posix.basename(file));
    const name = folder && path.posix.join(path.posix.dirname(file), folder);
    // What is under version control is in the copy already, and what a link leads to is somebody else's.
    if (!name || tracked.some((each) => each.startsWith(`${name}/`))) continue;
    const isFolder = await lstat(path.join(originRoot, name)).then(
      (status) => status.isDirectory(),
      () => false,
    );
    if (isFolder && (await note(name))) level.push(name);
  }
  while (level.length > 0) {
    const below: string[] = [];
    await io.each(level, async (folder) => {
      for (const entry of await readdir(path.join(originRoot, folder))) {
        if (found.length > LIMITS.entries || bytes > LIMITS.bytes) return;
        const name = `${folder}/${entry}`;
        if (await note(name)) below.push(name);
      }
    });
    level = below;
  }
  if (found.length === 0 || found.length > LIMITS.entries || bytes > LIMITS.bytes) return null;

  return {
    bytes,
    entries: found.length,
    async copyTo(workspace) {
      const of = (kind: Found['kind']): readonly string[] =>
        found.filter((each) => each.kind === kind).map(({ name }) => name);
      for (const name of of('folder')) await mkdir(path.join(workspace, name), { recursive: true });
      await io.each(of('file'), (name) =>
        copyFile(path.join(originRoot, name), path.join(workspace, name), constants.COPYFILE_FICLONE),
      );
      await io.each(of('link'), async (name) => {
        const target = path.resolve(originRoot, path.dirname(name), await readlink(path.join(originRoot, name)));
        // A package of the project itself: its copy, never the original.
        const meant = isInsideFsPath(target, originRoot)
          ? path.join(workspace, path.relative(originRoot, target))
          : target;
        await symlink(meant, path.join(workspace, name), 'junction');
      });
    },
  };
}
