/*
 * Gives one plugin its way to the host's diagnostics, passing the same principal with each call.
 * An event that the plugin emits is reported back as an error when the host drops it, while a
 * boundary report is sent without waiting and its failure is swallowed.
 */
import { membersOf } from '#contracts/plugin-api/workers/argument-primitives/primitives.ts';
import type { BoundaryReport } from '#contracts/shared/boundary/report.ts';
import type { HostApi } from '#contracts/shared/channels/host-api.ts';
import type { PluginPrincipal } from '#contracts/shared/channels/principal.ts';
import { diagnosticEventFromBoundaryReport } from '#core/shared/diagnostics/diagnostic-event.ts';
import { endQuietly } from './contract.ts';

export function createDiagFacade(api: HostApi, pluginId: string, principal: PluginPrincipal) {
  return {
    async emit(event: unknown): Promise<void> {
      const answer = await api.diagEmit(event, principal);
      if (answer.ok) return;
      // The reason is put both in the message and in `code`, so a caller can branch on it without
      // parsing text.
      const code = String(membersOf(answer)['reason']);
      throw Object.assign(new Error(`diag event dropped: ${code}`), { code });
    },
    snapshot: () => api.diagSnapshot(principal),
    /** Never fails: the failure that it records matters more than its record. */
    recordBoundary(report: BoundaryReport): void {
      // The event is built inside the callback, so that an error thrown while converting the
      // report is swallowed too, not just a rejected send.
      void endQuietly(() => {
        const event = diagnosticEventFromBoundaryReport(report, `renderer:plugin:${pluginId}`, {
          homeDir: api.homeDir,
        });
        return api.diagRecord(event, principal);
      });
    },
  };
}
