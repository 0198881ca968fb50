import { createHash } from 'node:crypto';
import { errorCode, isNotFound } from '../../filesystem/file-errors.ts';
import { readAuthorizedFileBounded } from '../../filesystem/reads/authorized-read.ts';

/** Answers the canonical path of a target inside the project, or throws. */
export type AuthorizeInProject = (target: string) => string;

export type ProjectFile =
  | { readonly kind: 'absent' }
  | { readonly kind: 'invalid'; readonly reason: 'too-large' | 'unauthorized' }
  | { readonly kind: 'ok'; readonly path: string; readonly text: string; readonly digest: string };

/** Reads a file that says what a project runs. Every failure is an answer; a byte-order mark stays in the text. */
export async function readProjectFile(
  target: string,
  authorize: AuthorizeInProject,
  maxBytes: number,
): Promise<ProjectFile> {
  try {
    const { path, bytes } = await readAuthorizedFileBounded(target, authorize, maxBytes);
    return { kind: 'ok', path, text: bytes.toString('utf8'), digest: digestOf(bytes) };
  } catch (error) {
    if (isNotFound(error)) return { kind: 'absent' };
    return { kind: 'invalid', reason: errorCode(error) === 'EFBIG' ? 'too-large' : 'unauthorized' };
  }
}

export function digestOf(content: string | Uint8Array): string {
  return createHash('sha256').update(content).digest('hex');
}
