/**
 * The first circle that the dependencies of a task lead into, beginning and ending with the same label. `dependsOn`
 * answers nothing for a label that no task has.
 */
export function findTaskDependencyCycle(
  start: string,
  dependsOn: (label: string) => readonly string[] | null | undefined,
): string[] | null {
  const path: string[] = [];
  const cleared = new Set<string>();
  const visit = (label: string): string[] | null => {
    if (path.includes(label)) return [...path.slice(path.indexOf(label)), label];
    if (cleared.has(label)) return null;
    path.push(label);
    for (const dependency of dependsOn(label) ?? []) {
      const cycle = visit(dependency);
      if (cycle) return cycle;
    }
    path.pop();
    cleared.add(label);
    return null;
  };
  return visit(start);
}
