/** A failure that carries one of the familiar file-system codes, on which callers and windows decide. */
export function fileError(code: string, message: string, cause?: unknown): NodeJS.ErrnoException {
  const error: NodeJS.ErrnoException = cause === undefined ? new Error(message) : new Error(message, { cause });
  error.code = code;
  return error;
}

export function errorCode(error: unknown): string | undefined {
  if (typeof error !== 'object' || error === null || !('code' in error)) return undefined;
  return typeof error.code === 'string' ? error.code : undefined;
}

/** The file, or a directory on the way to it, is not there. */
export function isNotFound(error: unknown): boolean {
  const code = errorCode(error);
  return code === 'ENOENT' || code === 'ENOTDIR';
}

/** The entries of a folder that isn't there: `readdir(folder).catch(noneIfMissing)`. Throws any other failure again. */
export function noneIfMissing(error: unknown): never[] {
  if (isNotFound(error)) return [];
  throw error;
}

/** Nothing in place of a file whose folder doesn't have it. Throws any other failure again. */
export function nullIfAbsent(error: unknown): null {
  if (errorCode(error) === 'ENOENT') return null;
  throw error;
}

export function tooLargeError(maxBytes: number): NodeJS.ErrnoException {
  return fileError('EFBIG', `File exceeds ${maxBytes} bytes`);
}

/** The file is no longer the one that was opened, authorised or expected. */
export function changedFileError(requestedPath: string, cause?: unknown): NodeJS.ErrnoException {
  return fileError('ESTALE', `File changed while it was being used: ${requestedPath}`, cause);
}

export function notRegularFileError(requestedPath: string): NodeJS.ErrnoException {
  return fileError('EISDIR', `Not a regular file: ${requestedPath}`);
}

/** Refuses a byte ceiling that could let a read run without one. */
export function assertByteLimit(maxBytes: number): void {
  if (!Number.isSafeInteger(maxBytes) || maxBytes < 0) {
    throw new RangeError(`A byte limit must be a whole number of at least 0, not ${maxBytes}`);
  }
}
