import type { PluginScheduleDelivery } from '#contracts/plugin-api/schedules/deliveries.ts';
import type { PluginScheduleReport } from '#contracts/plugin-api/schedules/runs.ts';
import { systemClock, type CancelTimer, type Clock } from '#core/shared/lifecycle/clock.ts';

/** The host forgets a window that has not announced itself for a while. */
export const SCHEDULE_RENEWAL_MS = 30_000;

export interface ScheduleHost {
  /** The host itself knows the window's folders and project. */
  scheduleCandidacy(): unknown;
  onScheduleRun(listener: (run: PluginScheduleDelivery) => void): () => void;
  scheduleReport(report: PluginScheduleReport): unknown;
}

export interface ScheduleParticipant {
  run(delivery: PluginScheduleDelivery): Promise<PluginScheduleReport>;
}

/** Tells the host that this window can run schedules, and runs those it is handed. Answers how to stop. */
export function startScheduleParticipation(
  host: ScheduleHost,
  participant: () => ScheduleParticipant | undefined,
  clock: Clock = systemClock,
): () => void {
  // The next renewal announces again, and the host has its own deadline for a run that never reports.
  const attempt = (work: (schedules: ScheduleParticipant) => unknown): void => {
    const schedules = participant();
    if (schedules) Promise.try(() => work(schedules)).catch(() => undefined);
  };
  let cancelRenewal: CancelTimer;
  const announce = (): void => {
    cancelRenewal = clock.after(SCHEDULE_RENEWAL_MS, announce);
    attempt(() => host.scheduleCandidacy());
  };
  const unsubscribe = host.onScheduleRun((run) =>
    attempt(async (schedules) => host.scheduleReport(await schedules.run(run))),
  );
  announce();
  return () => {
    cancelRenewal();
    unsubscribe();
  };
}
