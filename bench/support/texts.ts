/** Lines of a program, each with a number of its own, the same in every run. */
export function programLines(count: number): string[] {
  return Array.from(
    { length: count },
    (_, line) => `export const value${line} = compute(${line % 97}, "part ${line}");`,
  );
}

/** The same lines after some work: a few changed, added and removed. */
export function changedLines(lines: readonly string[]): string[] {
  return lines.flatMap((line, index) => {
    if (index % 300 === 100) return [line.replace('compute', 'measure')];
    if (index % 500 === 200) return [line, `// A note on line ${index}`];
    return index % 700 === 300 ? [] : [line];
  });
}
