import { t } from '#contracts/shared/i18n/translation.ts';
import type { KeymapImportStatistics } from '#contracts/shared/settings/snapshot.ts';
import type { MenuAction } from '#core/shared/settings/commands.ts';
import { errorCode } from '../../filesystem/file-errors.ts';
import { readRegularFileBoundedSync } from '../../filesystem/reads/bounded-read.ts';
import { MAX_KEYMAP_BYTES } from './limits.ts';

/** Our commands with the accelerators that a keymap gives them; empty takes the keys away. */
export type KeymapCandidates = Map<MenuAction, string>;

export type KeymapTally = { -readonly [Name in keyof KeymapImportStatistics]: number };

export function emptyTally(): KeymapTally {
  return {
    imported: 0,
    skippedUnknown: 0,
    skippedConditional: 0,
    skippedChord: 0,
    skippedConflict: 0,
    skippedInvalid: 0,
    skippedUnsupported: 0,
  };
}

/** The text of a keymap file. Fails with a message for the person. */
export function readKeybindingTextFile(file: string): string {
  let bytes: Buffer;
  try {
    bytes = readRegularFileBoundedSync(file, MAX_KEYMAP_BYTES);
  } catch (error) {
    const key = errorCode(error) === 'EFBIG' ? 'settings.keysImportFileTooLarge' : 'settings.keysImportFileUnreadable';
    throw new Error(t(key), { cause: error });
  }
  return decodeBoundedUtf8(bytes);
}

export function decodeBoundedUtf8(bytes: Uint8Array): string {
  if (bytes.byteLength > MAX_KEYMAP_BYTES) throw new Error(t('settings.keysImportFileTooLarge'));
  try {
    // The decoder itself takes a leading byte-order mark away.
    return new TextDecoder('utf-8', { fatal: true }).decode(bytes);
  } catch (error) {
    throw new Error(t('settings.keysImportInvalidUtf8'), { cause: error });
  }
}
