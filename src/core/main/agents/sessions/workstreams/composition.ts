/** Reviews and workstreams as the sessions see them: who calls, in which lease, and what each operation answers. */
import { AsyncLocalStorage } from 'node:async_hooks';
import { hash } from 'node:crypto';
import type { AgentSessionReviewOperation } from '#contracts/plugin-api/agents/session-operations.ts';
import { canonicalJson } from '#contracts/plugin-api/contracts/canonical-json.ts';
import { isFinalSessionState } from '#contracts/shared/ai-tasks/ledger/sessions.ts';
import type { AgentWorkstream } from '#contracts/shared/ai-tasks/ledger/workstreams.ts';
import type { LeaseView } from '#contracts/shared/ai-tasks/leases.ts';
import { isAgentTaskId, isAgentToken } from '#contracts/shared/ai-tasks/values.ts';
import { isWholeNumber } from '#contracts/shared/records/members.ts';
import type { Test } from '#contracts/shared/records/shapes.ts';
import type { Page } from '#contracts/shared/shell/index.ts';
import type { AgentWorkspaceSharedCapacity } from '../../containment/capacity/shared-capacity.ts';
import type { ReviewFacts } from '../../containment/review/change-review.ts';
import { ALWAYS_CURRENT } from '../../content/currency.ts';
import type { AgentTaskContentStore } from '../../content/store.ts';
import type { AgentSessionLedgerBridge } from '../../ledger/bridge/bridge.ts';
import { withActionAdoption } from '../../ledger/bridge/adoption.ts';
import type {
  AttemptIdentity,
  CommitImageSource,
  LedgerOwner,
  WorkstreamIdentity,
} from '../../ledger/bridge/contract.ts';
import type { AgentWorkspaceLeases } from '../../workspace/contract.ts';
import { leaseOwnerOf } from '../../workspace/project/session-ports.ts';
import { reviewError, type TurnIdentity } from '../review/contract.ts';
import { createSessionOrchestrationService, type OrchestrationPorts } from '../review/orchestration.ts';
import type {
  CapturedSessionCaller,
  SessionCore,
  SessionOrchestration,
  SessionReply,
  SessionRequest,
} from '../service/contract.ts';
import { requested } from '../service/requests.ts';
import { leaseIdentity, type LeaseResolutionPorts, SessionLeaseResolution } from './lease-resolution.ts';
import { createFileProposals } from './proposals.ts';
import { createReadOnlyWorkspaces } from './read-only.ts';
import * as requests from './requests.ts';
import { type LeaseBinding, workstreamChanges } from './workstreams.ts';

/**
 * The part of an attempt's identity that a request carries. Owner and project are left out, as
 * they are not taken from the request.
 */
type RequestedAttempt = Pick<AttemptIdentity, 'taskId' | 'attemptId' | 'generation'>;

export interface SessionOrchestrationPorts {
  readonly core: Pick<SessionCore, 'captureCaller' | 'currentCaller' | 'joinSessions' | 'refreshAttention'>;
  readonly ledger: AgentSessionLedgerBridge;
  readonly content: AgentTaskContentStore;
  readonly leases: AgentWorkspaceLeases;
  readonly capacity: Pick<AgentWorkspaceSharedCapacity, 'reserveSnapshot'>;
  readonly history: OrchestrationPorts['history'];
  readonly journalFile: OrchestrationPorts['journalFile'];
  readonly project: LeaseResolutionPorts['project'];
  /** Names a file as tasks do. Throws for what the plugin does not hold. */
  readonly resolveFileScope: (
    caller: CapturedSessionCaller,
    rootRef: unknown,
    path: string,
  ) => { readonly workspaceId: string; readonly path: string };
  /** Another plugin's action that the caller runs for it. Throws for any other task. */
  readonly actionWorkstreamIdentity: (request: RequestedAttempt, caller: CapturedSessionCaller) => AttemptIdentity;
  /** A ref by which the plugin reaches the lease in its window. */
  readonly publishLease: (caller: CapturedSessionCaller, leaseId: string) => AgentWorkstream['leaseRef'];
  /**
   * Reached only by a delivery whose target is not a branch, with the caller's sender as the page.
   */
  readonly confirmReview: (page: Page, facts: ReviewFacts) => unknown;
  readonly report: (code: string, error: unknown) => void;
}

