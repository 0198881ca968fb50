import { t } from '#contracts/shared/i18n/translation.ts';
import { decodeBoundedUtf8 } from './keymap-reading.ts';
import { findElement, parseXml } from './xml-document.ts';

const KEYMAP_ENTRY = /(?:^|\/)keymaps\/[^/]+\.xml$/i;
const OPTIONS_ENTRY = /(?:^|\/)options\/keymap\.xml$/i;

/** Whether a file of a settings archive tells of keymaps. */
export function isKeymapEntry(path: string): boolean {
  return KEYMAP_ENTRY.test(path) || OPTIONS_ENTRY.test(path);
}

/** The one keymap of a settings archive; among several the one that the archive calls active. */
export function jetBrainsXmlFromArchive(files: ReadonlyMap<string, Uint8Array>): string {
  const entries = [...files];
  const keymaps = entries.filter(([path]) => KEYMAP_ENTRY.test(path)).map(([, bytes]) => bytes);
  const [first, ...others] = keymaps;
  if (!first) throw new Error(t('settings.keysImportArchiveMissing'));
  if (others.length === 0) return decodeBoundedUtf8(first);
  const options = entries.find(([path]) => OPTIONS_ENTRY.test(path))?.[1];
  const active = options ? activeKeymapName(decodeBoundedUtf8(options)) : null;
  const texts = active === null ? [] : keymaps.map(decodeBoundedUtf8);
  const selected = texts.find((text) => keymapName(text) === active);
  if (selected === undefined) throw new Error(t('settings.keysImportArchiveAmbiguous'));
  return selected;
}

/** The keymap that an editor's options name as the one in use. */
export function activeKeymapName(optionsXml: string): string | null {
  return findElement(parseXml(optionsXml), 'active_keymap')?.attributes['name'] || null;
}

export function keymapName(keymapXml: string): string | null {
  return parseXml(keymapXml).attributes['name'] || null;
}
