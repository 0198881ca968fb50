import { type ArtifactDigest, digestFile } from '../hasher.ts';
import type { ExtractionPolicy } from './rules.ts';
import { extractTar } from './tar.ts';
import { extractZip } from './zip.ts';

export type ArchiveTask =
  | {
      readonly kind: 'extract';
      readonly archivePath: string;
      readonly destination: string;
      readonly target: ExtractionPolicy;
    }
  | { readonly kind: 'digest'; readonly filePath: string };

export interface ArchiveSuccess {
  readonly ok: true;
  readonly digest?: ArtifactDigest;
}

export type ArchiveAnswer =
  | ArchiveSuccess
  | { readonly ok: false; readonly error: { readonly message: string; readonly code?: string } };

/** Does a task on the thread that calls it. Every file is a turn of that thread's loop. */
export async function performArchiveTask(task: ArchiveTask, signal?: AbortSignal): Promise<ArchiveSuccess> {
  if (task.kind === 'digest') return { ok: true, digest: await digestFile(task.filePath, signal) };
  const unpack = task.target.archive === 'zip' ? extractZip : extractTar;
  await unpack(task.archivePath, task.destination, task.target, signal);
  return { ok: true };
}
