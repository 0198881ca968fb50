/*
 * Gives the archive code its sentences as functions, so each is translated when a failure is
 * reported and not when the module loads. Those about the archive as a whole take no argument; the
 * others name the entry at fault.
 */
import { t } from '#contracts/shared/i18n/translation.ts';
import type { ArchiveTexts } from '../../../../../platform/zip/contract.ts';

/** Why an archive or a folder is not taken as a package. */
export const PLUGIN_ARCHIVE_TEXTS: ArchiveTexts = Object.freeze({
  tooLarge: () => t('pluginErrors.archiveTooLarge'),
  tooManyEntries: () => t('pluginErrors.archiveTooManyEntries'),
  changed: () => t('pluginErrors.archiveChanged'),
  unsafePath: (path: string) => t('pluginErrors.archiveUnsafePath', { path }),
  pathCollision: (path: string) => t('pluginErrors.archivePathCollision', { path }),
  encryptedEntry: (path: string) => t('pluginErrors.archiveEncryptedEntry', { path }),
  linkEntry: (path: string) => t('pluginErrors.unsafeLink', { path }),
  // This and an overlapping entry read the same to the user: both mean a damaged archive.
  headerMismatch: (path: string) => t('pluginErrors.archiveDamaged', { path }),
  overlappingEntry: (path: string) => t('pluginErrors.archiveDamaged', { path }),
});
