/** One stream for each project that a window wants served, and the calls that came by it. */
import { randomBytes } from 'node:crypto';
import type { PluginSidecarClassificationRow } from '#contracts/plugin-api/sidecars/classification.ts';
import { settledWithin } from '#core/shared/lifecycle/settle-all.ts';
import { gatewayCredentialTable } from '../credentials/credential-table.ts';
import type { ProjectCredentialSet } from '../credentials/token-record.ts';
import { gatewayFailure, jsonBytes, projectNotOpen, resultTooLarge } from '../failure.ts';
import type { ReportGateway } from '../launch/child-stop.ts';
import { RECONNECT_MS } from '../limits.ts';
import { isSameTarget, type RelaySession, type RelayTarget } from '../relay/contract.ts';
import { postJson } from '../relay/requests.ts';
import {
  classifyRelayEvent,
  connectMachineGatewayRelay,
  postRelayResult,
  publishRelayTools,
  type RelayEvent,
} from '../relay/stream.ts';
import { EMPTY_TOOL_SNAPSHOT, type GatewayToolSnapshot } from '../tool-snapshot.ts';
import type { GatewayWindows } from './windows.ts';

export interface GatewayRelayPorts {
  readonly windows: GatewayWindows;
  /** The gateway to which relays lead now. */
  readonly target: () => RelayTarget | null;
  readonly classification: (target: RelayTarget) => readonly PluginSidecarClassificationRow[];
  /**
   * Null makes the opening of the relay fail, and it is tried again later.
   */
  readonly ensureCredentials: (projectKey: string) => Promise<ProjectCredentialSet | null>;
  readonly report: ReportGateway;
  /** Synchronises again after a while. */
  readonly later: () => void;
}

/** The project's key, and one more for the time without a project. */
const keyOf = (project: string | null): string => project ?? '';

/** A relay that is to end has this long to take its tools back. */
const RETIRE_MS = 1000;

/**
 * Also used for the routes of single attempts, which pass their own key as the project. The
 * session starts neither open nor closed: it carries calls only once its stream is connected.
 */
export function createRelaySession(key: string, project: string | null, target: RelayTarget): RelaySession {
  return {
    key,
    project,
    relayId: randomBytes(16).toString('hex'),
    target,
    request: null,
    open: false,
    closed: false,
    reconnect: null,
    calls: new Map(),
    publishing: Promise.resolve(),
  };
}

export class GatewayRelays {
  readonly #ports: GatewayRelayPorts;
  /**
   * One session at most for each key. It is entered before its stream opens, so its presence alone
   * doesn't mean that it serves.
   */
  readonly #sessions = new Map<string, RelaySession>();
  readonly #opening = new Map<string, Promise<void>>();
  /**
   * Kept apart from the sessions, so the tools outlive a lost stream and are published again by
   * the next one.
   */
  readonly #snapshots = new Map<string, GatewayToolSnapshot>();

  constructor(ports: GatewayRelayPorts) {
    this.#ports = ports;
  }

