/** Before each expansion, so that the last one may go beyond it. */
export const TREE_LIMIT = 4096;

/** A process with all that it started, from a table of each process's parent. */
export function processTree(rootPid: number, parents: ReadonlyMap<number, number>): Set<number> {
  const children = new Map<number, number[]>();
  for (const [pid, parent] of parents) {
    if (pid === parent) continue;
    const known = children.get(parent);
    if (known) known.push(pid);
    else children.set(parent, [pid]);
  }
  const tree = new Set([rootPid]);
  const queue = [rootPid];
  for (let next = 0; next < queue.length && tree.size < TREE_LIMIT; next += 1) {
    for (const child of children.get(queue[next]!) ?? []) {
      if (tree.has(child)) continue;
      tree.add(child);
      queue.push(child);
    }
  }
  return tree;
}
