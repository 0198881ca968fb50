/** Owns every tunnel of the process, from the person's answer until the program that holds it open is gone. */
import { mintPluginRefHandle } from '#contracts/plugin-api/contracts/refs.ts';
import type { PluginTunnelClass } from '#contracts/plugin-api/tunnels/plan.ts';
import type { PluginTunnelRequest } from '#contracts/plugin-api/tunnels/request.ts';
import type { PluginTunnelSnapshot, PluginTunnelState } from '#contracts/plugin-api/tunnels/snapshot.ts';
import { isWholeNumber } from '#contracts/plugin-api/workers/argument-primitives/primitives.ts';
import { type Clock, systemClock } from '#core/shared/lifecycle/clock.ts';
import { targetUnavailable, type TunnelOperation } from './catalogue.ts';
import { TunnelError } from './errors.ts';
import type { TunnelLaunch } from './launcher.ts';
import { START_DEADLINE_MS, TERMINAL_TUNNEL_MS, TUNNEL_CAPACITY as CAPACITY, TUNNEL_WATCH } from './limits.ts';
import { readinessIssue } from './readiness.ts';
import { type TunnelServiceContext, TunnelStartTurn, waitTunnelReadiness } from './start-turn.ts';
import {
  sameTunnelAccount,
  sameTunnelOwner,
  tunnelAccountKey,
  tunnelOwnerKey,
  type TunnelSubject,
} from './subjects.ts';
import { isTunnelTarget, type TunnelTarget, type TunnelTargetAnswer } from './target-resolver.ts';

/**
 * The handle is the key into the broker's records, and `#owned` refuses any revision but 0. This
 * revision is unrelated to the one in a snapshot, which rises with each change of state.
 */
export interface TunnelRef {
  readonly handle: string;
  readonly revision: 0;
}

/** The consumer's service call that a provider opens a tunnel for. */
export interface TunnelDelegation {
  readonly consumer: { readonly packageId: string };
  readonly service: string;
  readonly contractDigest: string;
  readonly operationId: string;
  /** What the consumer has asked for, in its own words. */
  readonly selector: unknown;
}

type Maybe<Value> = Value | undefined;

export interface TunnelBrokerPorts {
  /** Throws unless the catalogue lets this subject ask for it, alone or on behalf of its consumer. */
  assertPlanned(subject: TunnelSubject, request: PluginTunnelRequest, delegation: Maybe<TunnelDelegation>): void;
  /**
   * Runs twice in a start, before and after the person is asked. Both answers must carry the same
   * fingerprint, so an unchanged target has to yield an unchanged fingerprint.
   */
  resolveTarget(
    subject: TunnelSubject,
    request: PluginTunnelRequest,
    delegation: Maybe<TunnelDelegation>,
    turn: TunnelStartTurn,
  ): Promise<TunnelTargetAnswer>;
  /** Both ask the person, and throw unless the answer is yes. */
  spendDirectAction(
    subject: TunnelSubject,
    operation: TunnelOperation,
    request: PluginTunnelRequest,
    target: TunnelTarget,
  ): Promise<void>;
  spendDelegatedEffect(
    subject: TunnelSubject,
    delegation: TunnelDelegation,
    operation: TunnelOperation,
    request: PluginTunnelRequest,
    target: TunnelTarget,
  ): Promise<void>;
  /** Whether the plugin still runs in its window, and may open tunnels. */
  isOwnerCurrent(subject: TunnelSubject): boolean;
  /** `stopAgain` tells the program once more to end, and answers whether it is closed now. */
  onClosureUnknown?(subject: TunnelSubject, operation: TunnelOperation, stopAgain: () => Promise<boolean>): void;
}

export interface StartedTunnel {
  readonly tunnel: TunnelRef;
  readonly snapshot: PluginTunnelSnapshot;
}

