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

/** The URI of a file, whatever its name holds: `pathOfFileUri` gives the path back. */
export function fileUriOf(path: string): string {
  const [host, ...segments] =
    path.startsWith('\\\\') || path.startsWith('//') ? segmentsOf(path.slice(2)) : ['', ...segmentsOf(path)];
  const escaped = segments.filter((segment, index) => index > 0 || segment !== '').map(escapeSegment);
  return new URL(`file://${host}/${escaped.join('/')}`).href;
}

function segmentsOf(path: string): string[] {
  return path.replaceAll('\\', '/').split('/');
}

/** The colon of a drive stays as it is written. */
function escapeSegment(segment: string, index: number): string {
  return index === 0 && /^[A-Za-z]:$/.test(segment) ? segment : encodeURIComponent(segment);
}
