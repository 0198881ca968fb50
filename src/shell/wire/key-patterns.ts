import type { KeyInput, KeyPattern, Modifier } from '#contracts/shared/shell/index.ts';

/** Whether a key press is among those that a page never gets. */
export function isStoppedKey(patterns: readonly KeyPattern[], input: KeyInput): boolean {
  const isHeld = (group: readonly Modifier[]): boolean => group.some((modifier) => input[modifier]);
  return patterns.some(
    ({ key, held = [] }) => key.toLowerCase() === input.key.toLowerCase() && held.every((group) => isHeld(group)),
  );
}
