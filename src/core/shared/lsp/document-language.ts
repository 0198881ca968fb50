/*
 * Picks a file's language id, letting the first enabled server that lists its extension override
 * the standard one.
 */
import type { ConfiguredLanguageServer } from '#contracts/shared/settings/snapshot.ts';
import { languageServersForPath } from './capabilities.ts';
import { extensionOf, standardLanguageId } from './language-ids.ts';

/** Null for a file that no enabled server lists. Without configurations, the standard id. */
export function languageIdForPath(filePath: string, configs?: readonly ConfiguredLanguageServer[]): string | null {
  const extension = extensionOf(filePath);
  if (extension === '') return null;
  if (!configs) return standardLanguageId(filePath);
  const [config] = languageServersForPath(configs, filePath);
  if (!config) return null;
  // Configured keys may be in any case, while `extension` is already lower case. Without a match,
  // the standard id applies.
  const configured = Object.entries(config.languageIds ?? {}).find(([key]) => key.toLowerCase() === extension);
  return standardLanguageId(filePath, configured?.[1]);
}
