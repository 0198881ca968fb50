import type { PluginUpdateWorkOrigin, PluginUpdateWorkSurface } from '#contracts/plugin-api/updates/work.ts';
import type { HostApi } from '#contracts/shared/channels/host-api.ts';
import type { PluginPrincipal } from '#contracts/shared/channels/principal.ts';

/** Tells the host that a plugin got something done, which is what proves an update. A lost report costs nothing. */
export function workReporter(
  api: Pick<HostApi, 'reportPluginWorkSucceeded'>,
  principal: PluginPrincipal,
): (surface: PluginUpdateWorkSurface, origin: PluginUpdateWorkOrigin) => void {
  return (surface, origin) =>
    void Promise.try(() => api.reportPluginWorkSucceeded(principal, surface, origin)).catch(() => undefined);
}
