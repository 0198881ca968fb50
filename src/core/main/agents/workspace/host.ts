/** The leases of agents' workspaces: one object for the whole host, put together from what each of its files does. */
import type { LeaseAnswer, LeaseView } from '#contracts/shared/ai-tasks/leases.ts';
import { type Clock, systemClock } from '#core/shared/lifecycle/clock.ts';
import { recoveryCapacityIssue } from '../containment/capacity/ceilings.ts';
import type { CapacityRefusal } from '../containment/capacity/footprint.ts';
import { pendingRecoveries } from '../containment/capacity/held.ts';
import { AGENT_WORKSPACE_CAPACITY } from '../containment/capacity/limits.ts';
import type { AgentWorkspaceSharedCapacity } from '../containment/capacity/shared-capacity.ts';
import type { ContainedRoute, ContainedRunOptions, ContainedRuntime } from '../containment/route/contract.ts';
import type { WorkspaceSnapshot } from '../containment/snapshot/contract.ts';
import type { SnapshotGit } from '../../platform/process/tools/snapshot-git.ts';
import { leaseSuccess } from './answers.ts';
import { LeaseApplies } from './applying.ts';
import { ContainedLeases, type ContainedRunAnswer } from './contained.ts';
import type {
  AgentWorkspaceLeases,
  InteractiveJoin,
  LeaseOwner,
  LeaseRecord,
  LeaseRecoveryReport,
} from './contract.ts';
import { isOwnedBy, LeaseCore } from './core.ts';
import { LeaseDeliveries } from './delivery/deliveries.ts';
import type { PersonGit } from './delivery/person-git.ts';
import { LeaseEndings } from './endings.ts';
import { createInteractiveJoin } from './interactive-join.ts';
import { LeaseInteractiveRuns } from './interactive-runs.ts';
import { LeaseOpenings, originKeyOf } from './opening.ts';
import type { DurableBoundary } from './records.ts';
import { LeaseRecovery } from './recovery.ts';
import { LeaseScans } from './scanning.ts';
import { LeaseSessionCheckpoints, type PublicationOutcome } from './session-checkpoints.ts';
import { LeaseSessionWorkspace } from './session-workspace.ts';
import { isLiveAgentWorkspaceState } from './states.ts';
import { LeaseVerificationCopies } from './verification/copies.ts';
import { createLeaseViews } from './views.ts';
import { LeaseWorkspaceEdits } from './workspace-edits.ts';
import { LeaseWorkstreams } from './workstreams.ts';

/**
 * What the host needs from its surroundings. Only storeRoot, git and person must be given, and the
 * latter two may be null. The same object is spread into the core, so a port added here reaches
 * the core as well.
 */
export interface AgentWorkspaceLeasePorts {
  /**
   * The folder that holds the leases' records and copies. It is also the place for which shared
   * capacity is asked before a copy of a project is made.
   */
  readonly storeRoot: string;
  /** For reading repositories that nobody vouches for. Null on a machine without Git. */
  readonly git: SnapshotGit | null | (() => Promise<SnapshotGit | null>);
  /**
   * Goes to the deliveries, which commit and push on the person's behalf.
   */
  readonly person: PersonGit | null;
  /** Told the plugin just before something leaves its workspace. */
  readonly onDispatchedEffect?: (pluginId: string) => unknown;
  /**
   * Used by the scans; left out, it is the platform of the running process.
   */
  readonly platform?: NodeJS.Platform;
  /** Without it nothing is counted but this store's own unresolved applies. */
  readonly sharedCapacity?: AgentWorkspaceSharedCapacity;
  /** Told of each file of a project that an apply has moved, by its paths. */
  readonly onMoved?: (from: string, to: string) => unknown;
  /** Whether the origin lies in a project that is open here. */
  readonly originInProject?: (originRoot: string) => boolean;
  /**
   * Makes the handle by which a terminal is stopped and waited for. The handle has to call onEnd
   * once the terminal is gone, or has failed to start, because scans wait for that.
   */
  readonly createInteractiveJoin?: (onEnd: () => void) => InteractiveJoin;
  /** Runs agents in a sandbox. Without it, or where it answers null, no lease can be given over to one. */
  readonly route?: () => Promise<ContainedRoute | null>;
  /** Without it a session's change of files and ledger that was cut short waits for a host that has one. */
  readonly publicationOutcome?: PublicationOutcome;
  /**
   * Called by the recovery with the lease concerned. Without it such errors are dropped.
   */
  readonly reportFailure?: (leaseId: string, error: unknown) => void;
  readonly observe?: DurableBoundary;
  /**
   * Gives the times in the records and also decides when a run token has expired, so a test can
   * move both together.
   */
  readonly clock?: Clock;
}

