import type { HostApi } from '#contracts/shared/channels/host-api.ts';
import { adaptHostApiBoundary } from './boundary.ts';

interface HostGlobals {
  __vornClaim?: () => HostApi | null;
  /** In automated runs only. */
  vorn?: HostApi;
}

let claimed: HostApi | null = null;

/**
 * The page's one host API object. For the composition of the page alone, which hands each part of
 * the workbench the functions that it needs.
 */
export function claimHostApi(): HostApi {
  if (claimed !== null) return claimed;
  const globals = globalThis as HostGlobals;
  const hostApi = globals.__vornClaim?.();
  if (hostApi) {
    claimed = adaptHostApiBoundary(hostApi);
    Reflect.deleteProperty(globals, '__vornClaim');
    return claimed;
  }
  if (globals.vorn) return globals.vorn;
  throw new Error('vorn: the privileged API is unavailable — preload did not run, or it was already claimed');
}
