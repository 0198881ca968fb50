/** The path that a file URI names on a system; null for any other URI, and for one that names no path there. */
export function pathOfFileUri(uri: string, platform: string): string | null {
  if (!URL.canParse(uri)) return null;
  const { protocol, host, pathname } = new URL(uri);
  // An escaped separator or end would make another path of the name that holds it.
  if (protocol !== 'file:' || /%2f|%00/i.test(pathname)) return null;
  const path = decoded(pathname);
  if (path === null) return null;
  if (platform !== 'win32') return host ? `//${host}${path}` : path;
  const isOnDrive = /^\/[a-z]:\//i.test(path);
  return (isOnDrive ? path.slice(1) : host ? `//${host}${path}` : path).replaceAll('/', '\\');
}

function decoded(text: string): string | null {
  try {
    return decodeURIComponent(text);
  } catch {
    return null;
  }
}
