/**
 * Agents' tools that run in a terminal, in a lease's private copy. The host keeps what is started and where; a window
 * gets a token, with which it starts it once.
 */
import { randomUUID } from 'node:crypto';
import path from 'node:path';
import type { LeaseAnswer, LeaseTerminalLaunch } from '#contracts/shared/ai-tasks/leases.ts';
import { failuresIn } from '#core/shared/lifecycle/settle-all.ts';
import { GENERATION_GONE, leaseFailure, leaseSuccess, NO_SUCH_LEASE, wrongState } from './answers.ts';
import type { InteractiveJoin, LeaseOwner, LeaseRecord, LeaseSession, RedeemedLeaseLaunch } from './contract.ts';
import type { LeaseCore } from './core.ts';
import { leaseDirectory, type LeaseDirectory } from './lease-files.ts';
import { AGENT_WORKSPACE_LEASE_LIMITS } from './limits.ts';
import { isMutableBeforeScan } from './states.ts';

/**
 * The record functions come straight from LeaseCore, so the runs work on the same records and the
 * same per-lease queue as its other users.
 */
export interface InteractiveRunPorts extends Pick<
  LeaseCore,
  'load' | 'owned' | 'get' | 'serial' | 'write' | 'snapshot'
> {
  /** Milliseconds. */
  readonly clock: () => number;
  /**
   * The join that this makes must call `onEnd` once its process is certain to be gone. That call
   * is what takes the join out of the sessions.
   */
  readonly createJoin: (onEnd: () => void) => InteractiveJoin;
}

/**
 * `expiresAt` is a moment of the ports' clock, in milliseconds. A token is gone from that very
 * moment on, since #evict compares with `<=`.
 */
interface PendingRun {
  readonly leaseId: string;
  readonly spec: LeaseTerminalLaunch;
  readonly expiresAt: number;
}

/**
 * A terminal starts in two steps. openInteractive checks the command and keeps it under a token;
 * consumeRunToken trades that token for the command, its directory and a join that follows the
 * process. openSession takes the second step at once for an owner, without a token. Both end in
 * #begin, so both leave a join behind, and join() can later stop what was started.
 */
export class LeaseInteractiveRuns {
  readonly #ports: InteractiveRunPorts;
  /**
   * Holds at most one token for a lease, since openInteractive revokes the older ones right before
   * it adds its own.
   */
  readonly #tokens = new Map<string, PendingRun>();
  /**
   * A lease has an entry just while its set holds a join. isRunning relies on that and looks at
   * the key alone.
   */
  readonly #sessions = new Map<string, Set<InteractiveJoin>>();

  constructor(ports: InteractiveRunPorts) {
    this.#ports = ports;
  }

