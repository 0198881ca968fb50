import type { MessageKey } from '#contracts/shared/i18n/catalogue.ts';
import { t } from '#contracts/shared/i18n/translation.ts';

import { errorCode, fileError } from './file-errors.ts';
import { mayBeUndecoded } from './undecoded-names.ts';

const texts: Readonly<Record<string, MessageKey>> = {
  EACCES: 'ipcErrors.fileForbidden',
  EPERM: 'ipcErrors.fileForbidden',
  EROFS: 'ipcErrors.fileOnReadOnlyDisk',
  ENOSPC: 'ipcErrors.diskFull',
  EDQUOT: 'ipcErrors.diskFull',
  EBUSY: 'ipcErrors.fileBusy',
  ETXTBSY: 'ipcErrors.fileBusy',
  ENAMETOOLONG: 'ipcErrors.fileNameTooLong',
  EEXIST: 'ipcErrors.fileExists',
  ENOTEMPTY: 'ipcErrors.fileExists',
  ENOENT: 'ipcErrors.fileMissing',
  ENOTDIR: 'ipcErrors.notAFolder',
  EISDIR: 'ipcErrors.notAFile',
  ELOOP: 'ipcErrors.notAFile',
  ESTALE: 'ipcErrors.fileChanged',
};

/**
 * Puts a failure of the system into words for the person, with its code unchanged. The system's own texts are English
 * and may name a temporary file. Of an effect on two paths the second is the one that stood in the way.
 */
export async function tellingPath<Value>(work: Promise<Value>, path: string, destination = path): Promise<Value> {
  try {
    return await work;
  } catch (error) {
    const code = errorCode(error) ?? '';
    const key = code === 'ENOENT' && mayBeUndecoded(path) ? 'ipcErrors.fileNameUndecoded' : texts[code];
    const fromSystem = error instanceof Error && ('syscall' in error || code === 'ESTALE' || code === 'EISDIR');
    if (key === undefined || !fromSystem) throw error;
    throw fileError(code, t(key, { path: code === 'ENOENT' ? path : destination }), error);
  }
}

/** Tells the person how large a file may be that is opened or saved. */
export function fileTooLargeError(maxBytes: number): NodeJS.ErrnoException {
  return fileError('EFBIG', t('ipcErrors.fileTooLarge', { max: maxBytes / 1024 ** 2 }));
}
