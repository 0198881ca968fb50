/*
 * Opens plugin sessions in containers, prewarms containers without a session, and ends either on
 * request. The domains object holds the live containers and sessions; the admissions object
 * decides what a request may take, and both work on the same domains. An open reserves a session,
 * reads its source, waits for the process, proves that process separate and then opens the
 * session. A prewarm follows the same path up to the proof. Placement is checked again after
 * waits, because the window or the package may have changed meanwhile. Errors thrown on the way
 * become refusal answers.
 */
import { isWholeNumber } from '#contracts/plugin-api/workers/argument-primitives/primitives.ts';
import type {
  PluginContainerOpenAnswer,
  PluginContainerUsage,
} from '#contracts/plugin-api/workers/container-reports.ts';
import { PLUGIN_CONTAINER_CODES, PLUGIN_CONTAINER_LATE } from '#contracts/plugin-api/workers/container.ts';
import { latestPluginDeadline } from '#contracts/plugin-api/workers/lanes/call-flights.ts';
import { PluginContainerAdmissions, type PluginContainerAdmission } from './admissions.ts';
import type {
  PluginContainerDomain,
  PluginContainerEnded,
  PluginContainerOpenRequest,
  PluginContainerPlacement,
  PluginContainerPrewarmAnswer,
  PluginContainerRow,
  PluginContainerSession,
  PluginContainerSupervisorPorts,
  PluginContainerWorkbench,
} from './contract.ts';
import { PluginContainerDomains } from './domains.ts';
import { replaceContainerSessionHolds } from './idle-release.ts';
import { PLUGIN_CONTAINER_READY_TIMEOUT_MS } from './limits.ts';
import { pluginContainerDomainKind } from './placement.ts';
import {
  assertPluginContainerPlacementCurrent,
  containerRefusal,
  OpenRefusal,
  withContainerOpenTimeout,
} from './refusal.ts';
import { openPluginContainerSession } from './session-opening.ts';

/** The host's one owner of plugin containers: it opens sessions in them for windows, and ends them. */
export class PluginContainerSupervisor {
  readonly #ports: PluginContainerSupervisorPorts;
  readonly #readyTimeoutMs: number;
  readonly #domains: PluginContainerDomains;
  readonly #admissions: PluginContainerAdmissions;
  /**
   * Tail of the prewarm queue. It starts resolved, so the first prewarm has no predecessor to wait
   * for.
   */
  #lastPrewarm: Promise<unknown> = Promise.resolve();

  constructor(ports: PluginContainerSupervisorPorts) {
    this.#ports = ports;
    this.#readyTimeoutMs = ports.readyTimeoutMs ?? PLUGIN_CONTAINER_READY_TIMEOUT_MS;
    this.#domains = new PluginContainerDomains(ports);
    this.#admissions = new PluginContainerAdmissions(ports, this.#domains);
  }

  get grantedBytes(): number {
    return this.#admissions.lanePool.grantedBytes;
  }

