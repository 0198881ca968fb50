import { createHash } from 'node:crypto';

/** The revision of a file's text in the index. */
export function contentDigest(text: string): string {
  return createHash('sha256').update(text, 'utf8').digest('hex');
}