  /** Brings the streams to the windows' projects and to the present gateway. */
  async sync(): Promise<void> {
    const { windows, target } = this.#ports;
    // Asked twice for each session, before and after its tools are taken back, since the windows
    // and the gateway can change during that wait. A session that is wanted again by then isn't
    // closed.
    const isWanted = ({ key, target: own }: RelaySession): boolean =>
      isSameTarget(own, target()) && windows.active().some(({ project }) => keyOf(project) === key);
    const retired = [...this.#sessions.values()].filter((session) => !isWanted(session));
    await Promise.all(
      retired.map(async (session) => {
        await settledWithin(publishRelayTools(session, EMPTY_TOOL_SNAPSHOT), RETIRE_MS);
        if (!isWanted(session)) this.close(session);
      }),
    );
    // Read after the waits above, so new streams lead to the gateway of this moment.
    const current = target();
    if (current) {
      for (const { project } of windows.active()) {
        const key = keyOf(project);
        // Several windows can want the same project. The first one begins the stream, and the
        // others find its key taken.
        if (!this.#opening.has(key) && !this.#sessions.has(key)) this.#begin(key, project, current);
      }
    }
    this.refreshServing();
    // Includes openings that an earlier run began. `#open` deals with its own failures, so a relay
    // that can't be opened doesn't make this reject.
    await Promise.all(this.#opening.values());
  }

  /**
   * A window serves if it wants to, is the one chosen for its project and the project's stream is
   * open. Only windows for which this has changed are told, so it can be called after every step.
   */
  refreshServing(): void {
    const { windows } = this.#ports;
    for (const consumer of windows.all()) {
      const isServing =
        consumer.desired &&
        windows.servingFor(consumer.project) === consumer &&
        this.#sessions.get(keyOf(consumer.project))?.open === true;
      if (consumer.serving === isServing) continue;
      consumer.serving = isServing;
      windows.changed(consumer);
    }
  }

  /**
   * Can be called more than once. `closed` is set first, so that a `lost` caused by destroying the
   * request starts no reconnection.
   */
  close(session: RelaySession): void {
    if (session.closed) return;
    session.closed = true;
    session.open = false;
    if (session.reconnect) clearTimeout(session.reconnect);
    session.reconnect = null;
    session.request?.destroy();
    session.request = null;
    this.#cancelCalls(session);
    // By now a newer session may stand under the same key, and that one must stay.
    if (this.#sessions.get(session.key) === session) this.#sessions.delete(session.key);
    this.refreshServing();
  }

  closeAll(isMeant: (target: RelayTarget) => boolean = () => true): void {
    for (const session of this.#sessions.values()) if (isMeant(session.target)) this.close(session);
  }

  dropSnapshot(project: string | null): void {
    this.#snapshots.delete(keyOf(project));
  }

  async publishTools(project: string | null, snapshot: GatewayToolSnapshot): Promise<boolean> {
    const key = keyOf(project);
    // Kept even when no stream is open. The answer is false then, but `#connect` publishes the
    // tools as soon as there is one.
    this.#snapshots.set(key, snapshot);
    const session = this.#sessions.get(key);
    return session?.open === true && (await publishRelayTools(session, snapshot));
  }

  /** Answers every call that the window has. */
  failCalls(windowId: string, response: object): void {
    for (const session of this.#sessions.values())
      for (const [id, owner] of session.calls) if (owner === windowId) void this.#answer(session, id, response);
  }

  /** Null when that window has no such call. */
  async result(windowId: string, id: string, response: unknown): Promise<boolean | null> {
    // The call must belong to this very window, or an answer could end a call that another window
    // is working on.
    const session = [...this.#sessions.values()].find(({ calls }) => calls.get(id) === windowId);
    if (!session) return null;
    const isTooLarge = jsonBytes(response) > session.target.binding.asset.bounds.resultBytes;
    return await this.#answer(session, id, isTooLarge ? resultTooLarge() : (response ?? null));
  }

  #begin(key: string, project: string | null, target: RelayTarget): void {
    const session = createRelaySession(key, project, target);
    // Entered before `#open` starts, so a `sync` that runs meanwhile doesn't begin a second stream
    // for the key.
    this.#sessions.set(key, session);
    const opening = this.#open(session).finally(() => {
      // A later opening may have taken the key since, and its entry isn't this one's to remove.
      if (this.#opening.get(key) === opening) this.#opening.delete(key);
      this.refreshServing();
    });
    this.#opening.set(key, opening);
  }

  async #open(session: RelaySession): Promise<void> {
    try {
      // The gateway must know the project's tokens before its stream opens. The relay for the time
      // without a project has none to post.
      if (session.project !== null) await this.#postCredentials(session, session.project);
      if (!session.closed) await this.#connect(session);
    } catch (error) {
      // Whoever closed the session has already cleaned up, so its broken opening is no failure to
      // report.
      if (session.closed) return;
      this.#ports.report({
        code: 'machine_gateway_relay_failed',
        message: 'A machine gateway relay could not be opened',
        error,
      });
      // Must come before the next synchronisation, which begins no stream for a key that still has
      // a session.
      this.close(session);
      this.#ports.later();
    }
  }

  async #postCredentials({ target }: RelaySession, project: string): Promise<void> {
    const set = await this.#ports.ensureCredentials(project);
    if (!set) throw new Error('project credentials unavailable');
    const { port, token, binding } = target;
    const { routes, bounds } = binding.asset;
    const table = gatewayCredentialTable([set]);
    const { status } = await postJson(port, routes.credentials, token, table, bounds.postMs, binding);
    if (status !== 200) throw new Error('the gateway refused the project credential');
  }

  async #connect(session: RelaySession): Promise<void> {
    await connectMachineGatewayRelay(session, {
      event: (block) => this.#event(session, block),
      lost: () => this.#lost(session),
      ready: () => this.refreshServing(),
    });
    if (!session.closed) await publishRelayTools(session, this.#snapshots.get(session.key));
  }

  #lost(session: RelaySession): void {
    // A stream that was closed on purpose or replaced must not be connected again.
    if (session.closed || this.#sessions.get(session.key) !== session) return;
    session.open = false;
    session.request = null;
    // The answers could no longer go back by the stream they came from, so the windows are told to
    // stop working on these calls.
    this.#cancelCalls(session);
    this.refreshServing();
    // However often the loss is told, one timer runs at a time.
    session.reconnect ??= setTimeout(() => {
      session.reconnect = null;
      if (session.closed) return;
      const isStanding = isSameTarget(session.target, this.#ports.target());
      // A changed gateway takes the same way as a failed connection: the session is closed, and a
      // later synchronisation opens one to the present gateway.
      const again = isStanding ? this.#connect(session) : Promise.reject(new Error('the gateway has changed'));
      again.catch(() => {
        this.close(session);
        this.#ports.later();
      });
    }, RECONNECT_MS).unref();
  }

  #event(session: RelaySession, block: string): void {
    // The stream has just checked the package.
    if (session.closed) return;
    const event = classifyRelayEvent(block, this.#ports.classification(session.target));
    if (event?.event === 'cancel') this.#cancel(session, event.id);
    else if (event && !session.calls.has(event.id)) this.#call(session, event);
  }

  #call(session: RelaySession, { id, fields }: RelayEvent): void {
    const { windows } = this.#ports;
    const name = String(fields['name']);
    const projectKey = typeof fields['projectKey'] === 'string' ? fields['projectKey'] : null;
    const snapshot = this.#snapshots.get(session.key) ?? EMPTY_TOOL_SNAPSHOT;
    // A call without a project may use only the tools listed for the whole machine. One that names
    // a project must come by that project's own stream: a call for "a" on the stream of "b" is
    // answered as not open.
    const isMeant = projectKey === null ? snapshot.machine.includes(name) : projectKey === session.project;
    const consumer = isMeant ? windows.servingFor(session.project) : undefined;
    if (!consumer) return void this.#answer(session, id, projectNotOpen());
    const access = fields['access'] === 'read' ? 'read' : 'full';
    // Refused here, before any window sees it.
    if (access === 'read' && snapshot.mutating.includes(name)) {
      const refusal = gatewayFailure('This token can only read', 'tool_needs_full_access');
      return void this.#answer(session, id, refusal);
    }
    // Noted before it is queued, so that the answer and a cancellation find the window. If the
    // queue is full, `#answer` removes the entry again.
    session.calls.set(id, consumer.windowId);
    const argsJson = JSON.stringify(fields['args'] ?? {});
    if (!windows.enqueue(consumer, { kind: 'call', id, name, argsJson, access, projectKey })) {
      void this.#answer(session, id, gatewayFailure('Vorn is busy — too many pending tool calls'));
    }
  }

  #cancel(session: RelaySession, id: string): void {
    const { windows } = this.#ports;
    const consumer = windows.get(session.calls.get(id) ?? '');
    session.calls.delete(id);
    if (consumer) windows.enqueue(consumer, { kind: 'cancel', id });
  }

  #cancelCalls(session: RelaySession): void {
    // `#cancel` deletes from the map that is being walked, which a map's iterator allows.
    for (const id of session.calls.keys()) this.#cancel(session, id);
  }

  #answer(session: RelaySession, id: string, response: unknown): Promise<boolean> {
    // Forgotten before the sending, so a call is answered once even if the sending fails.
    session.calls.delete(id);
    return postRelayResult(session, id, response);
  }
}
