import { MAX_WORKSPACE_ROOTS } from './limits.ts';
import { canonicalWorkspacePath, depthOf, isInsideCanonicalWorkspace, type PlatformId } from './workspace-path.ts';

export interface WorkspaceRoot {
  /** The folder exactly as it was written. */
  readonly path: string;
  /** Its canonical path, the same for every way of writing it. */
  readonly id: string;
}

export type RootSelection =
  | { readonly state: 'none' }
  | { readonly state: 'selected'; readonly root: WorkspaceRoot }
  | { readonly state: 'ambiguous'; readonly candidates: readonly WorkspaceRoot[] };

/** The distinct folders of a window, the first way of writing each; unusable ones are left out. */
export function canonicalWorkspaceRoots(folders: readonly unknown[], platform: PlatformId): WorkspaceRoot[] {
  const roots = new Map<string, WorkspaceRoot>();
  for (const folder of folders) {
    if (roots.size === MAX_WORKSPACE_ROOTS) break;
    const id = canonicalOrNothing(folder, platform);
    if (id !== undefined && !roots.has(id)) roots.set(id, { path: folder as string, id });
  }
  return [...roots.values()];
}

/** The innermost folder that holds a path. */
export function selectRootForPath(folders: readonly unknown[], target: unknown, platform: PlatformId): RootSelection {
  const path = canonicalOrNothing(target, platform);
  if (path === undefined) return { state: 'none' };
  const holding = canonicalWorkspaceRoots(folders, platform).filter((root) =>
    isInsideCanonicalWorkspace(path, root.id, platform),
  );
  const depth = Math.max(...holding.map((root) => depthOf(root.id)));
  const [root, ...others] = holding.filter((each) => depthOf(each.id) === depth);
  if (!root) return { state: 'none' };
  if (others.length === 0) return { state: 'selected', root };
  return { state: 'ambiguous', candidates: Object.freeze([root, ...others]) };
}

/** The folder for what belongs to no file: the first, which is the window's project. */
export function selectDefaultRoot(folders: readonly unknown[], platform: PlatformId): RootSelection {
  const [root] = canonicalWorkspaceRoots(folders, platform);
  return root ? { state: 'selected', root } : { state: 'none' };
}

function canonicalOrNothing(folder: unknown, platform: PlatformId): string | undefined {
  if (typeof folder !== 'string' || folder === '') return undefined;
  try {
    return canonicalWorkspacePath(folder, platform);
  } catch {
    return undefined;
  }
}
