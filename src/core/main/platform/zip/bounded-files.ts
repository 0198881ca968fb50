import type { ExtractedFiles } from './contract.ts';

/** One file that the archive is known to hold. Throws the text of `tooLarge` for one beyond the ceiling. */
export function boundedArchiveBytes(
  files: ExtractedFiles,
  path: string,
  maxBytes: number,
  tooLarge: (path: string) => string,
): Uint8Array {
  const bytes = files.get(path);
  if (!bytes) throw new Error(`The archive has no file ${path}`);
  if (bytes.length > maxBytes) throw new Error(tooLarge(path));
  return bytes;
}

/** The same as UTF-8 text. */
export function boundedArchiveText(...read: Parameters<typeof boundedArchiveBytes>): string {
  return new TextDecoder().decode(boundedArchiveBytes(...read));
}
