import type { BoundaryReport } from '#contracts/shared/boundary/index.ts';
import type { HostApi } from '#contracts/shared/channels/host-api.ts';
import {
  type DiagnosticEvent,
  diagnosticEventFromBoundaryReport,
  diagnosticEventFromFailure,
  type FailureInput,
  writeDiagnosticToConsole,
} from '#core/shared/diagnostics/diagnostic-event.ts';

/** For failure paths: neither throws, and neither is waited for. An owner id begins with "renderer:". */
export interface RendererDiagnostics {
  readonly recordRendererFailure: (failure: FailureInput) => void;
  readonly recordRendererBoundary: (ownerId: string, report: BoundaryReport) => void;
}

/** Records the window's failures in the host, for the support bundle. What the host doesn't take goes to the console. */
export function createRendererDiagnostics(host: Pick<HostApi, 'diagRecord' | 'homeDir'>): RendererDiagnostics {
  const context = { homeDir: host.homeDir };
  const record = async (build: () => DiagnosticEvent): Promise<void> => {
    const event = build();
    const answer = await Promise.try(() => host.diagRecord(event)).catch(() => null);
    if (!answer?.ok) writeDiagnosticToConsole(event);
  };
  const unrecorded = (error: unknown): void => console.error('[diagnostics] a failure could not be recorded:', error);
  return {
    recordRendererFailure: (failure) =>
      void record(() => diagnosticEventFromFailure({ context, ...failure })).catch(unrecorded),
    recordRendererBoundary: (ownerId, report) =>
      void record(() => diagnosticEventFromBoundaryReport(report, ownerId, context)).catch(unrecorded),
  };
}
