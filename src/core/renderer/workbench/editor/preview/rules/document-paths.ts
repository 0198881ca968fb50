/** Which file a document means by a name. */

function extensionOf(target: string): string | undefined {
  return /\.([A-Za-z0-9]+)$/.exec(target)?.[1]!.toLowerCase();
}

function placeOf(documentPath: string): { readonly folder: string; readonly separator: string } | undefined {
  const end = Math.max(documentPath.lastIndexOf('/'), documentPath.lastIndexOf('\\'));
  const separator = documentPath.includes('/') ? '/' : '\\';
  return end < 0 ? undefined : { folder: documentPath.slice(0, end), separator };
}

const isAbsolute = (target: string): boolean => /^(?:[/\\]|[A-Za-z]:)/.test(target);

/** At most one. An embed never leaves its document's folder. */
export function markdownTransclusionCandidates(documentPath: string, raw: string): string[] {
  const target = raw.split('|', 1)[0]!.trim();
  const parts = target.split(/[/\\]/);
  const extension = extensionOf(target);
  const place = placeOf(documentPath);
  if (!place || isAbsolute(target) || target.includes('#') || parts.some((part) => /^\.{0,2}$/.test(part))) return [];
  if (extension !== undefined && extension !== 'md' && extension !== 'markdown') return [];
  return [[place.folder, ...parts].join(place.separator) + (extension ? '' : '.md')];
}

/** May lie outside the document's folder. Without `extensions` any will do. */
export function documentRelativeCandidate(
  documentPath: string,
  target: string,
  extensions?: readonly string[],
): string | undefined {
  const place = placeOf(documentPath);
  if (!place || target === '' || isAbsolute(target)) return undefined;
  if (extensions && !extensions.includes(extensionOf(target) ?? '')) return undefined;
  const parts = place.folder.split(/[/\\]/);
  for (const part of target.split(/[/\\]/)) {
    if (part === '..' && parts.length === 1) return undefined;
    if (part === '..') parts.pop();
    else if (part !== '' && part !== '.') parts.push(part);
  }
  return parts.join(place.separator);
}

export const MARKDOWN_LOCAL_IMAGE_TYPES: ReadonlyMap<string | undefined, string> = new Map([
  ['png', 'image/png'],
  ['jpg', 'image/jpeg'],
  ['jpeg', 'image/jpeg'],
  ['gif', 'image/gif'],
  ['webp', 'image/webp'],
  // As a picture it runs no script and loads nothing.
  ['svg', 'image/svg+xml'],
]);

export function localImageType(path: string): string | undefined {
  return MARKDOWN_LOCAL_IMAGE_TYPES.get(extensionOf(path));
}

/** A source is written as in a link, so "%20" is a blank. An address is no file. */
export function localImageCandidate(documentPath: string, source: string): string | undefined {
  if (/^[a-z][a-z0-9+.-]*:/i.test(source)) return undefined;
  try {
    return documentRelativeCandidate(documentPath, decodeURIComponent(source));
  } catch {
    return documentRelativeCandidate(documentPath, source);
  }
}
