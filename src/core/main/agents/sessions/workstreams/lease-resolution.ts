/** In which lease a turn works, and whether it still may. */
import type { RunAttempt } from '#contracts/shared/ai-tasks/ledger/attempts.ts';
import type { TaskLedgerRecord } from '#contracts/shared/ai-tasks/ledger/records.ts';
import type { AgentWorkstream } from '#contracts/shared/ai-tasks/ledger/workstreams.ts';
import type { LeaseView } from '#contracts/shared/ai-tasks/leases.ts';
import { isAgentTaskId, isAgentToken } from '#contracts/shared/ai-tasks/values.ts';
import { isRecord, isWholeNumber } from '#contracts/shared/records/members.ts';
import { isSameFsPath } from '../../../platform/paths/comparable-path.ts';
import type { AgentSessionLedgerBridge } from '../../ledger/bridge/bridge.ts';
import type { AttemptIdentity, WorkstreamIdentity } from '../../ledger/bridge/contract.ts';
import type { AgentWorkspaceLeases, LeaseIdentity, LeaseOrigin, LeaseOwner } from '../../workspace/contract.ts';
import { leaseOwnerOf, type SessionProject } from '../../workspace/project/session-ports.ts';
import { agentSessionFailureCode } from '../host/failure-code.ts';
import { reviewError } from '../review/contract.ts';
import type { CapturedSessionCaller, SessionRequest } from '../service/contract.ts';
import type { LeaseBinding } from './workstreams.ts';

export interface LeaseResolutionPorts {
  readonly ledger: Pick<AgentSessionLedgerBridge, 'read' | 'reviews' | 'workstreams'>;
  readonly leases: AgentWorkspaceLeases;
  /** On whose behalf the running work is done. */
  readonly caller: () => CapturedSessionCaller;
  /**
   * Throws when the caller has been retired or the identity belongs to another owner or project.
   */
  readonly current: (identity: Pick<WorkstreamIdentity, 'ownerId' | 'projectKey'>) => void;
  readonly project: (identity: AttemptIdentity, caller: CapturedSessionCaller) => Promise<SessionProject>;
  readonly report: (code: string, error: unknown) => void;
}

/**
 * Told apart by which member is present: leaseId for a lease, reasonCode for a session that goes
 * on without one.
 */
export type TurnLease = LeaseBinding | { readonly reasonCode: string };

/**
 * The answer to a reattach that lets the host open a lease itself. Any other refusal is an error.
 */
const NO_LEASE = 'invalid_agent_workspace_lease_ref';
/** A folder without a commit, or a task that names another folder than the window's. */
const NOT_COMPARED = ['agent_session_base_revision_unavailable', 'agent_session_root_unavailable'];

/** A plugin opens leases under its own names of tasks and attempts, and its ledger has each of them once. */
export const leaseTaskId = (taskId: string): string => taskId;
/**
 * Ledger ids and lease ids are to be compared only through these two functions, as
 * resolveNativeAttempt and the retiring of baselines do. A change of naming then stays in one
 * place.
 */
export const leaseAttemptId = (attemptId: string): string => attemptId;

export function leaseIdentity({ taskId, attemptId }: AttemptIdentity): LeaseIdentity {
  return { taskId: leaseTaskId(taskId), attemptId: leaseAttemptId(attemptId) };
}

/**
 * The id alone is not enough; the generation has to match as well.
 */
const isAttempt =
  ({ attemptId, generation }: Pick<AttemptIdentity, 'attemptId' | 'generation'>) =>
  ({ id, generation: own }: RunAttempt): boolean =>
    id === attemptId && own === generation;

/**
 * Finds the lease of a turn along one of three ways: a terminal agent's through the review that
 * names its workstream, a workstream session's through its stream, and any other through a direct
 * lease of its own attempt. Only the last kind is remembered here. The caller is checked again
 * after waiting on the project or the leases, because it can be retired in the meantime.
 */