/**
 * A record goes from `starting` to `ready`, then `stopping`, then `closed` or `closure-unknown`. A
 * start that fails skips `ready`. After `#open`, `snapshot` is replaced only by `#publish`.
 */
interface TunnelRecord {
  readonly ref: TunnelRef;
  readonly subject: TunnelSubject;
  readonly operation: TunnelOperation;
  /**
   * Absent for a tunnel that a person asked for directly, so `endpointFor` refuses such a tunnel
   * to any consumer.
   */
  readonly delegatedTo?: TunnelDelegation['consumer'];
  readonly controller: AbortController;
  readonly waiters: Set<(snapshot: PluginTunnelSnapshot) => void>;
  snapshot: PluginTunnelSnapshot;
  terminalAt: number | null;
  launch?: TunnelLaunch;
  /**
   * Kept beside `launch` so that a stop which arrives during the launch can wait for the program
   * and then end it.
   */
  launchPromise?: Promise<TunnelLaunch>;
  /**
   * Set by the first stop and never cleared, which is how later calls share its result.
   */
  stopPromise?: Promise<PluginTunnelSnapshot>;
}

/** One that is being stopped still has its program. */
const isLive = ({ snapshot: { state } }: TunnelRecord): boolean => state !== 'closed' && state !== 'closure-unknown';
const isPending = ({ snapshot: { state } }: TunnelRecord): boolean => state === 'starting';

/**
 * Without an address and port both become null, so leaving `ready` also withdraws the endpoint.
 * The object is frozen because callers and watchers get this very one.
 */
function snapshotOf(
  revision: number,
  state: PluginTunnelState,
  tunnelClass: PluginTunnelClass,
  address: string | null = null,
  port: number | null = null,
): PluginTunnelSnapshot {
  return Object.freeze({ revision, state, class: tunnelClass, address, port });
}

export class PluginTunnelBroker {
  readonly #ports: TunnelBrokerPorts;
  readonly #clock: Clock;
  readonly #records = new Map<string, TunnelRecord>();
  /**
   * Holds the subject as well as its key, because `collect` has to ask the port about it later.
   */
  readonly #closedOwners = new Map<string, TunnelSubject>();
  /** Starts between their capacity test and their record, by account. */
  readonly #reserved = new Map<string, number>();

  constructor(ports: TunnelBrokerPorts, clock: Clock = systemClock) {
    this.#ports = ports;
    this.#clock = clock;
  }