export interface SessionOrchestrationComposition extends SessionOrchestration {
  readonly commitImages: CommitImageSource;
}

/** Proves that a turn is one of the caller's tasks. The task may have gone on since. */
export class SessionOrchestrationDispatcher {
  readonly #ledger: Pick<AgentSessionLedgerBridge, 'read'>;

  constructor(ledger: Pick<AgentSessionLedgerBridge, 'read'>) {
    this.#ledger = ledger;
  }

  /**
   * Checks the form of the identity first, then that the ledger still holds the attempt. The
   * task's own generation is not compared, which is what lets older turns through: with a task at
   * generation 3, an attempt recorded with generation 2 passes here, while exactTask of the lease
   * resolution refuses it.
   */
  turn(input: SessionRequest, { ownerId, projectKey }: LedgerOwner): TurnIdentity {
    const { taskId, attemptId, generation, turnId, sessionId } = input;
    // A session id may be null but not left out, since undefined fails both halves of its test.
    const isSound =
      isAgentTaskId(taskId) &&
      isAgentToken(attemptId) &&
      isWholeNumber(generation, 1) &&
      isProviderId(turnId) &&
      (sessionId === null || isProviderId(sessionId));
    if (!isSound) throw reviewError('agent_review_identity_invalid');
    const entry = this.#ledger
      .read({ ownerId, projectKey })
      .records.find(({ task }) => task.id === taskId && task.ownerPlugin === ownerId);
    // An unknown task, another plugin's task and an attempt with the wrong generation all end in
    // the same code.
    if (!entry?.attempts.some((attempt) => attempt.id === attemptId && attempt.generation === generation)) {
      throw reviewError('agent_review_stale');
    }
    return { ownerId, projectKey, taskId, attemptId, generation, sessionId, turnId };
  }
}

/**
 * These ids are not made by the host, so their form is left open: 1 to 1024 UTF-16 units without
 * control characters. The plus sign refuses the empty string, and the u flag is needed for the
 * character class.
 */
function isProviderId(value: unknown): value is string {
  return typeof value === 'string' && value.length <= 1024 && /^\P{Cc}+$/u.test(value);
}

/** The same reviewed changes on the same branch: a delivery that is asked for again answers the first one's commit. */
function proposalDigestOf(
  stream: Pick<AgentWorkstream, 'id'>,
  digest: string,
  { branch, message }: { readonly branch: string; readonly message: string },
): string {
  // Stream, changes, branch and message all go in, so a change to one of them makes another
  // proposal. Review hands this digest out and deliver computes it again to compare, so both have
  // to go through this function.
  return `sha256:${hash('sha256', canonicalJson({ id: stream.id, digest, branch, message }), 'hex')}`;
}

/**
 * Wires the review service, the lease resolution and the operations of plugins to one notion of
 * the caller. The entry points run their work inside `as`; the ports below, which mostly get no
 * caller as an argument, ask `caller` for it when they are called. Nothing here may read the
 * caller while composing, because there is none yet.
 */
