/*
 * Remembers which resource scopes are live when the watch starts, and later reports as leaks the
 * live ones that were not among them.
 */
import { liveResourceScopes } from '../resource-scope.ts';
import type { LeakWatch } from './leaks.ts';

export function watchScopes(): LeakWatch {
  const before = new Set(liveResourceScopes());
  return {
    leaks: () =>
      liveResourceScopes()
        .filter((scope) => !before.has(scope))
        .map((scope) => ({
          what: `resource scope '${scope.ownerId}', ${scope.state}`,
          origin: `    ${JSON.stringify(scope.diagnostics())}`,
        })),
    stop: () => undefined,
  };
}