export class SessionLeaseResolution {
  readonly #ports: LeaseResolutionPorts;
  /**
   * Holds successful direct leases only, with the window that they go with.
   */
  readonly #slots = new Map<string, { readonly windowId: number; readonly binding: LeaseBinding }>();
  /**
   * Direct leases still being resolved. Two calls for the same attempt share one promise and so do
   * not open two leases.
   */
  readonly #openings = new Map<string, Promise<TurnLease>>();

  constructor(ports: LeaseResolutionPorts) {
    this.#ports = ports;
  }

  exactTask(input: SessionRequest, caller: CapturedSessionCaller): AttemptIdentity {
    caller.assertCurrent();
    const { taskId, attemptId, generation } = input;
    if (!isAgentTaskId(taskId) || !isAgentToken(attemptId) || !isWholeNumber(generation, 1)) {
      throw reviewError('agent_session_identity_invalid');
    }
    const { ownerId, projectKey } = caller;
    const identity = { ownerId, projectKey, taskId, attemptId, generation };
    // An earlier attempt stays in the record, so finding it proves too little. Once the task has
    // gone from generation 2 to 3, a request with 2 still finds its attempt but is refused here.
    if (this.#entryOf(identity).task.generation !== generation) throw reviewError('agent_session_stale');
    return identity;
  }

  /** A session may be resumed only where it was, and while that still stands. */
  resumeGuard(input: SessionRequest, caller: CapturedSessionCaller): void {
    const identity = this.exactTask(input, caller);
    const { session } = this.#entryOf(identity);
    const { workstreamId, workstream } = input;
    const stale = (): Error => reviewError('workstream_stale');
    // A session that worked in a stream must name the same one, still active. If there is no
    // session yet, a given stream must match by id and revision. A session that worked elsewhere
    // passes without a look at the stream.
    if (session?.workspace.kind === 'workstream') {
      const stream = this.#stream(identity, session.workspace.id);
      if (stream?.state !== 'active' || workstreamId !== stream.id) throw stale();
    } else if (session === null && workstream !== undefined) {
      if (!isRecord(workstream) || !isAgentToken(workstream['id']) || !isWholeNumber(workstream['revision'], 1)) {
        throw stale();
      }
      const stream = this.#activeStream(identity, workstream['id']);
      // Equality and not a minimum: a request made at revision 4 is stale once the stream is at 5.
      if (stream.revision !== workstream['revision']) throw stale();
    }
  }

  async resolveStreamLease(stream: AgentWorkstream): Promise<LeaseBinding> {
    const { current, ledger, leases } = this.#ports;
    current(stream);
    const caller = this.#ports.caller();
    const owner = leaseOwnerOf(caller);
    // Any task of the stream will do as an anchor, since it only serves to ask for the project.
    // Its last attempt is taken as the latest.
    const anchor = ledger.read(caller).records.find(({ task }) => stream.taskIds.includes(task.id));
    const attempt = anchor?.attempts.at(-1);
    if (!anchor || !attempt) throw reviewError('workstream_task_missing');
    const { ownerId, projectKey } = caller;
    const { id: attemptId, generation } = attempt;
    const project = await this.#ports.project(
      { ownerId, projectKey, taskId: anchor.task.id, attemptId, generation },
      caller,
    );
    caller.assertCurrent();
    // Reattached by the stream's id and not by the anchor's attempt, so the lease outlasts the
    // single attempts that work in it.
    const { lease, originRoot, workspaceId } = await leases.reattachWorkstream(owner, stream.id);
    caller.assertCurrent();
    // The lease must come from the folder in which the project is now. Paths are compared as the
    // file system does, since one folder can be spelled in more than one way.
    if (workspaceId !== project.workspaceId || !isSameFsPath(originRoot, project.originRoot)) {
      throw reviewError('workstream_project_stale');
    }
    return { owner, leaseId: lease.leaseId };
  }

