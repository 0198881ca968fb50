/** The last part of a path; the root of a drive is its own name. */
export function baseName(path: string): string {
  return /[^\\/]+(?=[\\/]*$)/.exec(path)?.[0] ?? path;
}
