import { t } from '#contracts/shared/i18n/translation.ts';
import { errorCode } from '../../filesystem/file-errors.ts';
import type { ArchiveTexts, ExtractedFiles } from '../../platform/zip/contract.ts';
import { readArchiveFiles } from '../../platform/zip/read-archive.ts';
import { isKeymapEntry } from './keymap-archive.ts';
import { KEYMAP_ARCHIVE_LIMITS } from './limits.ts';

const changed = (): string => t('settings.keysImportFileChanged');
const unsafe = (): string => t('settings.keysImportArchiveUnsafe');

const TEXTS: ArchiveTexts = {
  tooLarge: () => t('settings.keysImportArchiveTooLarge'),
  tooManyEntries: () => t('settings.keysImportArchiveTooMany'),
  changed,
  headerMismatch: changed,
  unsafePath: unsafe,
  pathCollision: unsafe,
  encryptedEntry: unsafe,
  linkEntry: unsafe,
  overlappingEntry: unsafe,
};

/** The files of a settings archive that have to do with keymaps. Fails with a message for the person. */
export async function readKeymapArchive(file: string): Promise<ExtractedFiles> {
  try {
    return await readArchiveFiles(file, KEYMAP_ARCHIVE_LIMITS, TEXTS, isKeymapEntry);
  } catch (error) {
    // The archive's own faults have their texts already.
    if (errorCode(error) === undefined) throw error;
    throw new Error(t('settings.keysImportFileUnreadable'), { cause: error });
  }
}
