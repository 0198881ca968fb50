/*
 * Runs the import of a keymap from the chosen file to the merged overrides. The text comes from a
 * plain file or out of a settings archive, the parser for the source turns it into candidates, and
 * the merge lays these over the present overrides. One tally passes through parser and merge and
 * is returned as the statistics. Failures in any step reject the promise.
 */
import path from 'node:path';
import { t } from '#contracts/shared/i18n/translation.ts';
import type { Platform } from '#contracts/shared/settings/accelerators.ts';
import type { KeybindingOverrides, KeymapImport, KeymapSource } from '#contracts/shared/settings/snapshot.ts';
import type { OpenDialogOptions } from '#contracts/shared/shell/index.ts';
import { jetBrainsXmlFromArchive } from './keymap-archive.ts';
import { readKeymapArchive } from './keymap-archive-reader.ts';
import { mergeCandidates } from './keymap-merge.ts';
import { emptyTally, readKeybindingTextFile } from './keymap-reading.ts';
import { parseJetBrains } from './jetbrains-keymap.ts';
import { parseVscode } from './vscode-keymap.ts';

/**
 * Reads a keymap of another editor and lays the keys of some commands over those present once it is read. Stores
 * nothing.
 */
export async function importKeybindingsFile(
  source: KeymapSource,
  file: string,
  current: () => KeybindingOverrides,
  commands: ReadonlySet<string>,
  platform: Platform = process.platform,
): Promise<KeymapImport> {
  const tally = emptyTally();
  const parse = source === 'vscode' ? parseVscode : parseJetBrains;
  const candidates = parse(await keymapText(source, file), platform, tally);
  // The overrides are fetched only after the awaited read, so a change made in the meantime is
  // merged and not lost.
  const keybindings = mergeCandidates(candidates, current(), commands, platform, tally);
  return { source, fileName: path.basename(file), stats: tally, keybindings };
}

async function keymapText(source: KeymapSource, file: string): Promise<string> {
  // Only the extension decides, in any case: "settings.ZIP" is an archive for JetBrains, while for
  // VS Code it would be read as text.
  const isArchive = source === 'jetbrains' && path.extname(file).toLowerCase() === '.zip';
  return isArchive ? jetBrainsXmlFromArchive(await readKeymapArchive(file)) : readKeybindingTextFile(file);
}

/** The file dialog in which a person chooses a keymap. */
export function keymapPickerOptions(source: KeymapSource): OpenDialogOptions {
  return source === 'vscode'
    ? {
        title: t('settings.keysImportVsCodeTitle'),
        filters: [{ name: t('settings.keysImportVsCodeFile'), extensions: ['json', 'jsonc'] }],
      }
    : {
        title: t('settings.keysImportJetBrainsTitle'),
        filters: [{ name: t('settings.keysImportJetBrainsFile'), extensions: ['xml', 'zip'] }],
      };
}