/**
 * Takes the signature of an operation from the contract. The properties below can then pass on
 * their arguments without repeating them, and a change of the contract shows up as a type error
 * here.
 */
type Operation<Name extends keyof AgentWorkspaceLeases> = AgentWorkspaceLeases[Name];

/**
 * Builds the parts that do the work, joins them through one shared core and passes each operation
 * on to the part in charge. It adds little of its own: the single recovery, the serial status, the
 * capacity for recoveries and the questions that need several parts at once, such as which copies
 * are live and which leases can go to another host. Operations wait for the recovery, and the
 * parts see each other's changes because they use the same records. At the end of the host, settle
 * comes before dispose.
 */
export class AgentWorkspaceLeaseHost implements AgentWorkspaceLeases {
  /**
   * Shared by all parts. Two cores would mean two sets of records and two queues for each lease,
   * and calls would no longer wait for one another.
   */
  readonly #core: LeaseCore;
  readonly #contained: ContainedLeases;
  /**
   * Undefined when the host counts for itself, which recoveryIssue then does from its own records.
   */
  readonly #capacity: AgentWorkspaceSharedCapacity | undefined;
  readonly #runs: LeaseInteractiveRuns;
  readonly #openings: LeaseOpenings;
  readonly #edits: LeaseWorkspaceEdits;
  readonly #scans: LeaseScans;
  readonly #endings: LeaseEndings;
  readonly #applies: LeaseApplies;
  readonly #deliveries: LeaseDeliveries;
  /**
   * Its map of open copies is also read by liveGenerations and releaseIdle, since these copies are
   * not part of the leases' records.
   */
  readonly #copies: LeaseVerificationCopies;
  readonly #streams: LeaseWorkstreams;
  readonly #sessions: LeaseSessionWorkspace;
  readonly #checkpoints: LeaseSessionCheckpoints;
  readonly #recovery: LeaseRecovery;
  /**
   * The recovery that is running or has succeeded. It is undefined before the first call and again
   * after a failure.
   */
  #recovered: Promise<LeaseRecoveryReport> | undefined;

