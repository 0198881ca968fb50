import { PLUGIN_CONTAINER_CAPACITY } from '#contracts/plugin-api/workers/container.ts';
import type {
  PluginContainerDomain,
  PluginContainerOpenRequest,
  PluginContainerPlacement,
  PluginContainerSession,
  PluginContainerSupervisorPorts,
  PluginContainerWorkbench,
  PluginLaneReservation,
} from './contract.ts';
import type { PluginContainerDomains } from './domains.ts';
import { releaseIdleContainer, releaseOldestIdleSession } from './idle-release.ts';
import { PluginContainerRssAdmission } from './memory-admission.ts';
import { PluginContainerLanePool, resolvePluginContainerPlacement } from './placement.ts';
import { assertPluginContainerPlacementCurrent, OpenRefusal, withContainerOpenTimeout } from './refusal.ts';
import { SUPERVISOR_STOPPED } from './retirements.ts';

interface Applicant {
  readonly placement: PluginContainerPlacement;
  readonly workbench: PluginContainerWorkbench;
  readonly pluginId?: string;
}

export interface PluginContainerAdmission {
  readonly domain: PluginContainerDomain;
  /** It was started for this admission. */
  readonly created: boolean;
}

/** Finds the place for an open or a prewarm, and makes room by releasing what is idle. One is decided at a time. */
export class PluginContainerAdmissions {
  readonly lanePool: PluginContainerLanePool;
  readonly #ports: PluginContainerSupervisorPorts;
  readonly #domains: PluginContainerDomains;
  readonly #memory: PluginContainerRssAdmission;
  #last: Promise<unknown> = Promise.resolve();
  #stopped = false;

  constructor(ports: PluginContainerSupervisorPorts, domains: PluginContainerDomains) {
    this.#ports = ports;
    this.#domains = domains;
    this.#memory = new PluginContainerRssAdmission(ports);
    this.lanePool = new PluginContainerLanePool(ports.runtimeBudget?.profile);
  }

  /** Answers a registered session that holds its lane grants, or throws and holds nothing. */
  reserve(request: PluginContainerOpenRequest, deadlineAt: number): Promise<PluginContainerSession> {
    return this.#inTurn(async () => {
      const lanes = await this.#reserveLanes(request);
      try {
        return await this.#place(request, deadlineAt, ({ domain }) => this.#domains.register(domain, request, lanes));
      } catch (error) {
        lanes.release();
        throw error;
      }
    });
  }

  prewarm(
    placement: PluginContainerPlacement,
    workbench: PluginContainerWorkbench,
    deadlineAt: number,
  ): Promise<PluginContainerAdmission> {
    return this.#inTurn(() => this.#place({ placement, workbench }, deadlineAt, (admission) => admission));
  }

  /** Refuses all from now on. Settles when those that were under way have ended. */
  stop(): Promise<unknown> {
    this.#stopped = true;
    return this.#last;
  }

  #inTurn<Value>(work: () => Promise<Value>): Promise<Value> {
    const turn = this.#last.then(work);
    this.#last = turn.catch(() => undefined);
    return turn;
  }

  #assertCurrent({ placement, workbench }: Applicant): void {
    if (this.#stopped) throw new Error(SUPERVISOR_STOPPED);
    assertPluginContainerPlacementCurrent(placement, workbench);
  }

  async #reserveLanes(request: PluginContainerOpenRequest): Promise<PluginLaneReservation> {
    this.#assertCurrent(request);
    const free = this.lanePool.reserve(true);
    if (free) return free;
    // Its answer doesn't decide: a window that says "idle" may let go of the session before the host ends it.
    await releaseOldestIdleSession(this.#domains.sessions.values(), this.#domains.capacityEvictionPorts());
    this.#assertCurrent(request);
    const freed = this.lanePool.reserve(true);
    if (freed) return freed;
    const limit = PLUGIN_CONTAINER_CAPACITY.mainWorkers;
    throw new OpenRefusal('capacityExceeded', `all ${limit} plugin sessions are in use and none is idle`);
  }

  /** `take` runs in the turn in which the domain is found, so that nothing can end it in between. */
  async #place<Value>(
    applicant: Applicant,
    deadlineAt: number,
    take: (admission: PluginContainerAdmission) => Value,
  ): Promise<Value> {
    const { placement, workbench, pluginId } = applicant;
    const { key, product } = resolvePluginContainerPlacement(placement, workbench.id);
    this.#assertCurrent(applicant);
    const live = this.#domains.live.get(key);
    if (live) return take({ domain: live, created: false });
    await this.#memory.admit({
      deadlineAt,
      assertCurrent: () => this.#assertCurrent(applicant),
      snapshot: () => this.#domains.snapshot(),
      release: (containerId) => this.#release(this.#domains.byId(containerId), applicant),
    });
    if (!product) await this.#freeSlot(applicant, deadlineAt);
    this.#assertCurrent(applicant);
    return take({ domain: this.#domains.start(key, product, workbench.id, placement, pluginId), created: true });
  }

  async #freeSlot(applicant: Applicant, deadlineAt: number): Promise<void> {
    const { clock } = this.#ports;
    const { live, retirements } = this.#domains;
    const limit = PLUGIN_CONTAINER_CAPACITY.unsignedContainers;
    const packages = (): PluginContainerDomain[] => [...live.values()].filter(({ product }) => !product);
    const full = (): OpenRefusal =>
      new OpenRefusal('capacityExceeded', `all ${limit} plugin containers are in use and none is idle`);
    for (const oldest of packages()) {
      if (packages().length < limit || (await this.#release(oldest, applicant))) break;
    }
    if (packages().length >= limit) throw full();
    // A process keeps its slot until it is really gone.
    while (retirements.physicalCount >= limit) {
      await withContainerOpenTimeout(clock, deadlineAt - clock.now(), retirements.nextStop(), full);
    }
  }

  /** Whether the domain is gone afterwards, whoever ended it. */
  async #release(domain: PluginContainerDomain | undefined, { placement, workbench }: Applicant): Promise<boolean> {
    const current = (): boolean => !this.#stopped && !workbench.isDestroyed() && placement.isCurrent();
    if (domain) await releaseIdleContainer(domain, { ...this.#domains.capacityEvictionPorts(), current });
    return domain?.gone ?? true;
  }
}
