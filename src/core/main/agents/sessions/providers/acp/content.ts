import { isRecord } from '#contracts/shared/records/members.ts';
import { isProviderIdentifier, pathList } from '../records.ts';

/** The text of one streamed piece; null for a picture or the like. */
export function chunkText(content: unknown): string | null {
  return isRecord(content) && content['type'] === 'text' && typeof content['text'] === 'string'
    ? content['text']
    : null;
}

/** What a tool call produced, as one text; null when it has not the form of such content. */
export function contentText(content: unknown): string | null {
  if (!Array.isArray(content)) return null;
  const pieces: string[] = [];
  for (const entry of content) {
    if (!isRecord(entry)) return null;
    const { type, content: inner, path, newText, oldText = null } = entry;
    if (type === 'content' && isRecord(inner) && inner['type'] === 'text') {
      if (typeof inner['text'] !== 'string') return null;
      pieces.push(inner['text']);
    } else if (type === 'diff' && isProviderIdentifier(path) && typeof newText === 'string') {
      pieces.push(JSON.stringify({ path, oldText, newText }));
    } else pieces.push(JSON.stringify(entry));
  }
  return pieces.join('\n');
}

export function acpLocations(locations: unknown): string[] | null {
  return Array.isArray(locations) ? pathList(locations.map((one) => (isRecord(one) ? one['path'] : undefined))) : null;
}
