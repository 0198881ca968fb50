/*
 * Keeps the live containers and their sessions, and carries out their start, registration and end.
 * `start` spawns a process and routes its loss and its messages back here; `register` enters a
 * session both in the common map and in its domain. An end can begin on either side: the last
 * session takes its container along, and a container stops all its sessions. These methods
 * therefore call each other, and the `ended` and `gone` flags, set before anything is released,
 * keep that from going round in circles.
 */
import { isPluginContainerLoaderToMain } from '#contracts/plugin-api/workers/container-messages.ts';
import { PLUGIN_CONTAINER_CODES, type PluginContainerCode } from '#contracts/plugin-api/workers/container.ts';
import {
  PLUGIN_CONTAINER_RELEASED_REASON,
  type PluginContainerDomain,
  type PluginContainerEnded,
  type PluginContainerIdentity,
  type PluginContainerOpenRequest,
  type PluginContainerPlacement,
  type PluginContainerRow,
  type PluginContainerSession,
  type PluginContainerSupervisorPorts,
  type PluginLaneReservation,
} from './contract.ts';
import {
  confirmContainerSessionIdle,
  containerSessionHolds,
  type PluginContainerEvictionPorts,
} from './idle-release.ts';
import { PLUGIN_CONTAINER_ERROR_LENGTH } from './limits.ts';
import { pluginContainerDomainKind, pluginContainerSpawnSpec } from './placement.ts';
import { PluginContainerProcessRetirements, PluginContainerTerminalPorts } from './retirements.ts';
import { answerPluginContainerCompute, postToLoader } from './sources.ts';

const LAST_SESSION = 'its last session ended';

/** The live containers and their sessions. Every end of either passes through here, once. */
export class PluginContainerDomains {
  /** By key, oldest first. */
  readonly live = new Map<string, PluginContainerDomain>();
  /**
   * By session ID, across all containers, in the order of registration.
   */
  readonly sessions = new Map<string, PluginContainerSession>();
  /**
   * Outlives `live`: a killed process has left the map but may still run, and admission waits here
   * for its stop.
   */
  readonly retirements = new PluginContainerProcessRetirements();
  readonly terminalPorts: PluginContainerTerminalPorts;
  readonly endedListeners = new Set<(ended: PluginContainerEnded) => void>();
  readonly #ports: PluginContainerSupervisorPorts;

  constructor(ports: PluginContainerSupervisorPorts) {
    this.#ports = ports;
    this.terminalPorts = new PluginContainerTerminalPorts(ports.clock);
  }

  /**
   * A search, since `live` is keyed by placement. A container that has ended is no longer found.
   */
  byId(containerId: string): PluginContainerDomain | undefined {
    return this.live.values().find((domain) => domain.containerId === containerId);
  }

  /**
   * `unresponsive` appears only when it is true, because spreading `undefined` or `false` adds no
   * key.
   */
  snapshot(): PluginContainerRow[] {
    return Array.from(this.live.values(), (domain) => ({
      ...identityOf(domain),
      coldStartMs: domain.coldStartMs,
      ...domain.process.facts(),
      sessions: Array.from(domain.sessions, (session) => ({
        sessionId: session.sessionId,
        pluginId: session.pluginId,
        windowId: session.request.workbench.id,
        holds: containerSessionHolds(session),
        ...(session.router?.unresponsive && { unresponsive: true as const }),
      })),
    }));
  }

