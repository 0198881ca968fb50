/**
 * The machine's gateway, as this application takes part in it. One application runs the program; the others reach it
 * with the token that its owner has published. It runs while any window wants it.
 */
import type { GatewayItem, GatewayProjection, GatewayTool } from '#contracts/shared/channels/agents/gateway.ts';
import { pluginNativeProfileById } from '#contracts/plugin-api/native/profiles.ts';
import type { PluginSidecarClassificationRow } from '#contracts/plugin-api/sidecars/classification.ts';
import { admittedPluginSidecarById } from '#contracts/plugin-api/sidecars/declarations.ts';
import { ApplicationListenerElection, type ApplicationListenerLease } from '../../../runtime/listeners/election.ts';
import {
  machineGatewayProfilePinned,
  resolveMachineGatewayConfiguration,
  resolveMachineGatewayPort,
} from '../configuration.ts';
import type { ProjectCredentialSet } from '../credentials/token-record.ts';
import { gatewayUnavailable, type MachineGatewayBinding, type MachineGatewayIdentity } from '../descriptor.ts';
import { gatewayFailure, jsonBytes, projectNotOpen } from '../failure.ts';
import type { ReportGateway } from '../launch/child-stop.ts';
import type { OwnerLaunchPorts } from '../launch/owner-launch.ts';
import type { RelayTarget } from '../relay/contract.ts';
import { getJson, machineGatewayHealthMatches } from '../relay/requests.ts';
import { projectToolSnapshot } from '../tool-snapshot.ts';
import { MachineGatewayJournal, type GatewayJournalStore } from './journal.ts';
import { isPortTaken, isStale, OwnGateway } from './own-gateway.ts';
import { GatewayRelays } from './relays.ts';
import { GatewayWindows, type GatewayConsumer } from './windows.ts';

/**
 * What the application supplies to the service. `manifest`, `platform`, `setting`, `instanceId`
 * and `version` are used as well and come with the launch ports. The identity may be undefined,
 * but the constructor then throws.
 */
export interface MachineGatewayPorts extends OwnerLaunchPorts {
  readonly identity: MachineGatewayIdentity | undefined;
  /**
   * Replaces single timings: with `{ retryMs: 200 }` the others keep the identity's values.
   */
  readonly timings?: Partial<MachineGatewayIdentity['timings']>;
  readonly journal: GatewayJournalStore;
  /**
   * Asked anew for every attempt, since a binding can go stale while the service lives on.
   */
  descriptor(): MachineGatewayBinding;
  /** Of any package, for the tools that it contributes. */
  readonly manifestOf: (pluginId: string) => unknown;
  /** Null for a window without a project, or none at all. */
  readonly projectOf: (windowId: string) => string | null;
  readonly projectCredentials?: {
    list(): readonly ProjectCredentialSet[];
    ensure(projectKey: string): Promise<ProjectCredentialSet | null>;
  };
  /** Another number after every rotation, whichever application made it. */
  readonly credentialGeneration?: () => number | null;
  /** Told before the gateway's package has an effect outside. */
  readonly onDispatchedEffect?: (pluginId: string) => void;
  readonly report?: ReportGateway;
}

/**
 * Adapts the election's callbacks to a service that runs one gateway: the key is dropped, and the
 * incarnation tells one run of the process from another.
 */
export function createMachineGatewayElection(
  journal: MachineGatewayJournal,
  start: (incarnation: number) => Promise<void>,
  stop: (incarnation: number) => Promise<boolean>,
): ApplicationListenerElection {
  return new ApplicationListenerElection({
    journal,
    start: (_key, incarnation) => start(incarnation),
    stop: (_key, incarnation) => stop(incarnation),
  });
}

/**
 * The roles that the retry timer tries again. `foreign-conflict` and `stopped` are left out, so a
 * window in one of them waits until it is asked for anew.
 */
const RETRIED: readonly string[] = ['follower', 'degraded', 'taking-over'];