export function createAgentSessionOrchestrationComposition(
  ports: SessionOrchestrationPorts,
): SessionOrchestrationComposition {
  const { core, ledger, leases, report } = ports;
  // Follows the asynchronous chain of a request, so two requests running at once each find their
  // own caller.
  const callers = new AsyncLocalStorage<CapturedSessionCaller>();
  // Holds the promise and not a flag, so that requests arriving during a recovery wait for the
  // same one.
  const recoveries = new Map<string, Promise<void>>();

  // The stored caller wins. The core's own is asked only for work that did not enter through `as`.
  const caller = (): CapturedSessionCaller => {
    const found = callers.getStore() ?? core.currentCaller();
    if (!found) throw reviewError('agent_session_authority_missing');
    return found;
  };
  // Two separate conditions: the caller itself must still stand, and the identity at hand must be
  // of its owner and project. A caller that is still current is refused just the same for another
  // project's stream.
  const current = ({ ownerId, projectKey }: LedgerOwner): void => {
    const now = caller();
    now.assertCurrent();
    if (now.ownerId !== ownerId || now.projectKey !== projectKey) throw reviewError('agent_session_owner_retired');
  };
  // The storage is set outside, so code that runs within the caller's own `run` already finds it
  // through `caller`.
  const as = <Value>(who: CapturedSessionCaller, work: () => Promise<Value>): Promise<Value> =>
    callers.run(who, () => who.run(work));

  const resolution = new SessionLeaseResolution({ ledger, leases, caller, current, project: ports.project, report });
  const resolveLease = (stream: AgentWorkstream): Promise<LeaseBinding> => resolution.resolveStreamLease(stream);

  const service = createSessionOrchestrationService({
    current,
    leases,
    capacity: ports.capacity,
    content: ports.content,
    history: ports.history,
    journalFile: ports.journalFile,
    reviews: ledger.reviews,
    // A function, because the signal is that of the caller at the time of asking and not of the
    // composition.
    signal: () => caller().signal,
    sessionId: async (binding) => {
      const session = ledger.sessions.read(binding);
      // The session record may have moved on to another attempt. Its id would then name the wrong
      // conversation for this binding, so the answer is null.
      return session?.attemptId === binding.attemptId ? session.sessionId : null;
    },
    resolveTurnLease: (identity) => resolution.resolveTurnLease(identity),
    resolveNativeAttempt: (...native) => resolution.resolveNativeAttempt(...native),
    async checkpointTransaction(group, input, work) {
      // Resolving the lease waits, so ownership is checked again before anything runs under it. A
      // reason instead of a lease is an error here, although a turn can go on with it: without a
      // lease there is nothing to run the checkpoint in.
      const binding = await resolution.resolveTurnLease(group);
      current(group);
      if ('reasonCode' in binding) throw reviewError(binding.reasonCode);
      await leases.runSessionCheckpoint(binding.owner, binding.leaseId, input, work);
    },
    workstreams: {
      ledger: ledger.workstreams,
      current,
      resolveLease,
      // The given owner is not used; the ref is published for the running caller.
      publishLeaseRef: (_owner, lease) => ports.publishLease(caller(), lease.leaseId),
      joinSessions: (stream) => core.joinSessions(stream),
      endOf: (stream) => leases.workstreamEnd(leaseOwnerOf(caller()), stream.id),
      // A task with a session is judged by the session's state alone, one without by its attempts,
      // which must all have ended. With one attempt ended and a second still open, a task without
      // a session keeps its stream busy. If no record of the stream's tasks is found, the stream
      // counts as idle.
      isIdle: (stream) =>
        ledger
          .read(stream)
          .records.filter(({ task }) => stream.taskIds.includes(task.id))
          .every(({ session, attempts }) =>
            session ? isFinalSessionState(session.state) : attempts.every(({ endedAt }) => endedAt !== null),
          ),
      report: (error) => report('agent_commit_attribution_failed', error),
    },
  });
  const { reviews, checkpoints, workstreams } = service;
  const dispatcher = new SessionOrchestrationDispatcher(ledger);
  const lookAt = createReadOnlyWorkspaces({ ledger, leases, project: ports.project, report });
  const propose = createFileProposals({ ledger, leases, workstreams, resolveLease, project: ports.project });

  /** Once for each owner and project: the leases of its workstreams are kept from then on. */
  async function recovered(who: CapturedSessionCaller): Promise<void> {
    await leases.recover();
    const key = JSON.stringify([who.ownerId, who.projectKey]);
    // The entry is stored before the wait and stays afterwards. A failure is caught and reported
    // first, so the kept promise always resolves and a failed recovery does not block the owner's
    // later requests.
    const recovery =
      recoveries.get(key) ??
      workstreams
        .recover(who.ownerId, who.projectKey)
        .catch((error: unknown) => report('workstream_recovery_failed', error));
    recoveries.set(key, recovery);
    await recovery;
    // The caller may have gone during the wait.
    who.assertCurrent();
  }

  type Operation = (request: SessionRequest, who: CapturedSessionCaller) => Promise<unknown>;
  // Only the id comes from a request. Owner and project are the caller's, so an id reaches no
  // stream outside the caller's own project.
  const streamOf = (id: string, { ownerId, projectKey }: LedgerOwner): WorkstreamIdentity => ({
    id,
    ownerId,
    projectKey,
  });
  // Puts the request through its test before the handler sees it, so handlers can rely on the
  // fields they take apart.
  const on =
    <Request extends object>(
      test: Test<Request>,
      work: (request: Request, who: CapturedSessionCaller) => Promise<unknown>,
    ): Operation =>
    (request, who) =>
      work(requested(test, request), who);
  // As `on`, for requests that name a turn. Arguments are evaluated from left to right, so a wrong
  // or outdated identity is reported before a wrong field elsewhere in the request.
  const ofTurn =
    <Request extends object>(
      test: Test<Request>,
      work: (turn: TurnIdentity, request: Request, who: CapturedSessionCaller) => Promise<unknown>,
    ): Operation =>
    (request, who) =>
      work(dispatcher.turn(request, who), requested(test, request), who);

  async function observed(id: string, revision: number, who: CapturedSessionCaller): Promise<LeaseView> {
    return await workstreams.observe(streamOf(id, who), revision);
  }

  // The record type demands an entry for each operation of the contract. Handlers are reached
  // through `call` below, which has already waited for the recovery and set the caller.
  const operations: Readonly<Record<AgentSessionReviewOperation, Operation>> = {
    fileSessions: on(requests.isFileSessionsRequest, async ({ rootRef, path }, who) => {
      const scope = ports.resolveFileScope(who, rootRef, path);
      // A project without a ledger counts as one without tasks, and the answer is then an empty
      // list.
      const tasks = ledger.readOptional(who)?.records ?? [];
      const own = new Set(tasks.flatMap(({ task }) => (task.workspaceId === scope.workspaceId ? task.id : [])));
      const records = reviews.fileSessions(who.ownerId, who.projectKey, scope.path);
      // The stored records are looked up by path alone, and the same path can exist in two
      // workspaces. With src/a.ts in both, only the records of tasks from the resolved workspace
      // remain.
      return { workspaceId: scope.workspaceId, records: records.filter(({ taskId }) => own.has(taskId)) };
    }),
    reviewList: on(requests.isReviewListRequest, async ({ taskId }, who) => {
      const groups = reviews.list(who.ownerId, who.projectKey);
      return { groups: taskId === undefined ? groups : groups.filter((group) => group.taskId === taskId) };
    }),
    reviewRead: ofTurn(requests.isReviewRequest, (turn, { id, revision }, who) =>
      service.reviewRead(who, turn, id, revision),
    ),
    reviewFile: ofTurn(requests.isReviewFileRequest, async (turn, { id, revision, path, cursor }, who) => {
      // A request without a cursor starts at 0.
      const { page } = await service.reviewFile(who, turn, id, revision, path, cursor ?? 0);
      return page;
    }),
    reviewElements: ofTurn(requests.isReviewElementsRequest, async (identity, request) => {
      const { id, revision, path, expectedDigest, elementDecision } = request;
      return { group: await reviews.decideElements({ identity, id, revision }, path, expectedDigest, elementDecision) };
    }),
    reviewHunks: ofTurn(requests.isReviewHunksRequest, async (identity, { id, revision, selections, decision }) => ({
      group: await reviews.decide({ identity, id, revision }, selections, decision),
    })),
    checkpointPreview: ofTurn(requests.isReviewRequest, (turn, { id, revision }) =>
      checkpoints.previewRestore(turn, id, revision),
    ),
    checkpointRestore: ofTurn(requests.isRestoreRequest, (turn, { token }) => checkpoints.restore(turn, token)),
    workstreamCreate: on(requests.isCreateRequest, async ({ id, trackerRef = null, ...attempt }, who) => {
      // What remains after id and trackerRef is the attempt, and it must be the task's present
      // generation, unlike the identity of a review.
      const identity = resolution.exactTask(attempt, who);
      const { originRoot, workspaceId, ...facts } = await ports.project(identity, who);
      who.assertCurrent();
      const { task } = ledger.read(who).records.find((entry) => entry.task.id === identity.taskId) ?? {};
      // Read from the stored task and not from the request, so a plugin cannot claim it. A task
      // without an origin gives false.
      const automation = task?.origin?.entrypoint === 'automation';
      // Mode and automation come after the project's facts, so a member of the same name there
      // could not replace them.
      const request = { ...leaseIdentity(identity), ...facts, mode: 'isolated', automation } as const;
      const origin = { originRoot, workspaceId };
      const owner = leaseOwnerOf(who);
      return await workstreams.create(streamOf(id, who), owner, origin, request, trackerRef, identity.taskId);
    }),
    workstreamAdopt: on(requests.isAdoptRequest, async ({ id, trackerRef = null, ...attempt }, who) => {
      const { task } = ledger.read(who).records.find((entry) => entry.task.id === attempt.taskId) ?? {};
      const isOwn = task?.ownerPlugin === who.ownerId;
      // The caller's own task is checked against its ledger. Any other goes to the port, which
      // throws unless the caller runs that action.
      const identity = isOwn ? resolution.exactTask(attempt, who) : ports.actionWorkstreamIdentity(attempt, who);
      const owner = leaseOwnerOf(who);
      // Adoption takes over a lease that the attempt already holds and opens none, so an attempt
      // without one ends in the lease's own code.
      const lease = await leases.reattach(owner, leaseIdentity(identity));
      who.assertCurrent();
      if (!lease.ok) throw reviewError(lease.code);
      const binding = { owner, leaseId: lease.value.leaseId };
      // The stream is filed under the caller's owner and project, even when the identity is that
      // of another plugin's task.
      return await withActionAdoption(identity, () =>
        workstreams.adopt(streamOf(id, who), binding, identity.taskId, trackerRef),
      );
    }),
    workstreamAttachTask: on(requests.isAttachRequest, ({ id, revision, taskId }, who) =>
      workstreams.attachTask(streamOf(id, who), revision, taskId),
    ),
    workstreamBindAttempt: on(requests.isBindRequest, ({ id, revision, ...attempt }, who) => {
      const identity = resolution.exactTask(attempt, who);
      return workstreams.bindAttempt(streamOf(id, who), revision, identity.taskId, leaseIdentity(identity));
    }),
    workstreamObserve: on(requests.isStreamRequest, async ({ id, revision }, who) => {
      // The lease id is taken out of the view, so the reply does not carry it.
      const { leaseId: _, ...view } = await observed(id, revision, who);
      return view;
    }),
    workstreamReview: on(requests.isStreamReviewRequest, async ({ id, revision, branch }, who) => {
      const view = await observed(id, revision, who);
      const digest = view.review?.changeSetDigest;
      // The scan refused what the agent made, and says why.
      if (digest === undefined) throw reviewError(view.code ?? 'workstream_review_stale');
      // The stream is read after the observation, so it goes out as it stands then. A branch
      // proposal is added only when the request names a branch; its digest ties the later delivery
      // to exactly these changes.
      return {
        stream: ledger.workstreams.read(streamOf(id, who)),
        review: { leaseRevision: view.revision, digest, ...workstreamChanges(view) },
        ...(branch && { branchProposal: { proposalDigest: proposalDigestOf({ id }, digest, branch) } }),
      };
    }),
    workstreamDeliver: on(requests.isDeliverRequest, async ({ id, revision, review, target }, who) => {
      // A branch delivery must repeat what was proposed. If the review was asked with the message
      // "Fix a" and the delivery says "Fix b", the digests differ and it is refused, even though
      // the changes are the same.
      if (target.kind === 'branch' && target.proposalDigest !== proposalDigestOf({ id }, review.digest, target)) {
        throw reviewError('workstream_review_stale');
      }
      const confirmVisibleReview = (facts: ReviewFacts): unknown => ports.confirmReview(who.sender, facts);
      // Only the other targets carry the confirmation, bound to the page that sent this request.
      const delivery = target.kind === 'branch' ? target : { ...target, confirmVisibleReview };
      return await workstreams.deliver(streamOf(id, who), revision, review, delivery);
    }),
    workstreamReviewDiscard: on(requests.isStreamRequest, ({ id, revision }, who) =>
      workstreams.reviewDiscard(streamOf(id, who), revision),
    ),
    workstreamDiscard: on(requests.isDiscardRequest, ({ id, revision, token }, who) =>
      workstreams.confirmDiscard(streamOf(id, who), revision, token),
    ),
  };

  return {
    turns: {
      // These three take their caller from the binding, since a turn's steps need not come from a
      // plugin's request.
      prepare: (binding) => as(core.captureCaller(binding), () => service.prepare(binding)),
      start: (binding, turnId) => as(core.captureCaller(binding), () => service.start(binding, turnId)),
      finish: (binding, turnId) => as(core.captureCaller(binding), () => service.finish(binding, turnId)),
      // Runs outside `as`, so whatever asks for the caller in here gets the core's current one.
      cancel: (binding) => service.cancel(binding),
    },
    commitImages: (group, paths) => service.commitImages(group, paths, ALWAYS_CURRENT),
    workspace: (identity, request, who) =>
      as(who, async () => {
        await recovered(who);
        // Decided before the stream is looked up, because looking alone needs no workstream.
        if (request['workspaceChoice'] === 'read-only') return await lookAt(identity, who);
        const { workstream, workstreamId } = request as { workstream?: WorkstreamIdentity; workstreamId?: string };
        // An explicit workstreamId wins over the id inside workstream.
        const id = workstreamId ?? workstream?.id;
        const stream = id === undefined ? null : ledger.workstreams.read(streamOf(id, who));
        // Covers three cases at once: no id given, no such stream, and a stream that is no longer
        // active.
        if (stream?.state !== 'active') throw reviewError('workstream_stale');
        // Whoever worked there before is ended, and what it did is kept.
        const bound = await workstreams.bindAttempt(stream, stream.revision, identity.taskId, leaseIdentity(identity));
        // Uses the bound stream's revision and not the one read above, since binding may have
        // moved it on.
        const cwd = await workstreams.workspace(bound, bound.revision);
        return { workspace: { kind: 'workstream', id: stream.id }, cwd };
      }),
    // The async wrapper turns what the guard throws into a rejected promise, which `as` expects.
    resumeGuard: (request, who) => as(who, async () => resolution.resumeGuard(request, who)),
    // The order matters. The caller is checked once more after the operation, so a retired one
    // gets no answer, although what the operation stored remains. The revision is read last and so
    // includes the operation's own writes; without a ledger it is "0".
    call: (operation, request, who): Promise<SessionReply> =>
      as(who, async () => {
        await recovered(who);
        const value = await operations[operation](request, who);
        who.assertCurrent();
        core.refreshAttention();
        return { value, sourceRevision: String(ledger.readOptional(who)?.ledgerRevision ?? 0) };
      }),
    propose: (identity, file, who) =>
      as(who, async () => {
        await recovered(who);
        const id = await propose(identity, file, who);
        core.refreshAttention();
        return id;
      }),
    retireWindow: (windowId) => resolution.retireWindow(windowId),
  };
}
