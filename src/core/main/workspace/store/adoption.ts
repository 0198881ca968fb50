import { mkdir, readdir, rename, stat } from 'node:fs/promises';
import path from 'node:path';
import { isNotFound } from '../../filesystem/file-errors.ts';
import { describeFolder, folderIdentity, type WorkspaceMeta, workspaceMetaDocument } from './meta.ts';
import { NO_FOLDER_KEY } from './state-directory.ts';

export interface AdoptionPorts {
  /** The folder has taken over the state of the one it used to be. */
  readonly adopted?: (from: string, folder: string) => Promise<void>;
  /** The folder's canonical repository address, or null. */
  readonly repositoryOf: (folder: string) => Promise<string | null>;
  /** Asks whether `folder` is the project that used to be at `from`. Silence means no. */
  readonly confirmAdoption: (question: { readonly folder: string; readonly from: string }) => Promise<boolean>;
}

interface Candidate {
  readonly directory: string;
  readonly path: string;
  readonly meta: WorkspaceMeta;
}

/** Whether nothing stands at a path; a path that can't be examined counts as taken. */
const isAbsent = (target: string): Promise<boolean> => stat(target).then(() => false, isNotFound);

/**
 * Lets a folder without state of its own take over that of the folder it used to be, settings and secrets
 * included. Only a folder that is surely the same one gets it unasked.
 */
export async function adoptMovedState(
  root: string,
  destination: string,
  folder: string,
  ports: AdoptionPorts,
): Promise<void> {
  if (!(await isAbsent(destination))) return;
  const { dev, ino, born } = await folderIdentity(folder);
  if (ino !== undefined) {
    // Systems give the numbers of a folder that is gone, or of a disk that was taken out, to others.
    const isOther = (meta: WorkspaceMeta): boolean => Boolean(born && meta.born) && born !== meta.born;
    const [same, another] = await orphanedStates(
      root,
      folder,
      (meta) => meta.dev === dev && meta.ino === ino && !isOther(meta),
    );
    if (same && !another) {
      const isSure = Boolean(born) && same.meta.born === born;
      if (isSure || (await ports.confirmAdoption({ folder, from: same.path })))
        await moveState(same, destination, folder, ports);
      return;
    }
  }
  await offerAdoptionByRepository(root, destination, folder, ports);
}

/** Several checkouts of one repository are common, so the person decides. */
async function offerAdoptionByRepository(
  root: string,
  destination: string,
  folder: string,
  ports: AdoptionPorts,
): Promise<void> {
  const repository = await ports.repositoryOf(folder);
  if (repository === null) return;
  const name = path.basename(folder);
  const [same, another] = await orphanedStates(
    root,
    folder,
    (meta) => meta.repository === repository && meta.name === name,
  );
  if (!same || another || !(await ports.confirmAdoption({ folder, from: same.path }))) return;
  await moveState(same, destination, folder, ports);
}

/** At most two states whose folder is gone: callers act only on a single one. */
async function orphanedStates(
  root: string,
  folder: string,
  accepts: (meta: WorkspaceMeta) => boolean,
): Promise<Candidate[]> {
  const candidates: Candidate[] = [];
  for (const entry of await readdir(root, { withFileTypes: true }).catch(() => [])) {
    if (!entry.isDirectory() || entry.name === NO_FOLDER_KEY) continue;
    const directory = path.join(root, entry.name);
    const meta = readMeta(directory);
    if (!meta || !accepts(meta) || typeof meta.path !== 'string' || meta.path === folder) continue;
    if (await isAbsent(meta.path)) candidates.push({ directory, path: meta.path, meta });
    if (candidates.length === 2) break;
  }
  return candidates;
}

function readMeta(directory: string): WorkspaceMeta | null {
  try {
    return workspaceMetaDocument(path.join(directory, 'meta.json')).read().value;
  } catch {
    return null;
  }
}

async function moveState(from: Candidate, destination: string, folder: string, ports: AdoptionPorts): Promise<void> {
  // The person may have taken long to answer: another window can have made the folder's own state meanwhile.
  if (!(await isAbsent(destination))) return;
  await mkdir(path.dirname(destination), { recursive: true, mode: 0o700 });
  await rename(from.directory, destination);
  const meta = await describeFolder(folder, await ports.repositoryOf(folder));
  await workspaceMetaDocument(path.join(destination, 'meta.json')).publish(`${JSON.stringify(meta, null, 2)}\n`);
  await ports.adopted?.(from.path, folder);
}