/**
 * Each window is a consumer that says whether it wants the gateway (`desired`) and may hold a
 * lease on one incarnation of it. The election decides whether this application may run the
 * process, `#own` runs it, and `#remote` points to another application's gateway when it may not.
 * Relays then carry tools and calls between the windows and whichever gateway `relayTarget` names.
 * State can change during every await, so methods check `desired`, the binding or the incarnation
 * again afterwards.
 */
export class MachineGatewayService {
  readonly #ports: MachineGatewayPorts;
  readonly #identity: MachineGatewayIdentity;
  readonly #timings: MachineGatewayIdentity['timings'];
  readonly #journal: MachineGatewayJournal;
  readonly #election: ApplicationListenerElection;
  readonly #windows = new GatewayWindows(() => this.#endpoint());
  readonly #relays: GatewayRelays;
  readonly #own: OwnGateway;
  /**
   * Attempts under way, by window. An entry goes once its attempt has settled, whether it
   * succeeded or failed.
   */
  readonly #attempts = new Map<GatewayConsumer, Promise<void>>();
  /**
   * The key of the latest attempt, null before the first. The process's callbacks know just their
   * incarnation, so they renew and publish under this key.
   */
  #electionKey: string | null = null;
  /**
   * Another application's gateway, once its health answer has matched the journal. It counts only
   * while this application has no incarnation of its own.
   */
  #remote: RelayTarget | null = null;
  /**
   * `at` is the due time on the `performance.now()` clock, kept so that a new wish can be compared
   * with the pending one.
   */
  #retryTimer: { readonly at: number; readonly timer: NodeJS.Timeout } | null = null;
  #syncTimer: NodeJS.Timeout | null = null;
  /**
   * Stays true once set. From then on no retry or sync timer is started and no remote is taken up.
   */
  #isShuttingDown = false;

