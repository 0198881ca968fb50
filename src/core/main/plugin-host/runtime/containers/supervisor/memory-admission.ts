/*
 * Holds back a new container until the memory of the running ones is known and below budget. A
 * fresh snapshot is assessed on each round: pressure is relieved by releasing one idle container
 * and measuring again, while a missing reading is waited out until the deadline. The caller
 * supplies the snapshot, the release and the check that its admission is still current. That check
 * runs again after each wait, since things may have changed meanwhile.
 */
import type { ProcessMetrics } from '#contracts/shared/shell/index.ts';
import { delay } from '#core/shared/lifecycle/clock.ts';
import type { PluginContainerRow, PluginContainerSupervisorPorts } from './contract.ts';
import { OpenRefusal } from './refusal.ts';

type Container = Pick<PluginContainerRow, 'containerId' | 'domain' | 'pid'>;

export interface PluginContainerRssAssessment {
  /** The containers at or above their soft threshold. */
  readonly pressure: readonly string[];
  /** The started containers without a usable reading. */
  readonly unavailable: readonly string[];
  readonly measuredMiB: number;
  readonly launching: number;
}

export interface PluginContainerRssEnds {
  readonly deadlineAt: number;
  assertCurrent(): void;
  snapshot(): readonly Container[];
  /** Whether the container was idle and has been released. */
  release(containerId: string): Promise<boolean>;
}

/** Lets no further container start while a running one is above its memory budget, or can't be measured. */
export class PluginContainerRssAdmission {
  readonly #ports: Pick<PluginContainerSupervisorPorts, 'metrics' | 'profile' | 'clock'>;

  constructor(ports: Pick<PluginContainerSupervisorPorts, 'metrics' | 'profile' | 'clock'>) {
    this.#ports = ports;
  }

  assess(containers: readonly Container[]): PluginContainerRssAssessment {
    const started = containers.filter(({ pid }) => pid !== null);
    // Grouped rather than mapped, so that a pid with two rows can be told from one with a single
    // row.
    const rows = Map.groupBy(started.length > 0 ? this.#metrics() : [], ({ pid }): number | null => pid);
    const pressure: string[] = [];
    const unavailable: string[] = [];
    let measuredMiB = 0;
    for (const { containerId, domain, pid } of started) {
      const [row, another] = rows.get(pid) ?? [];
      // Two rows for one pid are as useless as none: both become NaN and land in the unavailable
      // list. A single row of 20480 KiB gives 20 MiB.
      const memoryMiB = row && !another ? row.workingSetKiB / 1024 : NaN;
      if (!Number.isFinite(memoryMiB) || memoryMiB <= 0) {
        unavailable.push(containerId);
        continue;
      }
      measuredMiB += memoryMiB;
      if (memoryMiB >= this.#ports.profile.domains[domain].memorySoftMiB) pressure.push(containerId);
    }
    return { pressure, unavailable, measuredMiB, launching: containers.length - started.length };
  }

  async admit(ends: PluginContainerRssEnds): Promise<void> {
    const { clock, profile } = this.#ports;
    for (;;) {
      ends.assertCurrent();
      const { pressure, unavailable } = this.assess(ends.snapshot());
      // Pressure goes first, even when other readings are missing. After a release the loop
      // measures anew, as further containers may still be over.
      if (pressure.length > 0) {
        await this.#relieve(pressure, ends);
        continue;
      }
      if (unavailable.length === 0) return;
      const leftMs = ends.deadlineAt - clock.now();
      // Doesn't sleep past the deadline: with 300 ms left and a longer sample interval it waits
      // 300 ms.
      if (leftMs > 0) await delay(clock, Math.min(leftMs, profile.sampleIntervalMs));
      ends.assertCurrent();
      if (clock.now() >= ends.deadlineAt) {
        throw new OpenRefusal(
          'capacityExceeded',
          'plugin container RSS is unavailable within the existing readiness deadline',
        );
      }
    }
  }

  async #relieve(pressure: readonly string[], ends: PluginContainerRssEnds): Promise<void> {
    for (const containerId of pressure) {
      const released = await ends.release(containerId);
      ends.assertCurrent();
      if (released) return;
    }
    throw new OpenRefusal(
      'capacityExceeded',
      'plugin container RSS is above its OS memory budget and no pressured domain is idle',
    );
  }

  #metrics(): readonly ProcessMetrics[] {
    try {
      return this.#ports.metrics();
    } catch {
      // A failed reading leaves the started containers unavailable, so admission waits instead of
      // failing at once.
      return [];
    }
  }
}
