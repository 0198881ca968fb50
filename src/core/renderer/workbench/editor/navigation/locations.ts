import { isPlainRecord } from '#contracts/shared/channels/checks.ts';
import { comparePositions, lspRange, type LspPosition, type LspRange } from '#contracts/shared/lsp/protocol.ts';
import { pathOfFileUri } from '#core/shared/files/file-uri.ts';
import { pathComparison } from '#core/shared/platform/path-comparison.ts';

export interface LspLocation {
  readonly uri: string;
  readonly range: LspRange;
}

/** The places of one file, in the order of its text. */
export interface LocationGroup {
  readonly filePath: string;
  readonly locations: LspLocation[];
}

/** One or many locations or links; a link leads to its name rather than to its whole declaration. */
export function normalizeLocations(value: unknown): LspLocation[] {
  return (Array.isArray(value) ? value : [value]).flatMap((entry) => {
    if (!isPlainRecord(entry)) return [];
    const uri = entry['uri'] ?? entry['targetUri'];
    const range = lspRange(entry['range'] ?? entry['targetSelectionRange'] ?? entry['targetRange']);
    return typeof uri === 'string' && range ? [{ uri, range }] : [];
  });
}

/** A cursor at the end of a name is still at that name. */
export function rangeContains({ start, end }: LspRange, position: LspPosition): boolean {
  return comparePositions(start, position) <= 0 && comparePositions(position, end) <= 0;
}

export function locationsContainSource(
  locations: readonly LspLocation[],
  filePath: string,
  position: LspPosition,
  platform: string,
): boolean {
  return locations.some(({ uri, range }) => {
    const path = rangeContains(range, position) ? pathOfFileUri(uri, platform) : null;
    return path !== null && pathComparison(platform).isSame(path, filePath);
  });
}

/** Files stand in the order in which they first appear. What lies in no file is left out. */
export function groupLocations(locations: readonly LspLocation[], platform: string): LocationGroup[] {
  const { comparable } = pathComparison(platform);
  const groups = new Map<string, LocationGroup>();
  for (const [uri, ofUri] of Map.groupBy(locations, (location) => location.uri)) {
    const filePath = pathOfFileUri(uri, platform);
    if (filePath === null) continue;
    const known = groups.get(comparable(filePath));
    const all = [...(known?.locations ?? []), ...ofUri].sort((a, b) => comparePositions(a.range.start, b.range.start));
    groups.set(comparable(filePath), { filePath: known?.filePath ?? filePath, locations: all });
  }
  return [...groups.values()];
}

/** The identifier around a place of a text; empty where there is none. */
export function symbolAt(text: string, { line, character }: LspPosition): string {
  const content = text.split(/\r?\n/, line + 1)[line] ?? '';
  const before = Array.from(content.slice(0, character));
  const start = before.findLastIndex((sign) => !/[\p{L}\p{N}_$]/u.test(sign)) + 1;
  return before.slice(start).join('') + /^[\p{L}\p{N}_$]*/u.exec(content.slice(character))![0];
}
