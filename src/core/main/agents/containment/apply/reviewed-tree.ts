/*
 * Builds a project tree in a workspace folder from stored blobs alone, without reading the project
 * itself. Baseline files that no change names are written first, then the after image of each
 * change. Both passes share one writer that only creates files, so a path that is already taken
 * rejects the whole call and leaves behind what was written until then.
 */
import { mkdir, open } from 'node:fs/promises';
import path from 'node:path';
import type { AgentChangeSet } from '#contracts/shared/ai-tasks/changes/change-set.ts';
import { readBlob } from '../snapshot/blob-store.ts';
import type { GenerationLayout, WorkspaceSnapshot } from '../snapshot/contract.ts';

/** Writes what a project is with the changes, or without any, into a fresh workspace. The tree may go at any time. */
export async function materializeVerificationTree(
  { workspace }: Pick<GenerationLayout, 'workspace'>,
  { layout, manifest }: Pick<WorkspaceSnapshot, 'layout' | 'manifest'>,
  changeSet: Pick<AgentChangeSet, 'entries'> | null,
): Promise<void> {
  const changes = changeSet?.entries ?? [];
  // An entry with a from claims two names. For old/b.ts moved to new/b.ts both land here, or the
  // old copy would stay beside the new one.
  const replaced = new Set(
    changes.flatMap(({ path: name, from }) => (typeof from === 'string' ? [name, from] : [name])),
  );
  for (const { path: name, digest, executable } of manifest.entries) {
    if (!replaced.has(name)) await writeFileAt(workspace, name, await readBlob(layout.baseline, digest), executable);
  }
  for (const { path: name, after } of changes) {
    // A removal has no after image; its name being in replaced is what keeps the file out.
    if (!after) continue;
    // The staged store is asked first, and any failure there falls back to the baseline, where
    // content that was merely moved can be found.
    const bytes = await readBlob(layout.staged, after.digest).catch(() => readBlob(layout.baseline, after.digest));
    await writeFileAt(workspace, name, bytes, after.executable);
  }
}

async function writeFileAt(workspace: string, name: string, bytes: Uint8Array, executable: boolean): Promise<void> {
  const target = path.join(workspace, ...name.split('/'));
  await mkdir(path.dirname(target), { recursive: true, mode: 0o755 });
  // The flag wx fails with EEXIST rather than overwrite, and does not follow a link at the target.
  // Until the bytes are in, only the owner can open the file.
  const handle = await open(target, 'wx', 0o600);
  try {
    await handle.writeFile(bytes);
    // Set by chmod because the umask would cut down a mode given to open.
    await handle.chmod(executable ? 0o755 : 0o644);
  } finally {
    await handle.close();
  }
}