  /** A project of which no copy can be made gives a reason instead: the session goes on, and its changes stay unknown. */
  async resolveTurnLease(identity: AttemptIdentity): Promise<TurnLease> {
    const { current, ledger } = this.#ports;
    current(identity);
    const caller = this.#ports.caller();
    const { task, session } = this.#entryOf(identity);
    // For a terminal agent the stream is taken from a review group of exactly this attempt that is
    // attributed to a workstream. Without such a group its changes cannot be assigned, and that is
    // an error and not a reason code.
    if (task.kind === 'native-session') {
      const observed = ledger.reviews
        .list(identity.ownerId, identity.projectKey)
        .find(
          (group) =>
            group.taskId === identity.taskId &&
            group.attemptId === identity.attemptId &&
            group.generation === identity.generation &&
            group.attribution?.kind === 'workstream',
        );
      if (!observed) throw reviewError('native_direct_change_attribution_unavailable');
      return await this.resolveStreamLease(this.#activeStream(identity, observed.attribution!.workstreamId));
    }
    if (session?.workspace.kind === 'workstream') {
      return await this.resolveStreamLease(this.#activeStream(identity, session.workspace.id));
    }
    // JSON keeps the parts apart, so ids that differ cannot run together into the same key.
    const key = JSON.stringify([caller.windowId, identity.ownerId, identity.projectKey, leaseIdentity(identity)]);
    const known = this.#slots.get(key);
    if (known) return known.binding;
    // There is no wait between this look and the set below, so a second call cannot slip in
    // between.
    const opening = this.#openings.get(key) ?? this.#directLease(identity, caller);
    this.#openings.set(key, opening);
    try {
      const binding = await opening;
      // A reason is not remembered. The next turn asks again and gets a lease if, for example, the
      // folder has its first commit by then.
      if ('leaseId' in binding) this.#slots.set(key, { windowId: caller.windowId, binding });
      return binding;
    } finally {
      // Also after a failure, or the rejected promise would answer every later call for this
      // attempt.
      this.#openings.delete(key);
    }
  }

  /** The attempt of an agent in a terminal that writes into a copy. */
  async resolveNativeAttempt(
    stream: AgentWorkstream,
    { owner, leaseId }: LeaseBinding,
  ): Promise<AttemptIdentity | null> {
    this.#ports.current(stream);
    const caller = this.#ports.caller();
    const bound = await this.#ports.leases.sessionAttemptBinding(owner, leaseId);
    caller.assertCurrent();
    // The lease is asked which stream it is bound to; the caller's word for it is not enough.
    if (bound.workstreamId !== stream.id) throw reviewError('workstream_stale');
    const entry = this.#ports.ledger
      .read(caller)
      .records.find(
        ({ task }) =>
          task.kind === 'native-session' &&
          task.ownerPlugin === stream.ownerId &&
          stream.taskIds.includes(task.id) &&
          leaseTaskId(task.id) === bound.taskId,
      );
    // No terminal task behind the lease is an ordinary case and gives null. A task that is there
    // without the bound attempt is an error.
    if (!entry) return null;
    const attempt = entry.attempts.find(({ id }) => leaseAttemptId(id) === bound.attemptId);
    if (!attempt) throw reviewError('workstream_native_attempt_stale');
    const { ownerId, projectKey } = stream;
    return { ownerId, projectKey, taskId: entry.task.id, attemptId: attempt.id, generation: attempt.generation };
  }

  /**
   * Forgets the remembered bindings of the window; no lease is closed here. A Map allows the
   * current entry to be deleted during the loop.
   */
  retireWindow(windowId: number): void {
    for (const [key, slot] of this.#slots) if (slot.windowId === windowId) this.#slots.delete(key);
  }

  /** The attempt's own lease. A session in the project itself gets one from the host when its plugin has opened none. */
  async #directLease(identity: AttemptIdentity, caller: CapturedSessionCaller): Promise<TurnLease> {
    const { leases } = this.#ports;
    const owner = leaseOwnerOf(caller);
    let project: SessionProject;
    try {
      project = await this.#ports.project(identity, caller);
    } catch (error) {
      // Comes first, so that a retired caller is reported as such and not as a missing base
      // revision.
      caller.assertCurrent();
      const reasonCode = agentSessionFailureCode(error);
      if (!NOT_COMPARED.includes(reasonCode)) throw error;
      return { reasonCode };
    }
    caller.assertCurrent();
    const { writePolicy: directPolicy } = project;
    // A lease that the plugin opened for this attempt has precedence. The host opens one only when
    // there is none.
    const held = await leases.reattach(owner, leaseIdentity(identity));
    caller.assertCurrent();
    let lease: LeaseView;
    if (held.ok) lease = held.value;
    else if (held.code !== NO_LEASE) throw reviewError(held.code);
    else {
      const { originRoot, workspaceId, baseRevision, readScope, writePolicy } = project;
      // Done before opening, so the room is there when the new baseline needs it.
      await this.#retireBaselines(owner, { originRoot, workspaceId }, caller);
      const request = { ...leaseIdentity(identity), baseRevision, readScope, writePolicy, automation: false };
      const opened = await leases.open(owner, { originRoot, workspaceId }, { ...request, mode: 'direct' });
      caller.assertCurrent();
      // A refused opening lets the session go on without a lease, while a refused reattach above
      // throws.
      if (!opened.ok) return { reasonCode: opened.code };
      lease = opened.value;
    }
    // Only a reattached lease can be isolated, as the one opened above asks for direct. A session
    // in the project itself must not be tied to a separate copy.
    if (lease.mode === 'isolated') throw reviewError('workspace_session_unavailable');
    return { owner, leaseId: lease.leaseId, directPolicy };
  }

  /** Makes room: what no stored review reaches any more goes. */
  async #retireBaselines(owner: LeaseOwner, origin: LeaseOrigin, caller: CapturedSessionCaller): Promise<void> {
    const { records } = this.#ports.ledger.read(caller);
    const generations = records.flatMap(({ reviews }) => reviews.map(({ baseline }) => baseline?.['generationId']));
    // Copies for looking alone make room among themselves, since their sessions may be taken up again there.
    const ended = records.flatMap(({ attempts, session }) => {
      // With a1 and a2 ended, a3 running and a read-only session on a2, only a1 is listed as
      // ended. For any other kind of session a2 would be listed too.
      const looking = session?.workspace.kind === 'read-only' ? session.attemptId : null;
      return attempts.filter(({ id, endedAt }) => endedAt !== null && id !== looking);
    });
    // Failing to make room is reported and does not keep the session from getting its lease.
    try {
      await this.#ports.leases.retireSessionBaselines(owner, {
        ...origin,
        liveTaskIds: records.map(({ task }) => leaseTaskId(task.id)),
        reachableGenerations: generations.filter((id) => typeof id === 'string'),
        endedAttemptIds: ended.map(({ id }) => leaseAttemptId(id)),
      });
    } catch (error) {
      this.#ports.report('agent_session_baselines_not_retired', error);
    }
    caller.assertCurrent();
  }

  /**
   * Accepts any attempt still on record, also an older one. Callers that need the present
   * generation compare it themselves, as exactTask does.
   */
  #entryOf(identity: AttemptIdentity): TaskLedgerRecord {
    const entry = this.#ports.ledger
      .read(identity)
      .records.find(({ task }) => task.id === identity.taskId && task.ownerPlugin === identity.ownerId);
    if (!entry?.attempts.some(isAttempt(identity))) throw reviewError('agent_session_stale');
    return entry;
  }

  #stream({ ownerId, projectKey }: AttemptIdentity, id: string | undefined): AgentWorkstream | null {
    return id === undefined ? null : this.#ports.ledger.workstreams.read({ id, ownerId, projectKey });
  }

  /**
   * Beyond being active, the stream must list this task, so a stream's id alone gives no access to
   * its lease.
   */
  #activeStream(identity: AttemptIdentity, id: string | undefined): AgentWorkstream {
    const stream = this.#stream(identity, id);
    if (stream?.state !== 'active' || !stream.taskIds.includes(identity.taskId)) throw reviewError('workstream_stale');
    return stream;
  }
}
