/** Whom an entry belongs to: the line above it says so, in the file itself. */
import { isPluginConfigOwner, PLUGIN_CONFIG_CST_OWNER_MARK } from '#contracts/plugin-api/configuration/formats.ts';
import { lineEnd, lineStart, skipBlanks, textStart, type CstDocument, type ScannedFormat } from './document.ts';

const MARK = new RegExp(`^[ \\t]*(?://|#) ${PLUGIN_CONFIG_CST_OWNER_MARK}:(\\S+)[ \\t]*$`);

export function ownerMark(format: ScannedFormat, owner: string): string {
  return `${format === 'json' ? '//' : '#'} ${PLUGIN_CONFIG_CST_OWNER_MARK}:${owner}`;
}

/** A mark owns only the entry that begins the next line, and not what a person wrote behind it. */
export function ownerAt({ text, format }: CstDocument, offset: number): string | undefined {
  const start = lineStart(text, offset);
  if (start === textStart(text) || skipBlanks(text, start) < offset) return undefined;
  const above = lineStart(text, start - 1);
  // Further in than the entry it may be the last line of a text.
  if (format === 'yaml' && skipBlanks(text, above) - above > offset - start) return undefined;
  const owner = MARK.exec(text.slice(above, lineEnd(text, above)))?.[1];
  return isPluginConfigOwner(owner) ? owner : undefined;
}
