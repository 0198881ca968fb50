/*
 * Serves the files of one directory through the interface that a lease offers, so a refactoring
 * can run on either. Reads, writes and resource edits all run inside `answered`, which turns a
 * refusal into a failed answer. Owner and lease id are ignored, since the directory and the policy
 * are fixed when the object is made.
 */
import { isUtf8 } from 'node:buffer';
import type { AgentChangePolicy } from '#contracts/shared/ai-tasks/changes/policy.ts';
import { changePermission } from '#contracts/shared/ai-tasks/changes/policy.ts';
import type { LeaseAnswer } from '#contracts/shared/ai-tasks/leases.ts';
import { SNAPSHOT_LIMITS } from '../../containment/snapshot/limits.ts';
import { leaseFailure, LeaseRefusal, leaseSuccess } from '../../workspace/answers.ts';
import { currentLeaseDigest, readLeaseFile, writeLeaseFile } from '../../workspace/lease-files.ts';
import { mutateIdeSnapshotFile } from '../../workspace/workspace-edits.ts';
import path from 'node:path';
import type { SnapshotFiles } from './execution.ts';

async function answered<Value>(work: () => Promise<Value>): Promise<LeaseAnswer<Value>> {
  try {
    return leaseSuccess(await work());
  } catch (error) {
    // Refusals become answers that the caller can inspect; errors of other kinds still reject.
    if (error instanceof LeaseRefusal) return leaseFailure(error.code, error.message);
    throw error;
  }
}

/** The files of a copy that the host itself made, under the policy of the lease that it was made from. */
export function copyFiles(directory: string, policy: AgentChangePolicy | null): SnapshotFiles {
  const { fileBytes: maxBytes } = SNAPSHOT_LIMITS;
  const refuse = (code: string, detail: string): never => {
    throw new LeaseRefusal({ code, detail });
  };
  return {
    readFile: (_owner, _leaseId, file) =>
      answered(async () => {
        const bytes = await readLeaseFile(directory, file, maxBytes);
        // Decoding would quietly turn invalid bytes into replacement characters, and a later write
        // would store those.
        if (!isUtf8(bytes)) refuse('workspace_file_not_text', 'the file is not strict UTF-8');
        return { path: file, content: bytes.toString('utf8') };
      }),
    writeFile: (_owner, _leaseId, { path: file, content }) =>
      answered(async () => {
        // A null digest means that no file is there, so the write needs the `create` permission;
        // otherwise it needs `replace`.
        const isNew = (await currentLeaseDigest(path.join(directory, ...file.split('/')))) === null;
        const permission = policy && changePermission(policy, file);
        // Without a policy there is no permission either, and the write is refused.
        if (!permission?.operations.includes(isNew ? 'create' : 'replace')) {
          refuse('workspace_path_outside_policy', 'the write is outside the admitted policy');
        }
        return await writeLeaseFile(directory, file, Buffer.from(content), { maxBytes });
      }),
    mutateSnapshotFile: (_owner, _leaseId, edit) => answered(() => mutateIdeSnapshotFile(directory, edit, policy)),
  };
}