  /** Settles when the tunnel stands. `abandoned` aborts when nobody waits for it any more. */
  async start(
    subject: TunnelSubject,
    request: PluginTunnelRequest,
    delegation?: TunnelDelegation,
    service?: TunnelServiceContext,
    abandoned?: AbortSignal,
  ): Promise<StartedTunnel> {
    const turn = new TunnelStartTurn(service, START_DEADLINE_MS, this.#clock, abandoned);
    return turn.run(() => this.#admit(subject, request, delegation, turn));
  }

  snapshot(subject: TunnelSubject, ref: TunnelRef): PluginTunnelSnapshot {
    return this.#owned(subject, ref).snapshot;
  }

  async watch(
    subject: TunnelSubject,
    ref: TunnelRef,
    revision: number,
    signal?: AbortSignal,
  ): Promise<PluginTunnelSnapshot> {
    const record = this.#owned(subject, ref);
    // Answers at once if the caller is behind or nothing more will happen. With the tunnel at
    // revision 1, a watch from 0 returns immediately, while a watch from 1 waits for revision 2. A
    // number ahead of the tunnel waits as well.
    if (!isWholeNumber(revision)) throw new TunnelError('tunnel_revision_invalid');
    if (record.snapshot.revision > revision || !isLive(record)) return record.snapshot;
    if (record.waiters.size >= TUNNEL_WATCH.perTunnel) throw new TunnelError('tunnel_watch_capacity');
    return new Promise((resolve, reject) => {
      // Whichever of change, timeout and abort comes first clears away the other two. It reads
      // `cancel`, which is declared further down, so nothing may call it before the timer is set.
      const settle = (how: () => void): void => {
        cancel();
        record.waiters.delete(wake);
        signal?.removeEventListener('abort', abort);
        how();
      };
      const wake = (snapshot: PluginTunnelSnapshot): void => settle(() => resolve(snapshot));
      const abort = (): void => settle(() => reject(new TunnelError('tunnel_watch_aborted')));
      // A timeout isn't an error: it resolves with the current snapshot, whose revision tells the
      // caller that nothing has changed, and the caller can watch again.
      const cancel = this.#clock.after(TUNNEL_WATCH.timeoutMs, () => wake(record.snapshot), { background: true });
      record.waiters.add(wake);
      signal?.addEventListener('abort', abort, { once: true });
      // A signal that was aborted earlier fires no event, so it is tested by hand. This comes last
      // because `settle` needs the timer, the waiter and the listener in place to remove them.
      if (signal?.aborted) abort();
    });
  }

  /** Answers the last snapshot. It never rejects for a tunnel of the subject, and all calls share one stop. */
  async stop(subject: TunnelSubject, ref: TunnelRef): Promise<PluginTunnelSnapshot> {
    return this.#stop(this.#owned(subject, ref));
  }

  async close(subject: TunnelSubject, ref: TunnelRef): Promise<void> {
    const record = this.#owned(subject, ref);
    await this.#stop(record);
    // The record goes even if the end is unknown. From then on the ref is invalid and no longer
    // counts toward the terminal capacity.
    this.#records.delete(record.ref.handle);
  }

  /** Only for the consumer that it was opened for, and only while it stands. */
  endpointFor(
    subject: TunnelSubject,
    ref: TunnelRef,
    consumerId: string,
  ): { readonly host: string; readonly port: number } {
    const { delegatedTo, snapshot } = this.#owned(subject, ref);
    const { state, address, port } = snapshot;
    // A wrong consumer gets the same error as an unknown ref, and gets it before the state is
    // looked at, so it learns nothing about the tunnel.
    if (delegatedTo?.packageId !== consumerId) throw new TunnelError('tunnel_ref_invalid');
    if (state !== 'ready' || address === null || port === null) throw new TunnelError('tunnel_not_ready');
    return { host: address, port };
  }

  /** Those that were opened for a consumer exist only on its authority: in one window, or in all. */
  async revokeDelegatedTo(packageId: string, windowId?: number): Promise<void> {
    await this.#stopAll(
      ({ delegatedTo, subject }) =>
        delegatedTo?.packageId === packageId && (windowId === undefined || subject.windowId === windowId),
    );
  }

  /** From now on the owner starts nothing more. */
  async revoke(subject: TunnelSubject): Promise<void> {
    // The mark is set before the sweep. A start that has no record yet is missed by `#stopAll`,
    // but fails at its next `#assertOwnerOpen`.
    this.#closedOwners.set(tunnelOwnerKey(subject), Object.freeze({ ...subject }));
    await this.#stopAll((record) => sameTunnelOwner(record.subject, subject));
  }

  /**
   * The keys are those of `CAPACITY`, so `#reserve` can compare them by name. A reservation counts
   * as both live and pending: with one ready tunnel, one starting and one reserved, `installation`
   * is 3 and `pendingInstallation` is 2.
   */
  counts(subject: TunnelSubject) {
    const records = [...this.#records.values()];
    const own = records.filter((record) => sameTunnelAccount(record.subject, subject));
    const reserved = this.#reserved.get(tunnelAccountKey(subject)) ?? 0;
    const allReserved = [...this.#reserved.values()].reduce((sum, count) => sum + count, 0);
    return {
      installation: own.filter(isLive).length + reserved,
      application: records.filter(isLive).length + allReserved,
      pendingInstallation: own.filter(isPending).length + reserved,
      pendingApplication: records.filter(isPending).length + allReserved,
      terminalInstallation: own.filter((record) => !isLive(record)).length,
      terminalApplication: records.filter((record) => !isLive(record)).length,
    } satisfies Record<keyof typeof CAPACITY, number>;
  }

  /** Forgets what nobody will ask about. An unknown end stays until its plugin has closed the tunnel. */
  collect(): void {
    // The mark is needed only while the port still calls the owner current. Once it doesn't,
    // `#assertOwnerOpen` refuses the owner without it.
    for (const [key, subject] of this.#closedOwners) {
      if (!this.#ports.isOwnerCurrent(subject)) this.#closedOwners.delete(key);
    }
    const oldest = this.#clock.now() - TERMINAL_TUNNEL_MS;
    for (const [handle, { snapshot, terminalAt }] of this.#records) {
      const isOld = terminalAt !== null && terminalAt < oldest;
      if (isOld && snapshot.state !== 'closure-unknown') this.#records.delete(handle);
    }
  }

  #assertOwnerOpen(subject: TunnelSubject): void {
    const isClosed = this.#closedOwners.has(tunnelOwnerKey(subject)) || !this.#ports.isOwnerCurrent(subject);
    if (isClosed) throw new TunnelError('tunnel_owner_revoked');
  }

  /**
   * Holds a place, resolves the target, gets consent, resolves again and only then opens a record
   * and launches. A failure before the record exists needs nothing but the release; a later one
   * must also stop the program.
   */
  async #admit(
    subject: TunnelSubject,
    request: PluginTunnelRequest,
    delegation: Maybe<TunnelDelegation>,
    turn: TunnelStartTurn,
  ): Promise<StartedTunnel> {
    this.collect();
    this.#makeRoom(subject);
    // Nothing awaits between the collection and this reservation, so two starts can't both take
    // the last free place. It is then held for as long as the person takes to answer.
    const release = this.#reserve(subject);
    let record: TunnelRecord;
    let target: TunnelTarget;
    try {
      const asked = await this.#resolve(subject, request, delegation, turn);
      const { operation } = asked;
      if (delegation) await this.#ports.spendDelegatedEffect(subject, delegation, operation, request, asked);
      else await this.#ports.spendDirectAction(subject, operation, request, asked);
      // The answer may come after the start has lapsed, so the turn is tested before more work is
      // done.
      turn.assertCurrent();
      // Resolving again also repeats the tests of the owner and the plan, both of which may have
      // changed while the question was open.
      target = await this.#resolve(subject, request, delegation, turn);
      // The person has agreed to where it led before.
      if (target.fingerprint !== asked.fingerprint) throw new TunnelError('tunnel_target_changed');
      record = this.#open(subject, operation, delegation);
    } finally {
      // On success the record is already in the map, and nothing awaits between the two steps, so
      // the counts never dip below what is in use.
      release();
    }
    turn.bind(record.controller);
    try {
      const assertPlanned = (): void => this.#ports.assertPlanned(subject, request, delegation);
      return await this.#launch(record, target, turn, assertPlanned);
    } catch (error) {
      // Waits for the program's end before the start fails. If a revocation has already begun the
      // stop, this joins it. `#stop` doesn't reject, so the caller gets the original error.
      await this.#stop(record);
      // Nobody has got its ref. What is unknown of its end has been reported.
      this.#records.delete(record.ref.handle);
      throw error;
    }
  }

  /**
   * The turn and the owner are tested once more after the port has answered, since either can end
   * while it works.
   */
  async #resolve(...[subject, request, delegation, turn]: Parameters<TunnelBrokerPorts['resolveTarget']>) {
    this.#assertOwnerOpen(subject);
    this.#ports.assertPlanned(subject, request, delegation);
    const answer = await this.#ports.resolveTarget(subject, request, delegation, turn);
    turn.assertCurrent();
    this.#assertOwnerOpen(subject);
    if (!isTunnelTarget(answer)) throw targetUnavailable();
    return answer;
  }

  /** Those that have ended and were never closed give way, oldest first, unless their end is unknown. */
  #makeRoom(subject: TunnelSubject): void {
    // A Map keeps the order of insertion, so oldest means opened first, not ended first.
    const closed = [...this.#records.values()].filter(({ snapshot }) => snapshot.state === 'closed');
    const own = closed.filter((record) => sameTunnelAccount(record.subject, subject));
    const { terminalInstallation, terminalApplication } = this.counts(subject);
    // The one added is the place that the new start needs, because `#reserve` refuses a count that
    // equals its capacity. With a capacity of 8 and 8 ended, 8 + 1 - 8 drops one. Unknown ends are
    // counted but can't be dropped, so enough of them make `#reserve` refuse.
    const surplus = [
      ...own.slice(0, Math.max(0, terminalInstallation + 1 - CAPACITY.terminalInstallation)),
      ...closed.slice(0, Math.max(0, terminalApplication + 1 - CAPACITY.terminalApplication)),
    ];
    for (const { ref } of surplus) this.#records.delete(ref.handle);
  }

  #reserve(subject: TunnelSubject): () => void {
    const counts = Object.entries(this.counts(subject)) as [keyof typeof CAPACITY, number][];
    if (counts.some(([name, count]) => count >= CAPACITY[name])) throw new TunnelError('tunnel_capacity_exhausted');
    const key = tunnelAccountKey(subject);
    const add = (change: number): void => {
      // An account without reservations is removed, so the map doesn't grow with accounts that
      // have come and gone.
      const count = (this.#reserved.get(key) ?? 0) + change;
      if (count === 0) this.#reserved.delete(key);
      else this.#reserved.set(key, count);
    };
    add(1);
    // Must be called exactly once, as each call subtracts one. `#admit` does so in its `finally`.
    return () => add(-1);
  }

  #open(subject: TunnelSubject, operation: TunnelOperation, delegation: Maybe<TunnelDelegation>): TunnelRecord {
    const record: TunnelRecord = {
      ref: Object.freeze({ handle: mintPluginRefHandle(), revision: 0 }),
      subject,
      operation,
      ...(delegation && { delegatedTo: { packageId: delegation.consumer.packageId } }),
      controller: new AbortController(),
      waiters: new Set(),
      snapshot: snapshotOf(0, 'starting', operation.class),
      terminalAt: null,
    };
    // From here a revocation can find the tunnel, although its ref reaches the caller only when
    // `#launch` succeeds.
    this.#records.set(record.ref.handle, record);
    return record;
  }