  /** The caller has proven whose lease it is. */
  async openInteractive(
    leaseId: string,
    spec: LeaseTerminalLaunch,
  ): Promise<LeaseAnswer<{ readonly runToken: string }>> {
    await this.#ports.load();
    if (!this.#ports.get(leaseId)) return NO_SUCH_LEASE;
    return await this.#ports.serial(leaseId, async (record) => {
      // The state is judged inside the lease's queue, on the record that it hands over, because it
      // may have changed while this call waited.
      const refusal = runRefusal(record, 'opens an interactive run');
      if (refusal) return refusal;
      const { command, args, relativeCwd, env } = spec;
      // The types promise this already, but the spec is checked again at run time: a single string
      // as `args`, or a number among them, is refused before the spread below could take it apart.
      const isArgv = Array.isArray(args) && args.every((argument) => typeof argument === 'string');
      if (typeof command !== 'string' || !path.isAbsolute(command) || !isArgv) {
        return leaseFailure('workspace_request_invalid', 'an interactive run is an absolute command and argv');
      }
      const directory = await this.#directoryOf(record, relativeCwd);
      if (!directory.ok) return leaseFailure(directory.code, directory.detail);
      // Older tokens go after the checks have passed, so a refused request leaves an earlier token
      // of the lease usable.
      this.#evict();
      this.revoke(leaseId);
      const runToken = randomUUID();
      // The spec is copied and frozen, so a caller that changes its own arguments or environment
      // afterwards can't change what the token starts. With a lifetime of 60,000 ms, a token made
      // at 1,000 is refused from 61,000 on.
      this.#tokens.set(runToken, {
        leaseId,
        spec: Object.freeze({
          ...spec,
          args: Object.freeze([...args]),
          ...(env && { env: Object.freeze({ ...env }) }),
        }),
        expiresAt: this.#ports.clock() + AGENT_WORKSPACE_LEASE_LIMITS.runTokenTtlMs,
      });
      return leaseSuccess({ runToken });
    });
  }

  /** Where the runtime of an agent works. Its path stays in the host. */
  async runtimeDirectory(owner: LeaseOwner, leaseId: string): Promise<LeaseAnswer<{ readonly directory: string }>> {
    await this.#ports.load();
    if (!this.#ports.owned(owner, leaseId)) return NO_SUCH_LEASE;
    return await this.#ports.serial(leaseId, async (record) => {
      const refusal = runRefusal(record, 'hosts an agent runtime');
      if (refusal) return refusal;
      const directory = await this.#directoryOf(record);
      if (!directory.ok) return leaseFailure(directory.code, directory.detail);
      // Other states that runRefusal lets through stay as they are. No join is registered here, so
      // isRunning does not count the agent's runtime.
      if (record.state === 'ready') await this.#ports.write(record, { state: 'running' });
      return leaseSuccess({ directory: directory.cwd });
    });
  }

  /** Spends the token, whatever the answer. */
  async consumeRunToken(runToken: string, expectedLeaseId?: string): Promise<RedeemedLeaseLaunch | null> {
    this.#evict();
    const pending = this.#tokens.get(runToken);
    if (!pending) return null;
    // Deleted before the first await, so of two calls with the same token the second finds
    // nothing. A call that expects another lease has spent it too.
    this.#tokens.delete(runToken);
    const { leaseId, spec } = pending;
    if (expectedLeaseId !== undefined && expectedLeaseId !== leaseId) return null;
    await this.#ports.load();
    if (!this.#ports.get(leaseId)) return null;
    // State and directory are checked anew, since either may have changed after the token was
    // given out. A refusal becomes null here, without its code.
    const session = await this.#ports.serial(leaseId, (record) => this.#begin(record, spec.relativeCwd));
    if (!session.ok) return null;
    const { command, args, env } = spec;
    // The caller gets fresh copies of the arguments and the environment, which it may change,
    // unlike the frozen ones that were kept.
    return Object.freeze({ command, args: [...args], ...session.value, ...(env && { env: { ...env } }) });
  }

  async openSession(owner: LeaseOwner, leaseId: string): Promise<LeaseAnswer<LeaseSession>> {
    await this.#ports.load();
    if (!this.#ports.owned(owner, leaseId)) return NO_SUCH_LEASE;
    return await this.#ports.serial(leaseId, (record) => this.#begin(record));
  }

  ownsRunToken(runToken: string): boolean {
    // Expired tokens are dropped first, or one that can't be spent any more would still count as
    // owned.
    this.#evict();
    return this.#tokens.has(runToken);
  }

  /** Ends all terminals of a lease. Fails when one of them may still run. */
  async join(leaseId: string): Promise<void> {
    // Unspent tokens go first, so that none of them can be redeemed while the running terminals
    // are being stopped.
    this.revoke(leaseId);
    // A copy of the set, because joins take themselves out of it as they end. All are waited for
    // even if one fails, and the failures are then thrown together under one code.
    const joins = [...(this.#sessions.get(leaseId) ?? [])];
    const failures = failuresIn(await Promise.allSettled(joins.map(async (join) => await join.stopAndJoin())));
    if (failures.length > 0) {
      const code = 'workspace_interactive_process_join_unconfirmed';
      throw Object.assign(new AggregateError(failures, code), { code });
    }
  }

  /** Takes back the tokens that nobody has spent. */
  revoke(leaseId: string): void {
    for (const [token, pending] of this.#tokens) if (pending.leaseId === leaseId) this.#tokens.delete(token);
  }

  /**
   * Adds a join to the lease's set, which is made for the first one. The join removes itself
   * through its `onEnd`.
   */
  registerInteractiveSession({ leaseId }: Pick<LeaseRecord, 'leaseId'>): InteractiveJoin {
    const joins = this.#sessions.get(leaseId) ?? new Set();
    const join = this.#ports.createJoin(() => {
      joins.delete(join);
      // The set is compared as well as its size: an old join may report its end again after its
      // set was dropped, and must not remove a newer set of the same lease.
      if (joins.size === 0 && this.#sessions.get(leaseId) === joins) this.#sessions.delete(leaseId);
    });
    joins.add(join);
    this.#sessions.set(leaseId, joins);
    return join;
  }

  isRunning(leaseId: string): boolean {
    return this.#sessions.has(leaseId);
  }

  async #begin(record: LeaseRecord, relativeCwd?: string): Promise<LeaseAnswer<LeaseSession>> {
    const refusal = runRefusal(record, 'opens an interactive run');
    if (refusal) return refusal;
    const directory = await this.#directoryOf(record, relativeCwd);
    if (!directory.ok) return leaseFailure(directory.code, directory.detail);
    // The join is registered before the record is written, so isRunning is already true when the
    // state becomes `running`. If the write fails, spawnFailed ends the join, as no process has
    // started, and the lease does not stay marked as running.
    const processJoin = this.registerInteractiveSession(record);
    try {
      if (record.state === 'ready') await this.#ports.write(record, { state: 'running' });
    } catch (error) {
      processJoin.spawnFailed(error);
      throw error;
    }
    return leaseSuccess({ cwd: directory.cwd, processJoin });
  }

  /**
   * Takes the directory from the lease's snapshot, so a lease whose copy no longer exists is
   * answered with GENERATION_GONE.
   */
  async #directoryOf(record: LeaseRecord, relativeCwd?: string): Promise<LeaseDirectory> {
    const snapshot = await this.#ports.snapshot(record);
    return snapshot ? leaseDirectory(snapshot.layout.workspace, relativeCwd) : GENERATION_GONE;
  }

  #evict(): void {
    const now = this.#ports.clock();
    for (const [token, { expiresAt }] of this.#tokens) if (expiresAt <= now) this.#tokens.delete(token);
  }
}

/**
 * Null means that a terminal or a runtime may start. The mode is looked at first, so a direct
 * lease gets the answer about its mode, whatever its state.
 */
function runRefusal({ mode, backend, state }: LeaseRecord, what: string) {
  if (mode !== 'isolated') return leaseFailure('workspace_mode_not_enforceable', `only an isolated lease ${what}`);
  return backend === 'host' && isMutableBeforeScan(state) ? null : wrongState(state);
}
