import { baseName } from './base-name.ts';

/** A plugin's claim on files. A pattern with "/" is a media type, one that begins with "." a suffix, any other a name. */
export interface FileClaim {
  readonly pluginId: string;
  readonly patterns: readonly string[];
  /** It serves only where nothing better claims the file. */
  readonly fallback?: boolean | undefined;
}

export interface FileClaimSelection<Claim extends FileClaim> {
  readonly claim: Claim;
  /** In lower case. */
  readonly pattern: string;
  readonly by: keyof typeof RANKS;
  /** The length of a suffix; 0 for the others. */
  readonly strength: number;
}

const RANKS = { name: 4, suffix: 3, 'media-type': 2, fallback: 1 } as const;

/** The claim that serves a file: by its name before its longest suffix before its media type, then by the plugin's id. */
export function resolveFileHandler<Claim extends FileClaim>(
  path: string,
  claims: Iterable<Claim>,
  { mediaType = '' }: { readonly mediaType?: string | undefined } = {},
): FileClaimSelection<Claim> | null {
  const name = baseName(path).toLowerCase();
  if (name === '') return null;
  let best: FileClaimSelection<Claim> | null = null;
  for (const claim of claims) {
    const next = selectionFor(claim, name, mediaType.toLowerCase());
    if (next && (!best || compare(next, best) > 0)) best = next;
  }
  return best;
}

function compare(left: FileClaimSelection<FileClaim>, right: FileClaimSelection<FileClaim>): number {
  return (
    RANKS[left.by] - RANKS[right.by] ||
    left.strength - right.strength ||
    right.claim.pluginId.localeCompare(left.claim.pluginId)
  );
}

function selectionFor<Claim extends FileClaim>(
  claim: Claim,
  name: string,
  mediaType: string,
): FileClaimSelection<Claim> | null {
  let best: FileClaimSelection<Claim> | null = null;
  for (const written of claim.patterns) {
    const pattern = String(written ?? '')
      .trim()
      .toLowerCase();
    const by = matchOf(pattern, name, mediaType);
    if (!by) continue;
    const strength = by === 'suffix' ? pattern.length : 0;
    if (!best || strength > best.strength) best = { claim, pattern, by: claim.fallback ? 'fallback' : by, strength };
  }
  return best;
}

function matchOf(pattern: string, name: string, mediaType: string): keyof typeof RANKS | null {
  if (pattern.includes('/')) return pattern === mediaType ? 'media-type' : null;
  if (pattern === name) return 'name';
  return pattern.startsWith('.') && name.endsWith(pattern) ? 'suffix' : null;
}
