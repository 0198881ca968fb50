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

/** Paths have few different characters, and globs few positions that are reached together. */
const MAX_REMEMBERED_STEPS = 10_000;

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

interface MatcherState {
  readonly positions: ReadonlySet<number>;
  readonly accepts: boolean;
  readonly next: Map<string, MatcherState>;
}

/** `pluginActivationGlobMatches` for many paths and one glob: it remembers every step that it has found. */
export function pluginActivationGlobMatcher(glob: string): (path: string) => boolean {
  const atoms = atomsOf(glob);
  const stateOf = (positions: ReadonlySet<number>): MatcherState => ({
    positions,
    accepts: positions.has(atoms.length),
    next: new Map(),
  });
  const start = closure(atoms, [0]);
  let known = new Map<string, MatcherState>();
  let first = stateOf(start);
  let remembered = 0;
  return (path) => {
    if (remembered > MAX_REMEMBERED_STEPS) {
      known = new Map();
      first = stateOf(start);
      remembered = 0;
    }
    let state = first;
    for (const char of path) {
      let next = state.next.get(char);
      if (!next) {
        const positions = step(atoms, state.positions, char);
        const key = [...positions].toSorted((left, right) => left - right).join();
        next = known.get(key) ?? stateOf(positions);
        known.set(key, next);
        state.next.set(char, next);
        remembered += 1;
      }
      if (next.positions.size === 0) return false;
      state = next;
    }
    return state.accepts;
  };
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
