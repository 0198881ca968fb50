/**
 * The path of a document that an edit names by its URI, or by the path itself. Null for anything that is no file of this
 * system.
 */
export function documentPath(document: string, platform: string): string | null {
  const isWindows = platform === 'win32';
  if (isWindows ? /^(?:[a-z]:[\\/]|\\\\)/i.test(document) : document.startsWith('/')) return document;
  const url = URL.parse(document);
  if (url?.protocol !== 'file:' || /%2f|%00/i.test(url.pathname)) return null;
  const path = decoded(url.pathname);
  if (path === null) return null;
  if (!isWindows) return url.host === '' ? path : null;
  if (url.host !== '') return `\\\\${url.host}${path.replaceAll('/', '\\')}`;
  return /^\/[a-z]:\//i.test(path) ? path.slice(1).replaceAll('/', '\\') : null;
}

function decoded(text: string): string | null {
  try {
    return decodeURIComponent(text);
  } catch {
    return null;
  }
}
