/** The last part of a path; the root of a drive is its own name. */
export function baseName(path: string): string {
  // Where paths begin with a slash, a backslash is a character like any other.
  const lastPart = path.startsWith('/') ? /[^/]+(?=\/*$)/ : /[^\\/]+(?=[\\/]*$)/;
  return lastPart.exec(path)?.[0] ?? path;
}
