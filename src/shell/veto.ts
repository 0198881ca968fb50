import type { Veto } from '#contracts/shared/shell/index.ts';

/** Answers false when anyone who was told forbade it. */
export function askVeto(tell: (veto: Veto) => void): boolean {
  let allowed = true;
  tell({
    preventDefault: () => {
      allowed = false;
    },
  });
  return allowed;
}
