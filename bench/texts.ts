/** Lines of a program, each with a number of its own, the same in every run. */
export function programLines(count: number): string[] {
  return Array.from(
    { length: count },
    (_, line) => `export const value${line} = compute(${line % 97}, "part ${line}");`,
  );
}
