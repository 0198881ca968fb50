import { pluginActivationGlobMatches } from '#contracts/plugin-api/activation/glob.ts';
import { joinPath } from '../../ui/explorer/paths.ts';

/** A probe is a guess in the background: it gives up long before a large tree is read. */
export const WORKSPACE_PROBE_BUDGET = Object.freeze({
  roots: 8,
  msPerRoot: 2000,
  msTotal: 5000,
  entries: 20_000,
  depth: 6,
});

export interface WorkspaceProbePorts {
  readDir(path: string): Promise<Iterable<{ readonly name: string; readonly type: string }>>;
  now(): number;
  /** Probes that share it share the total time. */
  readonly startedAt?: number;
}

export type WorkspaceProbeAnswer =
  | { readonly matched: true; readonly rootIndex: number }
  /** `incomplete`: it could not look everywhere. */
  | { readonly matched: false; readonly incomplete: boolean };

/** Looks for a file or folder that one of the globs matches, the upper levels first. */
export async function probeWorkspaceRoots(
  ports: WorkspaceProbePorts,
  roots: readonly string[],
  globs: readonly string[],
): Promise<WorkspaceProbeAnswer> {
  const budget = WORKSPACE_PROBE_BUDGET;
  if (globs.length === 0) return { matched: false, incomplete: false };
  const startedAt = ports.startedAt ?? ports.now();
  let incomplete = roots.length > budget.roots;
  let seen = 0;
  for (const [rootIndex, root] of roots.slice(0, budget.roots).entries()) {
    const deadline = Math.min(ports.now() + budget.msPerRoot, startedAt + budget.msTotal);
    const queue = [{ path: root, relative: '', depth: 0 }];
    for (const folder of queue) {
      if (ports.now() > deadline || seen >= budget.entries) return { matched: false, incomplete: true };
      const listing = await ports.readDir(folder.path).catch(() => null);
      incomplete ||= listing === null;
      for (const { name, type } of listing ?? []) {
        seen++;
        const relative = folder.relative === '' ? name : `${folder.relative}/${name}`;
        if (globs.some((glob) => pluginActivationGlobMatches(relative, glob))) return { matched: true, rootIndex };
        const depth = folder.depth + 1;
        if (type === 'directory' && depth < budget.depth)
          queue.push({ path: joinPath(folder.path, name), relative, depth });
      }
    }
  }
  return { matched: false, incomplete };
}
