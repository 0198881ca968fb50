/**
 * The globs of activation events and subscription filters. They are not the search's globs: the separators around
 * "**" are real ones, so "**" between two of them stands for one folder at least, and there are no classes or escapes.
 */

export const PLUGIN_ACTIVATION_GLOB_LIMITS = Object.freeze({
  maxLength: 200,
  maxSegments: 16,
  /** These two bound the proof that one glob lies inside another. */
  maxTransitions: 100_000,
  maxStates: 4096,
});

const GLOB_SEGMENT_RE = /^[^\\\p{Cc}]+$/u;

export type GlobAtom =
  | { readonly kind: 'char'; readonly char: string }
  | { readonly kind: 'one' | 'star' | 'any' | 'sep' };

export function isPluginActivationGlob(value: unknown): value is string {
  if (typeof value !== 'string' || value.length > PLUGIN_ACTIVATION_GLOB_LIMITS.maxLength) return false;
  const segments = value.split('/');
  return segments.length <= PLUGIN_ACTIVATION_GLOB_LIMITS.maxSegments && segments.every(isGlobSegment);
}

function isGlobSegment(segment: string): boolean {
  if (segment === '**') return true;
  return GLOB_SEGMENT_RE.test(segment) && segment !== '.' && segment !== '..' && !segment.includes('**');
}

/** Matches a relative path with a set of states, so that no pattern takes longer than its length times the path's. */
export function pluginActivationGlobMatches(path: unknown, glob: unknown): boolean {
  if (typeof path !== 'string' || !isPluginActivationGlob(glob)) return false;
  const atoms = atomsOf(glob);
  let states = closure(atoms, [0]);
  for (const char of path) {
    states = step(atoms, states, char);
    if (states.size === 0) return false;
  }
  return states.has(atoms.length);
}

/** A state of the automaton is a position in this list; the position after its end accepts. */
export function atomsOf(pattern: string): GlobAtom[] {
  return pattern.split('/').flatMap((segment, index) => {
    const atoms: GlobAtom[] = segment === '**' ? [{ kind: 'any' }] : Array.from(segment, atomOf);
    return index === 0 ? atoms : [{ kind: 'sep' }, ...atoms];
  });
}

function atomOf(char: string): GlobAtom {
  if (char === '*') return { kind: 'star' };
  return char === '?' ? { kind: 'one' } : { kind: 'char', char };
}

/** The states with those that they reach without taking a character. */
export function closure(atoms: readonly GlobAtom[], states: Iterable<number>): Set<number> {
  const closed = new Set(states);
  for (const state of closed) {
    const kind = atoms[state]?.kind;
    if (kind === 'star' || kind === 'any') closed.add(state + 1);
  }
  return closed;
}

export function step(atoms: readonly GlobAtom[], states: Iterable<number>, char: string): Set<number> {
  const next: number[] = [];
  for (const state of states) {
    const atom = atoms[state];
    if (atom && takes(atom, char)) next.push(atom.kind === 'star' || atom.kind === 'any' ? state : state + 1);
  }
  return closure(atoms, next);
}

function takes(atom: GlobAtom, char: string): boolean {
  if (atom.kind === 'char') return atom.char === char;
  return atom.kind === 'any' || (atom.kind === 'sep') === (char === '/');
}
