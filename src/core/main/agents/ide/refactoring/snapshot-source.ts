/*
 * Adapts lease reads to the ProjectSource interface: directories are resolved under the copy's
 * root, and file contents become documents. Refusals turn into refactoring errors that carry the
 * step.
 */
import type { LeaseAnswer, LeaseFile } from '#contracts/shared/ai-tasks/leases.ts';
import { leaseDirectory } from '../../workspace/lease-files.ts';
import { IdeRefactoringError } from '../edits/errors.ts';
import { documentOf, type ProjectSource } from '../reads/project-source.ts';
import path from 'node:path';

const INCOMPLETE = 'A same-language snapshot document cannot be proven complete for this refactoring';

/** An agent's copy as a search for references reads it. Any file that can't be read ends the search. */
export function snapshotSource(
  read: (relative: string) => Promise<LeaseAnswer<LeaseFile>>,
  root: string,
  step: string,
): ProjectSource {
  return {
    async directory(relative) {
      // The empty path stands for the root itself, which leaseDirectory takes as undefined.
      const found = leaseDirectory(root, relative === '' ? undefined : relative);
      if (!found.ok) throw new IdeRefactoringError(found.code, found.detail, step);
      return found.cwd;
    },
    async document(relative) {
      const answer = await read(relative);
      if (answer.ok) return documentOf(path.join(root, ...relative.split('/')), answer.value.content, root);
      // A missing file is an answer, not a failure, so the search can go on without it.
      if (answer.code === 'workspace_file_missing') return null;
      // An oversized file is reported as an exceeded search budget; other codes pass through
      // unchanged.
      const code = answer.code === 'workspace_file_too_large' ? 'ide_references_budget' : answer.code;
      throw new IdeRefactoringError(code, INCOMPLETE, step);
    },
    settle: async () => undefined,
  };
}
