import { bindingRefOf } from '#contracts/shared/developer/environment.ts';
import type { ToolchainSource } from '../../developer/environment/contract.ts';
import type { FileAccess } from '../../filesystem/access/file-access.ts';

/** The Python that a workspace root has selected, for its notebooks. Null for any other folder, and without one. */
export function notebookPythonResolver(
  access: Pick<FileAccess, 'workspaceRoot' | 'workspaceRootForPath'>,
  environmentHost: Pick<ToolchainSource, 'snapshotFor' | 'resolveForStart'>,
) {
  return async (root: string, signal?: AbortSignal) => {
    const workspaceRoot = access.workspaceRoot(root);
    if (workspaceRoot === null || access.workspaceRootForPath(root) !== workspaceRoot) return null;
    const binding = bindingRefOf(await environmentHost.snapshotFor(workspaceRoot), 'python');
    return binding ? await environmentHost.resolveForStart(binding, signal) : null;
  };
}