  start(
    key: string,
    product: boolean,
    windowId: number,
    placement: PluginContainerPlacement,
    pluginId?: string,
  ): PluginContainerDomain {
    const ports = this.#ports;
    const containerId = ports.randomId();
    // Read before the spawn, so that the cold start includes it: started at 1,000 and ready at
    // 1,450 gives 450. If the clock was set back in between, the result is 0 and not negative.
    const startedAt = ports.clock.now();
    const spec = pluginContainerSpawnSpec(containerId, ports.partitionToken(key), product, placement, pluginId);
    const process = this.retirements.track(() => ports.spawn(spec), !product);
    // The callback uses `domain`, which is declared only further down. That works because promise
    // callbacks never run before the current code has finished.
    const ready = process.ready.then((pid) => {
      domain.pid = pid;
      domain.coldStartMs = Math.max(0, ports.clock.now() - startedAt);
      return pid;
    });
    // A page that never starts also says that it is gone.
    ready.catch(() => undefined);
    const domain: PluginContainerDomain = {
      key,
      containerId,
      product,
      windowId,
      process,
      ready,
      pid: null,
      coldStartMs: null,
      gone: false,
      sessions: new Set(),
      admissionCurrent: () => placement.isCurrent(),
    };
    // Entered before the listeners are attached, so that an end always finds the entry to delete
    // and can't be followed by a late insertion.
    this.live.set(key, domain);
    process.onGone((reason) => this.endDomain(domain, reason));
    process.onMessage((message) => this.#fromLoader(domain, message));
    return domain;
  }

  /**
   * Doesn't look at `domain.gone`, so the caller must register in the same turn in which it found
   * the domain.
   */
  register(
    domain: PluginContainerDomain,
    request: PluginContainerOpenRequest,
    laneReservation: PluginLaneReservation,
  ): PluginContainerSession {
    const session: PluginContainerSession = {
      sessionId: this.#ports.randomId(),
      pluginId: request.pluginId,
      openedAt: this.#ports.clock.now(),
      request,
      domain,
      laneReservation,
      cleanups: [],
      opening: true,
      ended: false,
      terminalReason: null,
      reportedHolds: null,
      challenge: null,
      opened: null,
      control: null,
      router: null,
    };
    this.sessions.set(session.sessionId, session);
    domain.sessions.add(session);
    return session;
  }

  /** Ends a session for a reason that its window learns. With a code, the reason is the whole text. */
  stop(session: PluginContainerSession, reason: string, code?: PluginContainerCode, tellLoader = true): void {
    if (session.ended) return;
    // `end` passes this on as the container's reason if this was the last session.
    session.terminalReason = reason;
    // Without a code, "its last session ended" becomes "The plugin container stopped: its last
    // session ended". The cut comes last, so the prefix counts towards the limit.
    const error = (code ? reason : `The plugin container stopped: ${reason}`).slice(0, PLUGIN_CONTAINER_ERROR_LENGTH);
    const gone = { type: 'gone', code: code ?? PLUGIN_CONTAINER_CODES.gone, error } as const;
    // Must come before `end`, which takes `control` from the session and closes it unless
    // `terminalPorts` has it by then.
    if (session.control) this.terminalPorts.publish(session.control, session.request.workbench.id, gone);
    this.end(session, tellLoader);
  }

  /** Releases all that a session has. Its container goes with the last one. */
  end(session: PluginContainerSession, tellLoader = true): void {
    if (session.ended) return;
    const { domain, sessionId, control, router, challenge, opened } = session;
    // The fields are copied out above and cleared before anything is released, so code that is
    // called back from here finds an ended session and can't release it twice.
    Object.assign(session, { ended: true, control: null, router: null, challenge: null, opened: null });
    this.sessions.delete(sessionId);
    domain.sessions.delete(session);
    // Not awaited, which keeps `end` synchronous; `retirements` follows the closing instead.
    this.retirements.trackWork(router?.close());
    session.laneReservation.release();
    // Both waiters get a "no": the session wasn't confirmed idle, and it didn't open.
    challenge?.resolve(false);
    opened?.(false);
    // `splice(0)` empties the list while handing it over, so no cleanup stays behind to be run
    // again.
    for (const cleanup of session.cleanups.splice(0)) cleanup();
    if (control && !this.terminalPorts.has(control)) control.close();
    // True when `endDomain` is the one that ends the session. The process is already killed then,
    // so there is no loader to tell.
    if (domain.gone) return;
    if (tellLoader) postToLoader(domain, { type: 'session-close', sessionId });
    if (domain.sessions.size > 0) return;
    // The plugin is named explicitly because the session has already left the set, from which the
    // default would give an empty list.
    this.endDomain(domain, session.terminalReason ?? LAST_SESSION, [session.pluginId]);
  }

  endDomain(
    domain: PluginContainerDomain,
    reason: string,
    plugins = Array.from(domain.sessions, ({ pluginId }) => pluginId),
  ): void {
    if (domain.gone) return;
    domain.gone = true;
    // The key is free before the sessions are told, so an open that follows starts a new container
    // and doesn't find this one.
    this.live.delete(domain.key);
    domain.process.kill();
    // Each stop deletes its session from this very set. A `Set` allows that during iteration and
    // still visits the rest.
    for (const session of domain.sessions) this.stop(session, reason);
    for (const listener of this.endedListeners) {
      try {
        listener({ ...identityOf(domain), plugins, reason });
      } catch {
        // The others must still hear of it.
      }
    }
  }

  /**
   * Answers whether a live container had this ID; a second call for the same one answers false.
   */
  kill(containerId: string, reason: string): boolean {
    const domain = this.byId(containerId);
    if (domain) this.endDomain(domain, reason);
    return domain !== undefined;
  }

  capacityEvictionPorts(): PluginContainerEvictionPorts {
    // The router's activity and the holds are separate signs of use, and either one keeps the
    // session.
    const idle = (session: PluginContainerSession): boolean =>
      !session.ended && !session.router?.active && containerSessionHolds(session).length === 0;
    return {
      idle,
      // Gets the same `idle` test, so that the confirmation and the first choice go by one rule.
      confirm: (session) => confirmContainerSessionIdle(session, this.#ports, idle),
      kill: (containerId) => this.kill(containerId, PLUGIN_CONTAINER_RELEASED_REASON),
      end: (session) => this.stop(session, PLUGIN_CONTAINER_RELEASED_REASON),
    };
  }

  #fromLoader(domain: PluginContainerDomain, message: unknown): void {
    // Messages can still arrive after the kill and must not touch anything any more.
    if (domain.gone) return;
    // An invalid frame can't be pinned on one session, so the whole container ends.
    if (!isPluginContainerLoaderToMain(message)) {
      return this.endDomain(domain, 'the plugin container sent an invalid frame');
    }
    if (message.type === 'loader-ready') return;
    const session = this.sessions.get(message.sessionId);
    // Drops messages for sessions that have ended, and keeps a loader from acting on a session of
    // another container.
    if (session?.domain !== domain) return;
    // Both stops below pass false for `tellLoader`, since the news came from the loader itself.
    if (message.type === 'session-opened') session.opened?.(true);
    else if (message.type === 'compute-request') void answerPluginContainerCompute(session, message);
    else if (message.code === 'closed') this.stop(session, session.terminalReason ?? LAST_SESSION, undefined, false);
    // A window's ports have no close event, and the loader's "fault" may have been overtaken by this.
    else this.stop(session, `the loader ended the session (${message.code})`, message.code, false);
  }
}

/**
 * Copies the values of the moment, so a report made before the container was ready keeps a `pid`
 * of `null`.
 */
function identityOf(domain: PluginContainerDomain): PluginContainerIdentity {
  const { containerId, windowId, pid } = domain;
  return { containerId, domain: pluginContainerDomainKind(domain), windowId, pid };
}