  /** Never rejects. A refusal has released whatever it took. */
  async open(request: PluginContainerOpenRequest): Promise<PluginContainerOpenAnswer> {
    const { placement, workbench } = request;
    let session: PluginContainerSession | undefined;
    try {
      if (workbench.isDestroyed()) throw new OpenRefusal('unavailable', 'the window is gone');
      // The reservation gets a point in time, not a span: at clock 5000 with a timeout of 10000 it
      // may wait until 15000. The later wait for the process counts its own full span.
      session = await this.#admissions.reserve(request, this.#ports.clock.now() + this.#readyTimeoutMs);
      const { sessionId, domain, laneReservation } = session;
      const source = await request.readSource();
      // Stands before the test of the source, so that an outdated placement is refused as such and
      // not as a missing entry file.
      assertPluginContainerPlacementCurrent(placement, workbench);
      if (!source) throw new OpenRefusal('sourceRefused', 'the package entry file is missing');
      const pid = await this.#ready(domain, this.#readyTimeoutMs, PLUGIN_CONTAINER_LATE.start);
      // A session can be ended during the wait while its container lives on, as `closePlugin`
      // does, so a ready process alone does not prove that the session may still open.
      if (session.ended) throw new OpenRefusal('gone', 'the container is gone');
      assertPluginContainerPlacementCurrent(placement, workbench);
      // Needs the pid that `#ready` waited for, and must precede the next step, which hands the
      // plugin's source over.
      this.#proveIsolation(domain, workbench);
      await openPluginContainerSession(session, source, this.#domains, this.#ports);
      const grants = laneReservation.projectionGrants ?? laneReservation.grants;
      const { containerId } = domain;
      return { ok: true, sessionId, containerId, pid, domain: pluginContainerDomainKind(domain), grants };
    } catch (error) {
      // If the reservation itself failed, `session` is still undefined and there is nothing here
      // to end.
      if (session) this.#domains.end(session);
      return containerRefusal(error);
    }
  }

  /**
   * Starts and proves an empty container, which the package's next open in this window finds. Never rejects. Nobody
   * waits for it, so it would only slow down a container that is starting: it begins once there is none.
   */
  prewarm(
    placement: PluginContainerPlacement,
    workbench: PluginContainerWorkbench,
  ): Promise<PluginContainerPrewarmAnswer> {
    // The body must not reject: a rejected turn would pass its error to the prewarms queued behind
    // it without running them.
    const turn = this.#lastPrewarm.then(async () => {
      // `allSettled` lets the queue go on when a container fails to start. The list is taken once,
      // so containers added during this wait are not waited for.
      await Promise.allSettled(Array.from(this.#domains.live.values(), ({ ready }) => ready));
      return this.#prewarm(placement, workbench);
    });
    this.#lastPrewarm = turn;
    return turn;
  }

  /** A window's report on a session of one of its plugins. Answers whether it was taken. */
  reportHolds(windowId: number, pluginId: string, sessionId: string, generation: string, holds: unknown): boolean {
    // An unknown session yields undefined, which matches no plugin id, so the answer is false. The
    // id must match before the holds are touched, so a report cannot change another plugin's
    // session.
    const session = this.#domains.sessions.get(sessionId);
    return session?.pluginId === pluginId && replaceContainerSessionHolds(session, windowId, generation, holds);
  }

  closeWorkbench(windowId: number): void {
    for (const domain of this.#domainsOf(windowId)) this.#domains.endDomain(domain, 'the window closed');
    this.#domains.terminalPorts.closeWindow(windowId);
  }

  /**
   * Works in two passes. The first stops the plugin's sessions and leaves those of other plugins
   * running. The second reads the live containers afresh and ends the ones that hold no session
   * and are no longer admitted, such as a prewarmed one whose package lost its authority.
   */
  closePlugin(windowId: number, pluginId: string): void {
    for (const session of this.#domainsOf(windowId).flatMap(({ sessions }) => [...sessions])) {
      if (session.pluginId !== pluginId) continue;
      this.#domains.stop(session, 'the plugin authority was revoked', PLUGIN_CONTAINER_CODES.revoked);
    }
    for (const domain of this.#domainsOf(windowId)) {
      if (domain.sessions.size > 0 || isStillAdmitted(domain)) continue;
      this.#domains.endDomain(domain, 'the prewarmed package authority was revoked');
    }
  }

  /** Whether a live container was ended. */
  kill(containerId: string, reason: string): boolean {
    return this.#domains.kill(containerId, reason);
  }

  ping(containerId: string): Promise<void> | undefined {
    return this.#domains.byId(containerId)?.process.ping();
  }

  /** The latest deadline of the calls in flight in a container, in either direction. */
  deadlineAt(containerId: string): number | null {
    // An unknown container counts as one without sessions, and a session that has no router yet
    // adds no deadline.
    const sessions = this.#domains.byId(containerId)?.sessions ?? [];
    return latestPluginDeadline(...Array.from(sessions, ({ router }) => router?.livenessDeadlineAt));
  }

  snapshot(): readonly PluginContainerRow[] {
    return this.#domains.snapshot();
  }

  usage(): PluginContainerUsage {
    return { mainWorkers: this.#domains.sessions.size, unsignedContainers: this.#domains.retirements.physicalCount };
  }

  /** Answers how to stop listening. */
  onEnded(listener: (ended: PluginContainerEnded) => void): () => void {
    this.#domains.endedListeners.add(listener);
    return () => void this.#domains.endedListeners.delete(listener);
  }

  /** Settles when every process is gone. Rejects with all clean-ups that failed, also earlier ones. */
  dispose(): Promise<void> {
    // Admissions stop before the live containers are ended, so that the shutdown does not race
    // with new ones. The other clean-ups are passed as functions, so a throw in one arises inside
    // `join` and not here, where it would keep the rest from being handed over.
    const drained = this.#admissions.stop();
    const domains = this.#domains;
    return domains.retirements.join([
      () => this.#ports.runtimeBudget?.dispose(),
      () => domains.live.forEach((domain) => domains.endDomain(domain, 'the application closed')),
      () => domains.terminalPorts.dispose(),
      () => drained,
    ]);
  }

  async #prewarm(
    placement: PluginContainerPlacement,
    workbench: PluginContainerWorkbench,
  ): Promise<PluginContainerPrewarmAnswer> {
    const { clock } = this.#ports;
    // One deadline covers the whole prewarm. With a timeout of 10000, an admission that took 4000
    // leaves 6000 for the process to get ready.
    const deadlineAt = clock.now() + this.#readyTimeoutMs;
    let admission: PluginContainerAdmission | undefined;
    // Runs before the admission and after both waits. Until there is an admission the last test is
    // skipped; reaching the deadline exactly already counts as expired.
    const assertCurrent = (): void => {
      assertPluginContainerPlacementCurrent(placement, workbench);
      if (clock.now() >= deadlineAt) throw new OpenRefusal('unavailable', 'the container prewarm deadline expired');
      if (admission?.domain.gone) throw new OpenRefusal('unavailable', 'the prewarmed container ended');
    };
    try {
      assertCurrent();
      admission = await this.#admissions.prewarm(placement, workbench, deadlineAt);
      const { domain } = admission;
      assertCurrent();
      const pid = await this.#ready(domain, deadlineAt - clock.now(), 'the prewarmed container did not answer');
      assertCurrent();
      this.#proveIsolation(domain, workbench);
      return { ok: true, containerId: domain.containerId, pid };
    } catch (error) {
      // Ends just a container that this call created and that is still empty. An open may have put
      // a session into it during the wait, and a container that was found already there is not
      // this call's to end.
      if (admission?.created && admission.domain.sessions.size === 0) {
        this.#domains.endDomain(admission.domain, 'the empty container prewarm was refused');
      }
      return containerRefusal(error);
    }
  }

  #domainsOf(windowId: number): PluginContainerDomain[] {
    return [...this.#domains.live.values()].filter((domain) => domain.windowId === windowId);
  }

  async #ready(domain: PluginContainerDomain, timeoutMs: number, late: string): Promise<number> {
    const started = domain.ready.catch((error: unknown) => {
      // The host ended it, or it ended by itself: either way it is no failure of the open.
      throw domain.gone && error instanceof Error ? new OpenRefusal('gone', error.message) : error;
    });
    // Also waits for the window to be identified, since the isolation proof compares against the
    // window's pid. Without that port the entry is undefined, which `Promise.all` takes as
    // settled. A failure of either one ends the wait.
    const both = Promise.all([started, this.#ports.identifyWindow?.(domain.windowId)]);
    const refusal = (): OpenRefusal => new OpenRefusal('unavailable', late);
    const [pid] = await withContainerOpenTimeout(this.#ports.clock, timeoutMs, both, refusal);
    return pid;
  }

  /**
   * Compares with the host's pids and the live containers of all windows, not just this one. A
   * failed proof ends the whole container, because its other sessions would share the same
   * process. A throw from `inspect` reaches the caller's catch.
   */
  #proveIsolation(domain: PluginContainerDomain, workbench: PluginContainerWorkbench): void {
    const others = [...this.#domains.live.values()].flatMap((other) => (other === domain ? [] : [other.pid]));
    if (pluginContainerPidIsSeparate(domain.pid, workbench.pid(), [...(this.#ports.hostPids?.() ?? []), ...others])) {
      return domain.process.inspect?.();
    }
    this.#domains.endDomain(domain, 'the container process is not proven separate');
    throw new OpenRefusal('isolationUnproven', 'the plugin container did not get a renderer process of its own');
  }
}

/**
 * Pid 40 with window 12 and others 7 and null passes; it fails if the window is 40 too or if 40 is
 * among the others. A missing pid on either side counts as not proven.
 */
export function pluginContainerPidIsSeparate(
  pid: number | null,
  windowPid: number | null,
  others: readonly (number | null)[],
): boolean {
  return isWholeNumber(pid, 1) && isWholeNumber(windowPid, 1) && pid !== windowPid && !others.includes(pid);
}

/**
 * A check that throws counts as not admitted, so `closePlugin` can go on to the remaining
 * containers.
 */
function isStillAdmitted(domain: PluginContainerDomain): boolean {
  try {
    return domain.admissionCurrent();
  } catch {
    return false;
  }
}
