import { relativeWithin } from '#core/shared/files/path-relation.ts';

/** The shortest way to name a file of the open folders, with "/" between its parts; else its whole path. */
export function relativeTo(filePath: string, folders: readonly string[]): string {
  let shortest = filePath.replaceAll('\\', '/');
  for (const folder of folders) {
    const rest = relativeWithin(folder, filePath);
    if (rest && rest.length < shortest.length) shortest = rest;
  }
  return shortest;
}

/** The path of a file URI, null for any other. */
export function fileUri(uri: string, platform: string): string | null {
  if (!URL.canParse(uri)) return null;
  const { protocol, host, pathname } = new URL(uri);
  if (protocol !== 'file:') return null;
  const path = decodeURIComponent(pathname);
  if (platform !== 'win32') return path;
  const isOnDrive = /^\/[a-z]:\//i.test(path);
  return (isOnDrive ? path.slice(1) : host ? `//${host}${path}` : path).replaceAll('/', '\\');
}