  constructor(ports: MachineGatewayPorts) {
    const { identity } = ports;
    if (!identity) throw gatewayUnavailable();
    this.#ports = ports;
    this.#identity = identity;
    this.#timings = { ...identity.timings, ...ports.timings };
    this.#journal = new MachineGatewayJournal({
      store: ports.journal,
      instanceId: ports.instanceId,
      port: () => this.#port(),
      leaseMs: this.#timings.leaseMs,
      version: ports.version(),
    });
    // These callbacks look up `#own` when they are called, which lets the election be built before
    // that field is set. Nothing may acquire during construction.
    this.#election = createMachineGatewayElection(
      this.#journal,
      (incarnation) => this.#own.start(ports.descriptor(), incarnation),
      (incarnation) => this.#stopOwner(incarnation),
    );
    // Skips the work when no attempt has set a key yet, as there is no journal entry to write
    // under.
    const underKey = (work: (key: string) => void): void => {
      if (this.#electionKey !== null) work(this.#electionKey);
    };
    this.#own = new OwnGateway({
      launch: ports,
      timings: this.#timings,
      credentials: () => ports.projectCredentials?.list() ?? [],
      credentialGeneration: () => ports.credentialGeneration?.() ?? null,
      port: () => this.#port(),
      // The other application's gateway is given up before a process of our own starts, so that no
      // relay goes on talking to the former target.
      beforeSpawn: () => {
        this.#remote = null;
        this.#relays.closeAll();
        this.#dispatched();
      },
      renew: (incarnation) => underKey((key) => this.#journal.renew(key, incarnation)),
      publishPeer: (incarnation, token) => underKey((key) => this.#journal.publishPeer(key, incarnation, token)),
      onOutdated: () => this.#inBackground(this.restartForRotation()),
      onExited: ({ incarnation }) => this.#inBackground(this.#ownerExited(incarnation)),
      report: (failure) => this.#report(failure),
    });
    this.#relays = new GatewayRelays({
      windows: this.#windows,
      target: () => this.relayTarget(),
      classification: (target) => this.relayClassification(target),
      ensureCredentials: async (projectKey) => (await ports.projectCredentials?.ensure(projectKey)) ?? null,
      report: (failure) => this.#report(failure),
      later: () => this.#syncLater(),
    });
  }

  /**
   * Records the wish first, then brings the project up to date, so that the attempt and the sync
   * already work with the right one. A window with a valid lease just syncs. Failure to get the
   * gateway shows in the returned role, such as `follower` or `degraded`.
   */
  async acquire(windowId: string): Promise<GatewayProjection> {
    const consumer = this.#windows.open(windowId);
    consumer.desired = true;
    await this.projectChanged(windowId);
    if (this.#holdsLease(consumer)) await this.#relays.sync();
    else await this.#attempt(consumer);
    return this.#windows.projection(consumer);
  }

  /**
   * Ends one window's claim. The others keep the gateway, and if this window led, the next holder
   * becomes leader. An unknown window gets the projection of no consumer.
   */
  async release(windowId: string): Promise<GatewayProjection> {
    const consumer = this.#windows.get(windowId);
    if (!consumer) return this.#windows.projection(undefined);
    const { lease } = consumer;
    // Both fields are cleared before the first await. An attempt still under way then sees that
    // the window has lost interest and returns its lease, and `#republish` can't pick this window
    // as leader.
    consumer.desired = false;
    consumer.lease = null;
    this.#windows.setRole(consumer, 'stopped', 'local-stop', null);
    await lease?.release();
    this.#republish();
    await this.#relays.sync();
    return this.#windows.projection(consumer);
  }

  async forgetWindow(windowId: string): Promise<void> {
    const consumer = this.#windows.get(windowId);
    if (!consumer) return;
    // Calls that wait for this window are failed first, as nobody will answer them once it has
    // closed.
    this.#relays.failCalls(windowId, gatewayFailure('Vorn window closed'));
    await this.release(windowId);
    this.#windows.wake(consumer);
    // It may have asked anew while the gateway ended.
    if (consumer.desired) return;
    this.#windows.delete(windowId);
    this.#republish();
    await this.#relays.sync();
  }

  /**
   * Moves a window to the project it now has, and does nothing if that is the same one. `acquire`
   * depends on this to set the project of a new window.
   */
  async projectChanged(windowId: string): Promise<void> {
    const consumer = this.#windows.get(windowId);
    const project = this.#ports.projectOf(windowId);
    if (!consumer || consumer.project === project) return;
    const { project: left } = consumer;
    consumer.project = project;
    // The window already carries its new project here, so it doesn't count for the old one. With
    // `a` and `b` on P, moving `a` to Q keeps P's snapshot because of `b`; moving `b` as well
    // drops it.
    if (!this.#windows.active().some((other) => other.project === left)) this.#relays.dropSnapshot(left);
    // Queued items belong to the former project, so they must not reach the window under the new
    // one. Their callers are told by the failure below.
    consumer.items.length = 0;
    this.#relays.failCalls(windowId, projectNotOpen());
    this.#windows.changed(consumer);
    this.#republish();
    await this.#relays.sync();
  }

  next(windowId: string, revision: number, timeoutMs: number): ReturnType<GatewayWindows['next']> {
    return this.#windows.next(windowId, revision, timeoutMs);
  }

  /** Answers whether the gateway has them now. */
  async publishTools(windowId: string, tools: readonly GatewayTool[], mutating: readonly string[]): Promise<boolean> {
    const consumer = this.#windows.get(windowId);
    // One window serves a project at a time. Tools from any other are refused, so that two windows
    // of one project don't overwrite each other's list.
    if (!consumer?.desired || this.#windows.servingFor(consumer.project) !== consumer) return false;
    // The limit applies to the JSON of tools and mutating names together; a size exactly at the
    // bound still passes.
    if (jsonBytes({ tools, mutating }) > this.#identity.bounds.toolsBytes) return false;
    this.#dispatched();
    const snapshot = projectToolSnapshot(consumer.project, tools, mutating, this.#ports.manifestOf);
    return await this.#relays.publishTools(consumer.project, snapshot);
  }

  /** Answers whether the gateway took it. A call that another window has is refused. */
  async result(windowId: string, id: string, response: unknown): Promise<boolean> {
    const answer = this.#relays.result(windowId, id, response);
    this.#dispatched();
    // No answer from the relays counts as not taken.
    return (await answer) ?? false;
  }

  /** The tokens are others now: those that the running gateway knows must stop working. */
  async restartForRotation(): Promise<void> {
    // Without a process of our own there is nothing to restart here.
    if (this.#own.incarnation === null) return;
    const holders = this.#windows.all().filter(({ lease }) => lease);
    // Every holder loses its lease before the first release is awaited. All releases must then
    // finish before the first new attempt, or that attempt could join the incarnation that still
    // knows the old tokens.
    const leases = holders.map((consumer) => this.#losesLease(consumer, 'credential-rotated'));
    await Promise.all(leases.map(async (lease) => lease?.release()));
    // `desired` is read again at each turn, since a window may have been released while the others
    // were being served.
    for (const consumer of holders) if (consumer.desired) await this.#attempt(consumer);
  }

  /**
   * The flag comes first, so that work ending during the shutdown can't set a new timer. Clearing
   * `desired` makes attempts under way return their leases, and waking the windows ends their
   * pending `next` calls.
   */
  async shutdown(): Promise<void> {
    this.#isShuttingDown = true;
    if (this.#retryTimer) clearTimeout(this.#retryTimer.timer);
    if (this.#syncTimer) clearTimeout(this.#syncTimer);
    const consumers = this.#windows.all();
    for (const consumer of consumers) {
      consumer.desired = false;
      this.#windows.wake(consumer);
    }
    // One failing release doesn't keep the others from finishing.
    await Promise.allSettled(consumers.map(async ({ lease }) => lease?.release()));
    this.#remote = null;
    this.#relays.closeAll();
    // Covers a process that is still there after the releases, for example when one of them
    // failed.
    if (this.#own.incarnation !== null) await this.#stopOwner(this.#own.incarnation);
  }

  /** Hands a call of an attempt's own route to its window. False when that can't take it. */
  deliverRouted(windowId: string, item: GatewayItem): boolean {
    const consumer = this.#windows.get(windowId);
    return consumer?.desired === true && this.#windows.enqueue(consumer, item);
  }

  /**
   * Looked up in the current manifest. A sidecar that isn't admitted there has no rows.
   */
  relayClassification({ binding }: RelayTarget): readonly PluginSidecarClassificationRow[] {
    return admittedPluginSidecarById(this.#ports.manifest(), binding.asset.sidecarId)?.classification ?? [];
  }

  /** The gateway that can be reached now. */
  relayTarget(): RelayTarget | null {
    // As soon as there is an own incarnation, `#remote` is out of the question, even if it is
    // still set.
    return this.#own.incarnation === null ? this.#remote : this.#own.target;
  }

  /**
   * Having a lease isn't enough: its incarnation may have closed since, and the election knows
   * whether it still counts.
   */
  #holdsLease({ lease }: GatewayConsumer): boolean {
    return lease !== null && this.#election.admits(lease.key, lease.incarnation);
  }

  /** Whoever asks again meanwhile shares the attempt. */
  #attempt(consumer: GatewayConsumer): Promise<void> {
    const known = this.#attempts.get(consumer);
    if (known) return known;
    // The `finally` callback runs in a later microtask, so the entry is deleted after it has been
    // set below, even if the attempt ends at once.
    const attempt = this.#try(consumer, false).finally(() => this.#attempts.delete(consumer));
    this.#attempts.set(consumer, attempt);
    return attempt;
  }

  /**
   * One round of asking for the gateway. It ends with a lease, with a refusal shown as a role, or
   * with a retry set. `isSecond` limits the immediate repeat to one.
   */
  async #try(consumer: GatewayConsumer, isSecond: boolean): Promise<void> {
    const degraded = (code: string): void => {
      this.#windows.setRole(consumer, 'degraded', code);
      this.#schedule(this.#timings.retryMs);
    };
    const found = this.#candidate();
    if ('code' in found) return degraded(found.code);
    const { binding, key, listener } = found;
    // Set before the election is asked, because the process that it may start needs the key to
    // renew and publish.
    this.#electionKey = key;
    // A follower or a window that is taking over keeps its role during a retry, instead of
    // flickering through `electing` at every poll.
    if (['stopped', 'foreign-conflict', 'degraded'].includes(consumer.role)) {
      this.#windows.setRole(consumer, 'electing', 'requested');
    }
    const answer = await this.#election.acquire(key, consumer.windowId, listener);
    const lease = answer.ok ? answer.lease : null;
    // The package may have changed while the election was awaited. A lease won with the old
    // binding is returned, and the retry starts from a fresh one.
    if (isStale(binding)) {
      await lease?.release();
      return degraded('listener_descriptor_invalid');
    }
    // Released in the meantime: `release` found no lease on the consumer, so the one just won has
    // to be returned here.
    if (!consumer.desired) return await lease?.release();

    const isClosing = ['stopped', 'stopping'].includes(this.#election.snapshot(key).state);
    // Two ways to have met a gateway that was just ending: the lease was granted but its
    // incarnation has closed since, or it was refused as uncertain while the listener was
    // stopping. The first time the attempt is repeated at once; the second time it waits for
    // `retryMs`.
    const hasClosed = answer.ok
      ? !this.#election.admits(key, answer.lease.incarnation)
      : answer.code === 'listener_ownership_uncertain' && isClosing;
    if (hasClosed) {
      await lease?.release();
      this.#windows.setRole(consumer, 'taking-over', 'closed-incarnation');
      return isSecond ? this.#schedule(this.#timings.retryMs) : await this.#try(consumer, true);
    }
    if (lease) {
      consumer.lease = lease;
      this.#republish();
      return await this.#relays.sync();
    }
    await this.#refused(consumer, answer.ok ? '' : answer.code, key);
  }

  /** What an election needs to know of the package, or why there can be none. */
  #candidate() {
    // Nothing is thrown from here. A failing descriptor, an outdated binding or an unreadable
    // manifest all give the same code, whereas a port that can't be resolved keeps its own.
    const { platform, setting } = this.#ports;
    const refused = { code: 'listener_descriptor_invalid' } as const;
    try {
      const binding = this.#ports.descriptor();
      binding.assertCurrent();
      const manifest = this.#ports.manifest();
      const { profileId } = this.#identity;
      const row = pluginNativeProfileById(manifest, profileId, platform);
      if (!row || !machineGatewayProfilePinned(manifest, platform, this.#identity)) return refused;
      const port = resolveMachineGatewayPort(manifest, platform, setting, profileId);
      if (!port.ok) return { code: port.code };
      // The key includes the authority digest, so a profile with a different digest is elected
      // separately.
      const key = ApplicationListenerElection.key(profileId, row.authorityDigest);
      return { binding, key, listener: row.profile.listener };
    } catch {
      return refused;
    }
  }

  /**
   * Turns a refusal into a role. Owned elsewhere means following and polling, a port held by a
   * foreign program sets no timer, and anything else is degraded and retried.
   */
  async #refused(consumer: GatewayConsumer, code: string, key: string): Promise<void> {
    if (code === 'listener_owned_elsewhere') {
      // The journal may no longer name the owner by now; generation 0 and empty names then stand
      // for an unknown one.
      const owner = this.#journal.elsewhere(key) ?? { instanceId: '', generation: 0, version: '' };
      this.#windows.setRole(consumer, 'follower', 'compatible-leader', owner);
      this.#schedule(this.#timings.followerPollMs);
      return await this.#follow();
    }
    if (code === 'listener_unavailable') return this.#windows.setRole(consumer, 'foreign-conflict', code, null);
    this.#windows.setRole(consumer, 'degraded', code, null);
    this.#schedule(this.#timings.retryMs);
  }

  /** The first holder leads in this application. */
  #republish(): void {
    const { instanceId, version } = this.#ports;
    const { incarnation } = this.#own;
    const owner = incarnation === null ? null : { instanceId, generation: incarnation, version: version() };
    // The order of the active windows decides. If `a`, `b` and `c` hold leases and `a` gives up
    // its own, `b` becomes leader and `c` stays follower. Windows without a lease keep their role.
    const [leader, ...others] = this.#windows.active().filter(({ lease }) => lease);
    if (leader) this.#windows.setRole(leader, 'leader', 'bind-complete', owner);
    for (const consumer of others) this.#windows.setRole(consumer, 'follower', 'same-application-owner', owner);
  }

  /** Reaches the gateway of another application, once that has proved to be the one in the journal. */
  async #follow(): Promise<void> {
    // Any error counts as not found, so a gateway that has stopped answering is dropped rather
    // than kept.
    const remote = await this.#findRemote().catch(() => null);
    // An own process may have started during the health request. `beforeSpawn` has cleared
    // `#remote` by then, and the late answer must not set it again.
    if (this.#isShuttingDown || this.#own.incarnation !== null) return;
    this.#remote = remote;
    await this.#relays.sync();
  }

  async #findRemote(): Promise<RelayTarget | null> {
    const binding = this.#ports.descriptor();
    const peer = this.#electionKey === null ? null : this.#journal.elsewherePeer(this.#electionKey);
    const port = this.#port();
    if (!peer || port === null || this.#own.incarnation !== null) return null;
    const { token, generation, instanceId } = peer;
    // Same generation and token with a current binding: the known target is returned, which spares
    // a health request at every poll.
    if (this.#remote?.generation === generation && this.#remote.token === token && !isStale(this.#remote.binding)) {
      return this.#remote;
    }
    const { routes, bounds } = binding.asset;
    const health = await getJson(port, routes.health, bounds.healthMs, binding);
    // The token goes into a target only after the program on the port has answered as the instance
    // and generation that the journal names.
    const isOwner = machineGatewayHealthMatches(health, binding, instanceId, generation, true);
    return isOwner ? { kind: 'peer', port, token, generation, binding } : null;
  }

  async #retry(): Promise<void> {
    const key = this.#electionKey;
    // The election couldn't tell whether its old listener had closed. A confirmed close in the
    // journal settles that and lets it elect again.
    if (key !== null && this.#election.snapshot(key).state === 'uncertain') {
      // `Promise.try` turns a synchronous throw of the read into a rejection, so the `catch`
      // covers both.
      const entry = await Promise.try(() => this.#journal.read(key)).catch(() => null);
      // Another application that has the gateway has found the port free.
      if (entry?.closeConfirmed || entry?.elsewhere) await this.#election.acknowledgeUncertain(key).catch(() => false);
    }
    // Windows are tried one after the other.
    for (const consumer of this.#windows.active()) {
      if (consumer.lease || !RETRIED.includes(consumer.role)) continue;
      const wasFollower = consumer.role === 'follower';
      // It may have set the very timer that brought this here, and sets no other.
      const isUnderWay = this.#attempts.has(consumer);
      await this.#attempt(consumer);
      if (isUnderWay && !consumer.lease) this.#schedule(this.#timings.retryMs);
      if (wasFollower && consumer.lease) this.#republish();
    }
  }

  /**
   * Answers whether the listener of this incarnation is gone. For one that isn't the running one,
   * a free port is the proof.
   */
  async #stopOwner(incarnation: number): Promise<boolean> {
    if (this.#own.incarnation !== incarnation) return !(await isPortTaken(this.#port()));
    const stopped = this.#own.stop(() => {
      for (const consumer of this.#windows.all()) {
        if (consumer.lease?.incarnation === incarnation) this.#losesLease(consumer, 'owned-listener-stopped');
        else if (!consumer.lease && consumer.role === 'leader') {
          this.#windows.setRole(consumer, 'stopped', 'local-stop', null);
        }
      }
    });
    // The relays to the own process are closed before its end is awaited; those to a peer are left
    // alone.
    this.#relays.closeAll(({ kind }) => kind === 'owner');
    return await stopped;
  }

  /**
   * Runs when the process has ended. Windows lose their leases before the election hears of it,
   * and the retry set at the end brings those that still want the gateway back.
   */
  async #ownerExited(incarnation: number): Promise<void> {
    this.#relays.closeAll(({ kind }) => kind === 'owner');
    const leases = this.#windows.all().map((consumer) => this.#losesLease(consumer, 'owned-process-exited'));
    this.#relays.refreshServing();
    // Taken from a lost lease if there was one, since `#electionKey` may have moved on to another
    // key since.
    const { key } = leases.find((lease) => lease !== null) ?? { key: this.#electionKey };
    if (key !== null) await this.#election.ownerExited(key, incarnation);
    this.#schedule(this.#timings.retryMs);
  }

  /** The window's claim has ended with its incarnation. A window that still wants the gateway tries again. */
  #losesLease(consumer: GatewayConsumer, reason: string): ApplicationListenerLease | null {
    const { lease } = consumer;
    if (!lease) return null;
    consumer.lease = null;
    this.#windows.setRole(consumer, consumer.desired ? 'taking-over' : 'stopped', reason, null);
    if (consumer.desired) this.#schedule(this.#timings.retryMs);
    return lease;
  }

  /** One timer for all windows; the earliest wish counts. */
  #schedule(delayMs: number): void {
    // With a retry due at 5000, a wish for 3000 replaces it and one for 8000 is dropped, as the
    // earlier run covers it.
    const at = performance.now() + delayMs;
    if (this.#isShuttingDown || (this.#retryTimer && this.#retryTimer.at <= at)) return;
    if (this.#retryTimer) clearTimeout(this.#retryTimer.timer);
    const run = (): void => {
      // Cleared before the retry runs, so that the retry can set the next one.
      this.#retryTimer = null;
      this.#inBackground(this.#retry());
    };
    // Unreferenced, so a pending retry doesn't keep the application from exiting.
    this.#retryTimer = { at, timer: setTimeout(run, delayMs).unref() };
  }

  #syncLater(): void {
    if (this.#isShuttingDown) return;
    // A sync that is already pending serves later wishes too and isn't postponed by them.
    this.#syncTimer ??= setTimeout(() => {
      this.#syncTimer = null;
      this.#inBackground(this.#relays.sync());
    }, this.#timings.retryMs).unref();
  }

  #inBackground(work: Promise<unknown>): void {
    // Nobody awaits this work, so a failure is reported here instead of becoming an unhandled
    // rejection.
    work.catch((error: unknown) =>
      this.#report({ code: 'machine_gateway_failed', message: 'The machine gateway could not be kept running', error }),
    );
  }

  /**
   * Resolved at every call, which is how a changed setting gets noticed. Null means that the
   * setting or the manifest gives no usable port.
   */
  #port(): number | null {
    const { manifest, platform, setting } = this.#ports;
    const port = resolveMachineGatewayPort(manifest(), platform, setting, this.#identity.profileId);
    return port.ok ? port.port : null;
  }

  #endpoint(): string | null {
    return resolveMachineGatewayConfiguration(this.#ports)?.endpoint ?? null;
  }

  #dispatched(): void {
    this.#ports.onDispatchedEffect?.(this.#identity.provider.pluginId);
  }

  #report(failure: Parameters<ReportGateway>[0]): void {
    this.#ports.report?.(failure);
  }
}
