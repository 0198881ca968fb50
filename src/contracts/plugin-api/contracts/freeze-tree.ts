/** Freezes every record and list that the root reaches, whatever their depth and also around a cycle. */
export function freezeTree<Root>(root: Root): Root {
  const reached = new Set<unknown>([root]);
  for (const value of reached) {
    if (typeof value !== 'object' || value === null) continue;
    for (const member of Object.values(value)) if (typeof member === 'object') reached.add(member);
    Object.freeze(value);
  }
  return root;
}
