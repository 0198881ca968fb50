import { accessSync, constants, statSync } from 'node:fs';

import { t } from '#contracts/shared/i18n/translation.ts';

import { errorCode, fileError } from '../file-errors.ts';

const WRITE_BITS = 0o222;

/** Putting another file in its place takes no right over the file itself: a write-protected one would be lost unasked. */
export function assertUnprotected(path: string, requestedPath: string): void {
  try {
    accessSync(path, constants.W_OK);
    if ((statSync(path).mode & WRITE_BITS) !== 0) return;
  } catch (error) {
    if (!['EACCES', 'EPERM'].includes(errorCode(error) ?? '')) return;
  }
  throw fileError('EACCES', t('ipcErrors.fileForbidden', { path: requestedPath }));
}
