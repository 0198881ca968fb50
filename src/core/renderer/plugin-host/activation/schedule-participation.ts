import { systemClock, type CancelTimer, type Clock } from '#core/shared/lifecycle/clock.ts';

/** The host forgets a window that has not announced itself for a while. */
export const SCHEDULE_RENEWAL_MS = 30_000;

export interface ScheduleHost<Roots, Descriptor, Report> {
  scheduleCandidacy(roots: Roots): unknown;
  onScheduleRun(listener: (run: { pluginId: string; token: string; descriptor: Descriptor }) => void): () => void;
  scheduleReport(report: Report): unknown;
}

export interface ScheduleParticipant<Roots, Descriptor, Report> {
  candidacy(): { readonly roots: Roots };
  run(pluginId: string, token: string, descriptor: Descriptor): Promise<Report>;
}

/** Tells the host for which roots this window can run schedules, and runs those it is handed. Answers how to stop. */
export function startScheduleParticipation<Roots, Descriptor, Report>(
  host: ScheduleHost<Roots, Descriptor, Report>,
  plugins: () => { readonly schedules?: ScheduleParticipant<Roots, Descriptor, Report> } | null | undefined,
  clock: Clock = systemClock,
): () => void {
  // The next renewal announces again, and the host has its own deadline for a run that never reports.
  const attempt = (work: (schedules: ScheduleParticipant<Roots, Descriptor, Report>) => unknown): void => {
    const schedules = plugins()?.schedules;
    if (schedules) Promise.try(() => work(schedules)).catch(() => undefined);
  };
  let cancelRenewal: CancelTimer;
  const announce = (): void => {
    cancelRenewal = clock.after(SCHEDULE_RENEWAL_MS, announce);
    attempt((schedules) => host.scheduleCandidacy(schedules.candidacy().roots));
  };
  const unsubscribe = host.onScheduleRun(({ pluginId, token, descriptor }) =>
    attempt(async (schedules) => host.scheduleReport(await schedules.run(pluginId, token, descriptor))),
  );
  announce();
  return () => {
    cancelRenewal();
    unsubscribe();
  };
}
