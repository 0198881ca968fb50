import { randomUUID } from 'node:crypto';
import type { DebugBreakpointRequest } from '#contracts/shared/debug/records.ts';
import { failuresIn } from '#core/shared/lifecycle/settle-all.ts';
import type { DebugManager } from '../../../developer/debug/manager.ts';
import type { DirectoryIdentity } from '../../../platform/paths/directory-identity.ts';

/** A debug session that an agent started. It lives until its attempt ends. */
export class AgentDebugEntry {
  /** Under this name the manager keeps its breakpoints. */
  readonly owner = `ide-agent-${randomUUID()}`;
  readonly attempt: string;
  readonly snapshot: DirectoryIdentity;
  readonly revision: string;
  readonly manager: DebugManager;
  readonly points = new Map<string, readonly DebugBreakpointRequest[]>();
  readonly #ended: (entry: AgentDebugEntry) => void;
  /** Resolves once no start is under way. */
  starting: Promise<unknown> = Promise.resolve();
  admissionId: string | null = null;
  sessionId: string | null = null;
  #cleanup: Promise<void> | undefined;

  constructor(
    given: Pick<AgentDebugEntry, 'attempt' | 'snapshot' | 'revision' | 'manager'>,
    ended: (entry: AgentDebugEntry) => void,
  ) {
    this.attempt = given.attempt;
    this.snapshot = given.snapshot;
    this.revision = given.revision;
    this.manager = given.manager;
    this.#ended = ended;
  }

  get disposed(): boolean {
    return this.#cleanup !== undefined;
  }

  /** Stops the session, also one that is only starting. Later calls answer the first one's end. */
  cleanup(): Promise<void> {
    this.#cleanup ??= this.#end();
    return this.#cleanup;
  }

  async #end(): Promise<void> {
    if (this.admissionId !== null) this.manager.cancelStart(this.admissionId);
    await this.starting;
    const steps = await Promise.allSettled([
      this.sessionId === null ? undefined : this.manager.stop(this.sessionId),
      this.manager.clearTemporaryBreakpoints(this.owner),
    ]);
    // Until now its session could be taken for one of the person's.
    this.#ended(this);
    const failures = failuresIn(steps);
    if (failures.length > 0) throw new AggregateError(failures, 'Agent debug cleanup failed');
  }
}
