/*
 * Cuts a text into pages: a caller passes each page's `nextOffset` as the next `offset` until it
 * equals `totalChars`.
 */
import { isWholeNumber } from '../workers/argument-primitives/primitives.ts';
import { PLUGIN_ASSET_TEXT_LIMITS } from './limits.ts';

export interface PluginAssetTextPage {
  readonly text: string;
  readonly nextOffset: number;
  readonly totalChars: number;
}

/** One page of a package's text asset; null for an asset that isn't there. */
export function pluginAssetTextPage(text: string | null, offset: number): PluginAssetTextPage | null {
  if (text === null) return null;
  if (text.length > PLUGIN_ASSET_TEXT_LIMITS.maxBytes || !isWholeNumber(offset, 0, text.length)) {
    throw new Error('plugin_asset_page_invalid');
  }
  // `slice` stops at the end of the text, so a short last page makes `nextOffset` exactly
  // `totalChars`. Offsets count UTF-16 units.
  const page = text.slice(offset, offset + PLUGIN_ASSET_TEXT_LIMITS.pageChars);
  return { text: page, nextOffset: offset + page.length, totalChars: text.length };
}
