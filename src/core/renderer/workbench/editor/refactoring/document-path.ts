import { pathOfFileUri } from '#core/shared/files/file-uri.ts';

/** The path of a document that an edit names by its URI or by the path itself; null for one that is no file. */
export function documentPath(document: string, platform: string): string | null {
  const isPath = platform === 'win32' ? /^(?:[a-z]:[\\/]|\\\\)/i.test(document) : document.startsWith('/');
  return isPath ? document : pathOfFileUri(document, platform);
}
