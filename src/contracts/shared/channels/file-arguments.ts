import { flag, longText, nullable, oneOf, optional, record, textLike, wholeNumber, type Check } from './checks.ts';
import type { LongText } from './long-text.ts';

/** Longer than any path that a system opens: Windows takes 32,767 units, the others 4,096 bytes. */
const MAX_PATH_LENGTH = 32_767;

/** A path as the host's operating system writes it. Whether the window may use it is another question. */
export const filePath: Check<string> = textLike(/^[^\0]+$/, 'a path', MAX_PATH_LENGTH);

/** The SHA-256 of a file's bytes. */
export const contentRevision: Check<string> = textLike(/^[0-9a-f]{64}$/, 'a content revision', 64);

export const lineEnding: Check<'lf' | 'crlf'> = oneOf('lf', 'crlf');

/** The time, in milliseconds since 1970, after which a change must not be published any more. */
export const publishBefore: Check<number> = wholeNumber({ min: 1 });

/**
 * One create, rename or delete of a file that must be as the window last saw it. A revision of null
 * says that there must be no file.
 */
export interface FileResourceMutation<Encoding extends string> {
  readonly kind: 'create' | 'rename' | 'delete';
  readonly path: string;
  /** Null for a delete only together with `ignoreIfNotExists`, for a rename never. */
  readonly expectedRevision: string | null;
  /** For a rename alone, like the revision expected there. */
  readonly newPath?: string;
  readonly expectedTargetRevision?: string | null;
  readonly overwrite?: boolean;
  readonly ignoreIfExists?: boolean;
  readonly ignoreIfNotExists?: boolean;
  /** The text of a new file. */
  readonly content?: LongText;
  readonly encoding?: Encoding;
  readonly eol?: 'lf' | 'crlf';
  readonly publishBefore?: number;
}

function mutationFault(mutation: FileResourceMutation<string>): string | null {
  const { kind, newPath, expectedRevision, expectedTargetRevision, ignoreIfNotExists, content } = mutation;
  if (kind === 'rename') {
    if (newPath === undefined || expectedTargetRevision === undefined)
      return 'must say what it expects at the new path';
    if (expectedRevision === null) return 'must name the revision to rename';
  } else if (newPath !== undefined || expectedTargetRevision !== undefined) {
    return 'has a new path but is no rename';
  }
  if (kind === 'delete' && expectedRevision === null && ignoreIfNotExists !== true)
    return 'must name the revision to delete';
  return content !== undefined && kind !== 'create' ? 'has content but creates no file' : null;
}

/** Checks a mutation whose text has at most so many bytes. */
export function fileResourceMutation<Encoding extends string>(
  encoding: Check<Encoding>,
  maxBytes: number,
): Check<FileResourceMutation<Encoding>> {
  const anyEncoding: Check<string> = encoding;
  const fields: Check<FileResourceMutation<string>> = record({
    kind: oneOf('create', 'rename', 'delete'),
    path: filePath,
    newPath: optional(filePath),
    expectedRevision: nullable(contentRevision),
    expectedTargetRevision: optional(nullable(contentRevision)),
    overwrite: optional(flag),
    ignoreIfExists: optional(flag),
    ignoreIfNotExists: optional(flag),
    content: optional(longText(maxBytes)),
    encoding: optional(anyEncoding),
    eol: optional(lineEnding),
    publishBefore: optional(publishBefore),
  });
  return (value, field) => {
    const fault = fields(value, field);
    if (fault !== null) return fault;
    const contradiction = mutationFault(value as FileResourceMutation<string>);
    return contradiction === null ? null : `${field} ${contradiction}`;
  };
}