  /**
   * Builds the parts in the order in which they need each other: the core first, the endings
   * before the applies and workstreams that use them, and the recovery last, because it is given
   * most of the others. Callbacks that reach for a field of this object look it up only when
   * called, by which time it is set.
   */
  constructor(ports: AgentWorkspaceLeasePorts) {
    const { sharedCapacity, clock = systemClock, platform = process.platform } = ports;
    const { onDispatchedEffect = () => {}, createInteractiveJoin: createJoin = createInteractiveJoin } = ports;
    this.#capacity = sharedCapacity;
    // The core and the contained leases need each other: the views ask for a contained review, and
    // the contained leases are built on the core. The arrow function breaks the circle, as it
    // reads the field only when a view is made. The recovery is reached in the same way, long
    // before its own part exists.
    const core = new LeaseCore(
      { ...ports, now: () => new Date(clock.now()).toISOString(), recovered: () => this.recover() },
      createLeaseViews((record) => this.#contained.review(record)),
    );
    this.#core = core;
    const contained = new ContainedLeases(core, { route: ports.route ?? (async () => null), onDispatchedEffect });
    this.#contained = contained;
    const { generationsRoot } = core.snapshots;
    // The runs get single functions instead of the whole core, so what they can do to a record is
    // limited to this list.
    this.#runs = new LeaseInteractiveRuns({
      load: () => core.load(),
      owned: (owner, leaseId) => core.owned(owner, leaseId),
      get: (leaseId) => core.get(leaseId),
      serial: (leaseId, work) => core.serial(leaseId, work),
      write: (record, patch) => core.write(record, patch),
      snapshot: (record) => core.snapshot(record),
      clock: () => clock.now(),
      createJoin,
    });
    const runs = this.#runs;
    // Asks for room before a copy is made. A refusal is handed back, and null means that the
    // opening may go on. Without shared capacity the optional call gives undefined, which becomes
    // null, so nothing is refused here.
    this.#openings = new LeaseOpenings(core, async (record, capture) => {
      // True for read-only and for direct leases alike. A direct lease writes to the project, but
      // its copy only serves for comparison.
      const readOnly = record.mode !== 'isolated';
      return (
        (await sharedCapacity?.reserveSnapshot(originKeyOf(record), capture, ports.storeRoot, {
          readOnly,
          automation: record.automation,
        })) ?? null
      );
    });
    this.#edits = new LeaseWorkspaceEdits(core);
    this.#scans = new LeaseScans(core, { runs, contained, platform });
    this.#endings = new LeaseEndings(core, { runs, contained });
    // Takes the endings, because a lease whose changes have been applied goes on to be closed.
    this.#applies = new LeaseApplies(core, {
      contained,
      endings: this.#endings,
      onDispatchedEffect,
      // With shared capacity a place for a possible recovery is reserved for the installation.
      // Without it the unresolved applies of this store are counted instead, and nothing is
      // reserved.
      reserveRecovery: async ({ owner }) =>
        sharedCapacity ? await sharedCapacity.reserveRecovery(owner.installationId) : await this.recoveryIssue(owner),
    });
    this.#deliveries = new LeaseDeliveries(core, { person: ports.person, onDispatchedEffect });
    // Works like the room for openings, but with an estimate for a single generation, counted
    // against the origin of the lease.
    this.#copies = new LeaseVerificationCopies(
      core,
      async (record, estimate) =>
        (await sharedCapacity?.reserveGeneration(originKeyOf(record), estimate, generationsRoot)) ?? null,
    );
    this.#streams = new LeaseWorkstreams(core, this.#endings, runs);
    this.#sessions = new LeaseSessionWorkspace(core, {
      openings: this.#openings,
      discard: (record) => this.#endings.discardRecord(record),
    });
    // The answer conflict is the cautious default: a host that cannot tell how a publication ended
    // does not claim that it succeeded or failed.
    this.#checkpoints = new LeaseSessionCheckpoints(core, ports.publicationOutcome ?? (async () => 'conflict'));
    // Gets the other parts because a lease may have been cut short at any of their steps, and each
    // of them knows how to finish or undo its own.
    this.#recovery = new LeaseRecovery(core, {
      openings: this.#openings,
      scans: this.#scans,
      applies: this.#applies,
      endings: this.#endings,
      checkpoints: this.#checkpoints,
      contained,
      copies: this.#copies,
      reportFailure: ports.reportFailure ?? (() => {}),
    });
  }

  /** Runs once, unless it fails. Every operation waits for its end. */
  readonly recover = (): Promise<LeaseRecoveryReport> => {
    // The promise is stored at once, so calls that arrive during the recovery share it instead of
    // starting a second one. If it fails, the callers that wait get the error, and the field is
    // emptied so that the next call tries again.
    this.#recovered ??= this.#recovery.recover().catch((error: unknown) => {
      this.#recovered = undefined;
      throw error;
    });
    return this.#recovered;
  };

  /**
   * These properties are arrow functions, so they keep their host when they are passed around on
   * their own. They are set before the body of the constructor runs and therefore must look up
   * their part at the time of the call.
   */
  readonly open: Operation<'open'> = (...given) => this.#openings.open(...given);
  readonly close: Operation<'close'> = (...given) => this.#endings.close(...given);
  readonly discard: Operation<'discard'> = (...given) => this.#endings.discard(...given);
  /**
   * Finds a lease by its task and attempt instead of its id. This is how a host takes over a lease
   * that another one has let go.
   */
  readonly reattach: Operation<'reattach'> = (...given) => this.#streams.reattachAttempt(...given);
  /**
   * Goes through the lease's queue, so the view shows the state between two operations and not in
   * the middle of one. The owner is checked on the way.
   */
  readonly status: Operation<'status'> = (owner, leaseId) =>
    this.#core.ownedSerial(owner, leaseId, async (record) => {
      // A contained lease can move on in its sandbox without a call to this host, so its record is
      // brought up to date first. The view must be made from the record that comes back, not from
      // the older one.
      const current = record.backend === 'contained' ? await this.#contained.sync(record) : record;
      return leaseSuccess(await this.#core.view(current));
    });

  readonly readFile: Operation<'readFile'> = (...given) => this.#edits.readFile(...given);
  readonly writeFile: Operation<'writeFile'> = (...given) => this.#edits.writeFile(...given);
  readonly mutateSnapshotFile: Operation<'mutateSnapshotFile'> = (...given) => this.#edits.mutateSnapshotFile(...given);

  /**
   * Ends the programs that run in the lease before the copy is read, as otherwise they could
   * change files that have already been looked at.
   */
  readonly scan: Operation<'scan'> = (...given) => this.#scans.scan(...given);
  readonly preparedEdit: Operation<'preparedEdit'> = (...given) => this.#scans.preparedEdit(...given);
  readonly apply: Operation<'apply'> = (...given) => this.#applies.apply(...given);
  /**
   * Can change the person's files, so it runs as a change of the project, which settle waits for.
   */
  readonly resolveRecovery: Operation<'resolveRecovery'> = (...given) =>
    this.#core.changeProject(() => this.#applies.resolveRecovery(...given));
  readonly commit: Operation<'commit'> = (...given) => this.#deliveries.commit(...given);
  readonly push: Operation<'push'> = (...given) => this.#deliveries.push(...given);
  readonly reconcilePush: Operation<'reconcilePush'> = (...given) => this.#deliveries.reconcilePush(...given);
  readonly verificationCopy: Operation<'verificationCopy'> = (...given) => this.#copies.verificationCopy(...given);

  /**
   * While a workstream holds a lease, an apply or discard that does not name it is refused. The
   * lease can thus outlive the task that opened it.
   */
  readonly retainWorkstream: Operation<'retainWorkstream'> = (...given) => this.#streams.retain(...given);
  readonly releaseWorkstream: Operation<'releaseWorkstream'> = (...given) => this.#streams.release(...given);
  readonly discardWorkstream: Operation<'discardWorkstream'> = (...given) => this.#streams.discard(...given);
  readonly continueWorkstream: Operation<'continueWorkstream'> = (...given) => this.#streams.continue(...given);
  readonly bindWorkstreamAttempt: Operation<'bindWorkstreamAttempt'> = (...given) =>
    this.#streams.bindAttempt(...given);
  readonly reattachWorkstream: Operation<'reattachWorkstream'> = (...given) => this.#streams.reattach(...given);
  readonly workstreamEnd: Operation<'workstreamEnd'> = (...given) => this.#streams.end(...given);
  readonly joinWorkstreamRuns: Operation<'joinWorkstreamRuns'> = (...given) => this.#streams.joinRuns(...given);

  /**
   * Starts no program: it answers with a token that stands for the launch. The program's command,
   * arguments and folder are handed out when the token is redeemed through consumeRunToken, which
   * gives null for one that is replaced, expired or withdrawn.
   */
  readonly openInteractive: Operation<'openInteractive'> = (...given) => this.#runs.openInteractive(...given);
  readonly consumeRunToken: Operation<'consumeRunToken'> = (...given) => this.#runs.consumeRunToken(...given);
  readonly ownsRunToken: Operation<'ownsRunToken'> = (runToken) => this.#runs.ownsRunToken(runToken);
  /**
   * Also what releaseIdle goes by when it decides whether a lease is still needed here.
   */
  readonly hasRuns: Operation<'hasRuns'> = (leaseId) => this.#runs.isRunning(leaseId);
  readonly openSession: Operation<'openSession'> = (...given) => this.#runs.openSession(...given);
  readonly runtimeDirectory: Operation<'runtimeDirectory'> = (...given) => this.#runs.runtimeDirectory(...given);

  readonly assertSessionLease: Operation<'assertSessionLease'> = (...given) =>
    this.#sessions.assertSessionLease(...given);
  readonly sessionWorkstreamHolder: Operation<'sessionWorkstreamHolder'> = (...given) =>
    this.#sessions.sessionWorkstreamHolder(...given);
  readonly sessionAttemptBinding: Operation<'sessionAttemptBinding'> = (...given) =>
    this.#sessions.sessionAttemptBinding(...given);
  readonly sessionWorkspace: Operation<'sessionWorkspace'> = (...given) => this.#sessions.sessionWorkspace(...given);
  readonly registerSessionBaseline: Operation<'registerSessionBaseline'> = (...given) =>
    this.#sessions.registerSessionBaseline(...given);
  readonly retireSessionBaselines: Operation<'retireSessionBaselines'> = (...given) =>
    this.#sessions.retireSessionBaselines(...given);
  /**
   * Changes files of the project together with a session's ledger, so it is wrapped like
   * resolveRecovery and is waited for at the end of the host.
   */
  readonly runSessionCheckpoint: Operation<'runSessionCheckpoint'> = (...given) =>
    this.#core.changeProject(() => this.#checkpoints.run(...given));
  readonly ideAuthority: Operation<'ideAuthority'> = (...given) => this.#sessions.ideAuthority(...given);
  readonly ideVerificationAuthority: Operation<'ideVerificationAuthority'> = (...given) =>
    this.#sessions.ideVerificationAuthority(...given);

  /** Both are for host code that has proven whose lease it is. */
  admitContained(leaseId: string, runtime: ContainedRuntime): Promise<LeaseAnswer<LeaseView>> {
    return this.#contained.admit(leaseId, runtime);
  }

  /**
   * Only the id is given and no owner, so nothing here can turn away a caller with the wrong
   * lease.
   */
  runContained(leaseId: string, options?: ContainedRunOptions): Promise<ContainedRunAnswer> {
    return this.#contained.run(leaseId, options);
  }

  /**
   * Tells whether the installation may begin another apply, given those that are still unresolved.
   * Null means that there is room.
   */
  async recoveryIssue({ installationId }: LeaseOwner): Promise<CapacityRefusal | null> {
    // The count below reads the records from memory. Before they are loaded it could find none and
    // let an apply through that has to be refused.
    await this.#core.load();
    if (this.#capacity) return await this.#capacity.recoveryIssue(installationId);
    const { records, snapshots } = this.#core;
    // Looks at the records of all owners, with the path of each one's apply file. The installation
    // only comes in with the ceilings below.
    const pending = await pendingRecoveries(records.all(), snapshots.generationsRoot, (id) =>
      records.fileOf(id, '.apply'),
    );
    return recoveryCapacityIssue(pending, installationId, AGENT_WORKSPACE_CAPACITY);
  }

  /**
   * Names the copies that must not be cleared away, from the leases and from open verification
   * copies. An isolated lease gives readOnly false, and a direct one with a copy gives true. It
   * answers at once from the records in memory and loads nothing.
   */
  liveGenerations(): ReturnType<AgentWorkspaceLeases['liveGenerations']> {
    const leases = this.#core.records.all().flatMap((record) => {
      const { generationId, mode, state } = record;
      // A lease without a copy has nothing to keep, and one whose state is no longer live has
      // given up its claim. Both drop out through the empty list.
      if (generationId === null || !isLiveAgentWorkspaceState(state)) return [];
      return [{ generationId, origin: originKeyOf(record), readOnly: mode !== 'isolated' }];
    });
    // The map has the generation as its key, which is why the id is taken from there and not from
    // the entry.
    const copies = [...this.#copies.open].map(([generationId, { origin }]) => ({ generationId, origin }));
    return [...leases, ...copies];
  }

  /** The copy that a lease worked in, for another lease of the same owner, project and task or workstream. */
  async source(record: LeaseRecord, generationId: string): Promise<WorkspaceSnapshot | null> {
    // All conditions must hold: same generation, live, same owner, same origin, and a shared task
    // or workstream. The workstream is compared only when the asking record has one. Otherwise two
    // unrelated tasks without a workstream would match, because null equals null.
    const found = this.#core.records
      .all()
      .find(
        (other) =>
          other.generationId === generationId &&
          isLiveAgentWorkspaceState(other.state) &&
          isOwnedBy(other, record.owner) &&
          originKeyOf(other) === originKeyOf(record) &&
          (other.taskId === record.taskId ||
            (record.workstreamId != null && other.workstreamId === record.workstreamId)),
      );
    // No match gives null, with no hint as to which condition failed.
    return found ? await this.#core.snapshot(found) : null;
  }

  /** Lets other hosts have the leases of projects that are no longer open here. */
  releaseIdle(): void {
    const { records } = this.#core;
    // Collected once before the loop, as the open copies are keyed by generation and not by lease.
    const copied = new Set([...this.#copies.open.values()].map(({ leaseId }) => leaseId));
    for (const leaseId of records.heldHere()) {
      const record = records.get(leaseId);
      // A running program or an open copy still uses the lease's files, even after the project was
      // closed. Another host that took the lease now would work on them at the same time.
      const isInUse = this.#runs.isRunning(leaseId) || copied.has(leaseId);
      // A lease that is in use stays, and so does one whose project is open here. An idle lease is
      // let go when its project is closed, and also when there is no record for it.
      if (!isInUse && !(record && this.#core.isInProject(record))) records.letGo(leaseId);
    }
  }

  /** Waits for the changes of the person's files that have begun, so that the end of the host leaves none half done. */
  settle(): Promise<void> {
    // Covers changes that have begun by the time of the call. The caller has to see to it that no
    // new ones are started afterwards.
    return this.#core.projectsSettled();
  }

  /** For the end of the host, once nothing works in the leases any more. */
  dispose(): void {
    // Gives up this host's hold on its leases, after which another host can reattach them. It
    // neither stops programs nor waits for changes, so both have to be done before.
    this.#core.records.dispose();
  }
}