  async #launch(
    record: TunnelRecord,
    target: TunnelTarget,
    turn: TunnelStartTurn,
    assertPlanned: () => void,
  ): Promise<StartedTunnel> {
    const { signal } = record.controller;
    const deadlineAt = turn.deadlineAt ?? this.#clock.now() + START_DEADLINE_MS;
    // Stored before it is awaited. Otherwise a stop during the launch would find no program,
    // report `closed` and leave the program running.
    record.launchPromise = target.launch({ signal, assertCurrent: () => turn.assertCurrent() });
    record.launch = await record.launchPromise;
    const ready = await waitTunnelReadiness(record.launch, signal, deadlineAt, this.#clock);
    turn.assertCurrent();
    // A stop aborts this signal before it publishes anything. Without the test, a tunnel already
    // stopping or closed could be published as `ready`. Nothing awaits from here to `#publish`, so
    // no stop can slip in between.
    signal.throwIfAborted();
    this.#assertOwnerOpen(record.subject);
    // A program may take minutes, in which the consumer can lose its permission.
    assertPlanned();
    // A throw here, as anywhere in this method, leads to the `catch` in `#admit`, which ends the
    // program.
    if (readinessIssue(target.route, ready)) throw new TunnelError('tunnel_readiness_invalid');
    const snapshot = this.#publish(record, 'ready', ready.address, ready.port);
    // Whoever gets the port next must not get what was meant for the tunnel.
    void record.launch.exited.then(() => this.#stop(record));
    return { tunnel: record.ref, snapshot };
  }

  #publish(
    record: TunnelRecord,
    state: PluginTunnelState,
    address?: string | null,
    port?: number | null,
  ): PluginTunnelSnapshot {
    // Rises by one with each change: `starting` is 0, `ready` 1, `stopping` 2 and `closed` 3. If
    // the start fails, `stopping` is 1 and `closed` 2.
    const { revision } = record.snapshot;
    record.snapshot = snapshotOf(revision + 1, state, record.operation.class, address, port);
    if (!isLive(record)) record.terminalAt = this.#clock.now();
    // The set is copied and emptied first, because each waiter also removes itself from it when
    // woken.
    const waiters = [...record.waiters];
    record.waiters.clear();
    for (const wake of waiters) wake(record.snapshot);
    return record.snapshot;
  }

  #owned(subject: TunnelSubject, ref: TunnelRef): TunnelRecord {
    const record = this.#records.get(ref.handle);
    // An unknown handle, a wrong revision and another owner's tunnel give one error, so a caller
    // can't find out which handles exist.
    if (!record || ref.revision !== 0 || !sameTunnelOwner(record.subject, subject)) {
      throw new TunnelError('tunnel_ref_invalid');
    }
    return record;
  }

  #stop(record: TunnelRecord): Promise<PluginTunnelSnapshot> {
    // After an unknown end this still answers the same snapshot and doesn't try the program again.
    // Only `stopAgain` does that.
    if (record.stopPromise) return record.stopPromise;
    if (!isLive(record)) return Promise.resolve(record.snapshot);
    record.stopPromise = this.#end(record);
    return record.stopPromise;
  }

  async #end(record: TunnelRecord): Promise<PluginTunnelSnapshot> {
    // The abort makes a start that is still waiting give up. `stopping` is published before the
    // program has ended, so `endpointFor` refuses from this moment on.
    record.controller.abort(new TunnelError('tunnel_start_aborted'));
    this.#publish(record, 'stopping');
    const outcome = await this.#endProgram(record);
    if (outcome === 'closed') return this.#publish(record, 'closed');
    try {
      // The result goes to the port alone. The record keeps `closure-unknown` even if a later
      // attempt closes the program.
      const stopAgain = async (): Promise<boolean> => (await this.#endProgram(record)) === 'closed';
      this.#ports.onClosureUnknown?.(record.subject, record.operation, stopAgain);
    } catch (error) {
      // A port that throws must not make the shared stop reject, since `stop` and `#admit` rely on
      // it settling.
      console.error('[tunnels] an unknown end could not be reported:', error);
    }
    return this.#publish(record, 'closure-unknown');
  }

  /**
   * A record that is stopped before its launch began has neither field, and counts as closed. If
   * the launch is still running, its result is awaited and then stopped.
   */
  async #endProgram({ launch, launchPromise }: TunnelRecord): Promise<'closed' | 'closure-unknown'> {
    let running = launch;
    try {
      running ??= await launchPromise;
    } catch {
      // A launch that fails has started nothing, or ended it.
      return 'closed';
    }
    // A stop that rejects leaves the end unknown rather than closed, because the program may still
    // hold the port.
    return (await running?.stop().catch(() => 'closure-unknown' as const)) ?? 'closed';
  }

  async #stopAll(isMeant: (record: TunnelRecord) => boolean): Promise<void> {
    // Every chosen stop begins before any is awaited, so one slow program doesn't delay the
    // others.
    await Promise.all([...this.#records.values()].filter(isMeant).map((record) => this.#stop(record)));
  }
}
