export const PROBE_TIMEOUT_MS = 10_000;

/** The one candidate that is held. With several, nobody can tell which is meant. */
export function onlyHeld(
  candidates: readonly string[],
  isHeld: (path: string, index: number) => boolean,
): string | null {
  const held = candidates.filter(isHeld);
  return held.length === 1 ? held[0]! : null;
}
