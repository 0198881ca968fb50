/** Agent sessions as the rest of the host sees them: one service for their owner plugins, and the ends of windows. */
import {
  AGENT_SESSION_REVIEW_OPERATIONS,
  type AgentSessionOperation,
  type AgentSessionReviewOperation,
} from '#contracts/plugin-api/agents/session-operations.ts';
import type { HostServiceCallOutcome } from '#contracts/plugin-api/services/host-service-status.ts';
import type { PluginWorkerValue } from '#contracts/plugin-api/workers/values.ts';
import type { TaskLedgerDocument } from '#contracts/shared/ai-tasks/ledger/records.ts';
import { isFinalSessionState } from '#contracts/shared/ai-tasks/ledger/sessions.ts';
import type { PluginPrincipal } from '#contracts/shared/channels/principal.ts';
import type { Page } from '#contracts/shared/shell/index.ts';
import type { AgentQuestionAnswer } from '#contracts/shared/ai-tasks/questions.ts';
import { passes } from '#core/shared/lifecycle/passes.ts';
import type { AgentSessionLedgerBridge } from '../../ledger/bridge/bridge.ts';
import type { TaskContentReader } from '../../content/reader.ts';
import type { AgentSessionAttention, AttentionRow } from '../attention/attention.ts';
import { AgentSessionHost } from '../host/agent-session-host.ts';
import type {
  SessionHostPorts,
  SessionIdentity,
  SessionImageReference,
  SessionPermissionPolicy,
} from '../host/contract.ts';
import { agentSessionFailureCode } from '../host/failure-code.ts';
import { sessionKey } from '../host/live-session.ts';
import type { SessionSearch } from '../search/session-search.ts';
import type { AgentSessionTransport, SessionTransportRequest } from '../transport/contract.ts';
import type { SessionAdmission } from './admission.ts';
import type {
  CapturedSessionCaller,
  SessionCore,
  SessionLaunchGuard,
  SessionOrchestration,
  SessionProductivity,
  SessionReply,
  SessionRequest,
  SessionResumeGuard,
  StartedSessionCaller,
} from './contract.ts';
import { createNativeSessions, type NativeSessionPorts } from './native-sessions.ts';
import { admitOrchestrationRead, projectOrchestrationRead } from './orchestration-reads.ts';
import * as requests from './requests.ts';
import type { AgentSessionRootPorts } from './root-ports.ts';
import { AgentSessionRuntimeService, pendingReviews } from './runtime-service.ts';

/**
 * What the service is built from. `search` and `attention` belong to the composition once passed
 * in: closing it closes them too.
 */
export interface SessionCompositionPorts {
  readonly root: AgentSessionRootPorts;
  readonly ledger: AgentSessionLedgerBridge;
  /** Puts an owner's ledger in order before its first use. */
  readonly opening: (ownerId: string) => Promise<void>;
  /** Whether the program with this id still runs. */
  readonly isAlive: (instanceId: string) => boolean;
  readonly content: Pick<TaskContentReader, 'snapshot'>;
  /**
   * Decides tool, workspace and folder of a start. The composition then records who asked.
   */
  readonly admission: SessionAdmission;
  /**
   * Receives the request with the starting caller already added, so a transport needn't look it
   * up.
   */
  readonly createTransport: (request: SessionTransportRequest) => AgentSessionTransport;
  readonly host: Pick<SessionHostPorts, 'transcript' | 'images' | 'instanceId' | 'report' | 'now'>;
  readonly search: SessionSearch;
  /** Agents in terminals. */
  readonly native: Pick<NativeSessionPorts, 'terminals' | 'openSessions' | 'read'>;
  readonly attention: AgentSessionAttention;
  /**
   * Called once, while the composition is still being built and before the host exists. The core
   * it receives may be kept, but `joinSessions` can't be used until the composition has been
   * returned.
   */
  readonly orchestration: (core: SessionCore) => SessionOrchestration | null;
  /** Ends the agents in terminals that write into a workstream's copy. */
  readonly joinNativeWorkstream?: (
    stream: Parameters<SessionCore['joinSessions']>[0],
    caller: CapturedSessionCaller,
  ) => Promise<void>;
  /** Of the window that the running work belongs to. */
  readonly currentWindowId: () => number | null;
}

export interface AgentSessionComposition {
  readonly host: AgentSessionHost;
  readonly core: SessionCore;
  readonly ledger: AgentSessionLedgerBridge;
  /**
   * A failed operation resolves with the outcome "rejected" and a code, so plugins see no thrown
   * errors.
   */
  call(operation: string, input: unknown, sender: Page, principal: PluginPrincipal): Promise<HostServiceCallOutcome>;
  setLaunchGuard(guard: SessionLaunchGuard | null): void;
  setPermissionPolicy(policy: SessionPermissionPolicy | null): void;
  /**
   * Sets the library's operations and its guard together. Until then, search uses the plain index
   * and "historyList" is unavailable.
   */
  setProductivity(call: SessionProductivity, resumeGuard: SessionResumeGuard): void;
  propose: SessionOrchestration['propose'];
  /**
   * Requests a refresh soon; nothing has been updated yet when it returns.
   */
  updateAttention(): void;
  retireWindow(windowId: number): Promise<void>;
  close(): Promise<void>;
}

/**
 * What was settled when a session was admitted. Unlike the caller's own, this project root can't
 * be null.
 */
interface Capture {
  readonly caller: CapturedSessionCaller;
  readonly projectRoot: string;
  readonly cwd: string;
  readonly launchConfirmed: boolean;
}

/** After a change of a session, the badge may wait so long. Sessions that stream change all the time. */
const ATTENTION_DELAY_MS = 150;

/**
 * Before these, sessions left by ended programs are closed, since their result depends on which
 * sessions still count as running. `satisfies` checks the names, while the wider type lets any
 * string be looked up.
 */
const LOOKS_FOR_ABANDONED: readonly string[] = ['list', 'start', 'resume'] satisfies AgentSessionOperation[];

/**
 * Made anew for each throw, so that the stack shows where the authority was missed.
 */
const missing = (): Error => new Error('agent_session_authority_missing');

/** Tells one attempt's session from any other. */
function captureKey(identity: SessionIdentity): string {
  // Encoded as a JSON array so that the parts can't run into each other. A retry with generation 2
  // gets another key than generation 1, and so can't use the caller of the earlier one.
  return JSON.stringify([sessionKey(identity), identity.attemptId, identity.generation]);
}

function isReviewOperation(operation: string): operation is AgentSessionReviewOperation {
  return AGENT_SESSION_REVIEW_OPERATIONS.some((known) => known === operation);
}

/** A copy in which nothing stands twice, as a plugin's values must be. */
function asTree(value: unknown): PluginWorkerValue {
  // An object that is referenced from two places is written out twice. Undefined becomes null, and
  // fields that are undefined disappear. A cycle throws, which `call` turns into a rejection.
  return JSON.parse(JSON.stringify(value ?? null)) as PluginWorkerValue;
}

/**
 * Core, orchestration, host and service need one another, so they are created in that order and
 * reach later ones through closures that run only after all exist. Moving a creation up, or
 * calling such a closure during construction, would touch a constant before it is set.
 */
export function createAgentSessionIpcComposition(ports: SessionCompositionPorts): AgentSessionComposition {
  const { root, ledger, admission, search, attention } = ports;
  // By attempt and generation. Entries are added at admission and stay until their window is
  // retired, so a session that is being stopped can still be traced to its caller.
  const captures = new Map<string, Capture>();
  // By window and session key, without the attempt: a later admission under the same key replaces
  // the earlier one. Entries also go when their task leaves the ledger.
  const taskCallers = new Map<string, { readonly caller: CapturedSessionCaller; readonly identity: SessionIdentity }>();
  // The guards and the library arrive after construction, so each use reads the variable afresh
  // and copes with null.
  let launchGuard: SessionLaunchGuard | null = null;
  let productivity: SessionProductivity | null = null;
  let libraryGuard: SessionResumeGuard | null = null;
  let timer: NodeJS.Timeout | undefined;
  let isClosed = false;

  function captureCaller(identity: SessionIdentity & { readonly windowId?: number }): StartedSessionCaller {
    const capture = captures.get(captureKey(identity));
    // An identity without a window fits any; one that names a window must have been started from
    // it.
    const isOfWindow = identity.windowId === undefined || capture?.caller.windowId === identity.windowId;
    if (!capture || !isOfWindow) throw missing();
    // The place is spread after the caller, so its project root replaces the caller's, which may
    // be null. With a null root and the folder "/", the result has "/".
    const { caller, ...place } = capture;
    caller.assertCurrent();
    return { ...caller, ...place, window: caller.sender };
  }

  const core: SessionCore = {
    captureCaller,
    taskCaller(sender, projectKey, taskId) {
      // Compared by the page object itself and not by its id. The owner isn't part of the
      // question, so two plugins may fit.
      const fitting = [...taskCallers.values()].filter(
        ({ caller, identity }) =>
          caller.sender === sender && identity.projectKey === projectKey && identity.taskId === taskId,
      );
      const [saved] = fitting;
      // With two fitting plugins there is no telling which is meant, so that is refused like none
      // at all.
      if (!saved || fitting.length > 1) throw missing();
      saved.caller.assertCurrent();
      const { session } = ledger.entry(saved.identity);
      // The ledger may have moved on since the start. If generation 1 was saved and the ledger now
      // shows generation 2, the saved caller no longer speaks for the task.
      if (!session || captureKey(session) !== captureKey(saved.identity)) throw new Error('agent_session_stale');
      return saved.caller;
    },
    currentCaller() {
      const windowId = ports.currentWindowId();
      // Compared with null, so that a window id of 0 would still be looked up.
      return (windowId !== null && root.latest(windowId)) || null;
    },
    async joinSessions(stream) {
      const caller = core.currentCaller();
      // A missing caller is refused here too, because undefined doesn't equal the stream's owner.
      if (caller?.ownerId !== stream.ownerId || caller.projectKey !== stream.projectKey) throw missing();
      await ports.joinNativeWorkstream?.(stream, caller);
      for (const { task, session } of ledger.read(stream).records) {
        // A session counts when it works in this very workstream, its task belongs to the stream,
        // and the host has it live. Others in the ledger are left running.
        const isWriting = session?.workspace.kind === 'workstream' && session.workspace.id === stream.id;
        const live = session && isWriting && stream.taskIds.includes(task.id) && host.live.get(sessionKey(session));
        // Awaited one by one. A stop that fails ends the loop, so whoever wants to change the copy
        // learns that it may still be written to.
        if (live) await host.stopLive(live, 'workstream-joined');
      }
    },
    // Goes to the delayed update and not to the local function of the same name, which would sweep
    // at once.
    refreshAttention: () => updateAttention(),
  };
  // Before the host, which takes the turns when it is constructed.
  const orchestration = ports.orchestration(core);

  const host = new AgentSessionHost({
    ...ports.host,
    ledger: ledger.sessions,
    record: (identity, values) => ledger.record(identity, values),
    changed: () => updateAttention(),
    ...(orchestration && { onTurn: orchestration.turns }),
    texts: search,
    // Throws when the binding has no capture or its caller is out of date, so no transport is made
    // for a session that wasn't admitted here.
    createTransport: (request) => ports.createTransport({ ...request, caller: captureCaller(request.binding) }),
    assertCaller: (binding) => void captureCaller(binding),
  });

  const service = new AgentSessionRuntimeService({
    ledger,
    host,
    content: ports.content,
    async resumeGuard(request, caller) {
      await libraryGuard?.(request, caller);
      // The library's guard may have waited, and the plugin may have been replaced meanwhile.
      caller.assertCurrent();
      await orchestration?.resumeGuard(request, caller);
    },
    async admit(request, resume, caller) {
      // The shape is proved before admission sees the request; the guard below still gets the
      // request as it was sent.
      const asked = requests.requested(requests.isStartRequest, request);
      const { admitted, cwd } = await admission.admit(asked, resume, caller, orchestration);
      // Its answer isn't used here; a throw is what refuses. Nothing has been recorded by then, so
      // a refused start leaves no caller behind.
      await launchGuard?.(request, caller, admitted);
      caller.assertCurrent();
      // Confirmed holds for work in the project itself. A session in a workstream's copy gets
      // false.
      const isDirect = admitted.workspace.kind === 'project';
      const capture = { caller, projectRoot: caller.projectRoot ?? cwd, cwd, launchConfirmed: isDirect };
      // Both entries must exist before this returns, as the host resolves the caller when it
      // creates the transport.
      captures.set(captureKey(admitted), capture);
      taskCallers.set(`${caller.windowId} ${sessionKey(admitted)}`, { caller, identity: admitted });
      return admitted;
    },
  });

  const nativeSessions = createNativeSessions({
    ...ports.native,
    // Collects the terminals of all windows in which this owner has the same project, not just
    // those of the window that asked.
    terminals: ({ ownerId, projectKey }) =>
      root
        .callers()
        .filter((caller) => caller.ownerId === ownerId && caller.projectKey === projectKey)
        .flatMap((caller) => ports.native.terminals(caller)),
    ledger: (caller) => ledger.readOptional(caller),
    record: (identity, values) => ledger.recordNativeMetrics(identity, values),
    failed: (error) => ports.host.report('agent_session_usage_failed', error),
  });

  /** The badge and the notices by what the ledgers say now. Whoever can't be read is passed over. */
  function refreshAttention(): void {
    // Lives for one sweep. A null means that there is no ledger or that it couldn't be read; the
    // loops below rely on both being treated alike.
    const documents = new Map<string, TaskLedgerDocument | null>();
    const read = (caller: CapturedSessionCaller): TaskLedgerDocument | null => {
      const key = JSON.stringify([caller.ownerId, caller.projectKey]);
      if (!documents.has(key)) {
        // Before it is read, so that an unreadable one is not tried again.
        documents.set(key, null);
        documents.set(key, ledger.readOptional(caller));
      }
      return documents.get(key) ?? null;
    };
    const isCurrent = (caller: CapturedSessionCaller): boolean => passes(() => caller.assertCurrent());
    const rows: AttentionRow[] = [];
    for (const caller of root.callers()) {
      const key = JSON.stringify([caller.ownerId, caller.projectKey]);
      // A project open in two windows is counted once, for the first caller that is current.
      // Otherwise one waiting session would give a badge of 2.
      if (!isCurrent(caller) || documents.has(key)) continue;
      try {
        const document = read(caller);
        const records = document?.records ?? [];
        const { projectKey, windowId } = caller;
        for (const entry of records) {
          const { task, session } = entry;
          rows.push({ task, session, projectKey, windowId, reviewCount: pendingReviews(entry) });
        }
        if (document) nativeSessions.follow(caller, document);
        // Without a ledger the set is empty, so no task is retained. A ledger that can't be read
        // throws earlier, and then the index is left alone.
        search.retainOwner(caller.ownerId, projectKey, new Set(records.map(({ task }) => task.id)));
      } catch {
        continue;
      }
    }
    attention.update(rows);
    for (const [key, { caller, identity }] of taskCallers) {
      // A caller that is out of date proves nothing about the task, so its session isn't ended
      // here.
      if (!isCurrent(caller)) continue;
      const document = documents.get(JSON.stringify([caller.ownerId, caller.projectKey]));
      // A null document also skips: a failed read must not look like a deleted task and stop a
      // running agent.
      if (!document || document.records.some(({ task }) => task.id === identity.taskId)) continue;
      // Removed before the stop has finished, so that the next sweep doesn't stop the same session
      // again. Deleting the current entry while iterating a Map is allowed.
      taskCallers.delete(key);
      host.stopDeleted(identity).catch((error: unknown) => ports.host.report('agent_session_cleanup_failed', error));
    }
  }

  function updateAttention(): void {
    if (isClosed) return;
    // The first change sets the timer and later ones join it without pushing it back. Changes at
    // 0, 50 and 140 ms give one refresh at about 150 ms; restarting the timer each time could
    // postpone it for as long as a session streams.
    timer ??= setTimeout(() => {
      // Cleared first, so that a change made during the refresh can ask for another.
      timer = undefined;
      refreshAttention();
    }, ATTENTION_DELAY_MS);
    // A pending badge must not keep the process running.
    timer.unref();
  }

  type Operation = (request: SessionRequest, caller: CapturedSessionCaller) => Promise<SessionReply | void>;
  /** Of one session, whose identity every such request names. */
  const on =
    <Request extends object>(
      test: (value: unknown) => value is Request,
      work: (identity: SessionIdentity, request: Request, caller: CapturedSessionCaller) => Promise<unknown>,
    ): Operation =>
    async (request, caller) => {
      // The identity is settled before the rest of the request is checked, so a stale session is
      // reported ahead of a malformed field.
      const identity = service.identity(request, caller);
      return { value: await work(identity, requests.requested(test, request), caller) };
    };

  // The type demands an entry for each operation of the contract, so adding one there without
  // handling it here doesn't compile.
  const operations: Readonly<Record<AgentSessionOperation, Operation>> = {
    probe: async (request, caller) => ({
      value: await admission.probe(requests.requested(requests.isProbeRequest, request).runtimeId, caller),
    }),
    start: (request, caller) => service.start('start', request, caller),
    resume: (request, caller) => service.start('resume', request, caller),
    input: on(requests.isInputRequest, (identity, { text, selection, attachments }) =>
      host.input(identity, text, selection, attachments),
    ),
    interrupt: on(requests.isIdentityRequest, (identity) => host.interrupt(identity)),
    stop: on(requests.isIdentityRequest, (identity) => host.stop(identity)),
    permission: on(requests.isPermissionRequest, (identity, { requestId, answer }) =>
      host.permission(identity, requestId, answer),
    ),
    answer: on(requests.isAnswerRequest, (identity, { answer }) =>
      host.answer(identity, answer as unknown as AgentQuestionAnswer),
    ),
    ask: on(requests.isAskRequest, (identity, { request }, caller) => host.ask(identity, request, caller.signal)),
    queueAdd: on(requests.isQueueAddRequest, (identity, { prompt }) => host.queueAdd(identity, prompt)),
    queueEdit: on(requests.isQueueEditRequest, (identity, { id, prompt }) => host.queueEdit(identity, id, prompt)),
    stageImage: on(requests.isStageImageRequest, (identity, { image, selection }) =>
      host.stageImage(identity, image as SessionImageReference, selection),
    ),
    markRead: on(requests.isMarkReadRequest, (identity, { seq }) => host.markRead(identity, seq)),
    read: (request, caller) => service.read(requests.requested(requests.isReadRequest, request), caller, false),
    // Differs from "read" in the last argument alone.
    historyRead: (request, caller) => service.read(requests.requested(requests.isReadRequest, request), caller, true),
    list: (_request, caller) => service.list(caller),
    recent: (request, caller) => service.recent(requests.requested(requests.isIdentityRequest, request), caller),
    async search(request, caller) {
      // The library gets the request as it came and has to check it itself.
      if (productivity) return { value: await productivity('search', request, caller) };
      const { query, ...rest } = request;
      // The plain index takes nothing but a query: a request with a query and a limit is refused,
      // so that the limit isn't silently ignored.
      if (Object.keys(rest).length > 0) throw new Error('session_search_query_invalid');
      return { value: await search.search(caller.ownerId, caller.projectKey, query) };
    },
    async historyList(request, caller) {
      if (!productivity) throw new Error('agent_session_operation_unavailable');
      return { value: await productivity('historyList', request, caller) };
    },
  };

  async function review(
    operation: AgentSessionReviewOperation,
    request: SessionRequest,
    caller: CapturedSessionCaller,
  ): Promise<SessionReply> {
    if (!orchestration) throw new Error('agent_session_operation_unavailable');
    const isRead = operation === 'reviewRead' || operation === 'workstreamReview';
    // Checked against the ledger before the orchestration does any work.
    if (isRead) admitOrchestrationRead(operation, request, caller, ledger.read(caller));
    const reply = await orchestration.call(operation, request, caller);
    // The plugin may have been replaced during the wait, and the answer must not go to its
    // successor.
    caller.assertCurrent();
    // Replaces the value and keeps the revision. Replies to other operations pass unchanged.
    return isRead ? { ...reply, value: projectOrchestrationRead(operation, request, caller, reply.value) } : reply;
  }

  /** Another program may have died after the ledger was put in order. Its sessions would stay as they were. */
  async function endAbandoned(caller: CapturedSessionCaller): Promise<void> {
    // Programs other than this one that own sessions which haven't ended. A session without a
    // program adds nothing to the list.
    const foreign = (ledger.readOptional(caller)?.records ?? []).flatMap(({ session }) =>
      session && !isFinalSessionState(session.state) && session.instanceId !== ports.host.instanceId
        ? (session.instanceId ?? [])
        : [],
    );
    // Each program is asked about at most once, and an empty list passes. The ledger is therefore
    // written only when a program is really gone.
    if ([...new Set(foreign)].every((instanceId) => ports.isAlive(instanceId))) return;
    await ledger.interruptAbandoned(caller, ports.isAlive);
  }

  async function run(
    operation: string,
    input: unknown,
    sender: Page,
    principal: PluginPrincipal,
  ): Promise<SessionReply> {
    // Captured before the first wait, so the call belongs to whoever sent it and not to what the
    // window shows later.
    const caller = root.capture(sender, principal);
    await ports.opening(caller.ownerId);
    caller.assertCurrent();
    // Must follow the opening, since it reads the ledger that the opening puts in order.
    if (LOOKS_FOR_ABANDONED.includes(operation)) await endAbandoned(caller);
    const request = requests.requestRecord(input ?? {});
    if (isReviewOperation(operation)) return await review(operation, request, caller);
    // Inherited names such as "constructor" are not operations.
    if (!Object.hasOwn(operations, operation)) throw new Error('agent_session_operation_unavailable');
    const reply = await operations[operation as AgentSessionOperation](request, caller);
    return reply ?? { value: null };
  }

  return {
    host,
    core,
    ledger,
    async call(operation, input, sender, principal) {
      try {
        // Operations that name no revision report "0".
        const { value, sourceRevision = '0' } = await run(operation, input, sender, principal);
        return { outcome: 'ok', sourceRevision, value: asTree(value) };
      } catch (error) {
        const code = agentSessionFailureCode(error);
        // A failure without a code of its own is a fault of the host's, not of the plugin.
        if (code === 'agent_session_operation_failed') ports.host.report(code, error);
        // A conflict means that the ledger changed in between, so the same call may succeed next
        // time. Other refusals would be repeated.
        return { outcome: 'rejected', code, retriable: code === 'agent_session_ledger_conflict' };
      }
    },
    setLaunchGuard: (guard) => void (launchGuard = guard),
    setPermissionPolicy: (policy) => host.setPermissionPolicy(policy),
    setProductivity(call, resumeGuard) {
      productivity = call;
      libraryGuard = resumeGuard;
    },
    async propose(...proposal) {
      // Thrown to the caller and not turned into an outcome: this is used by the host and doesn't
      // pass through `call`.
      if (!orchestration) throw new Error('agent_session_operation_unavailable');
      return await orchestration.propose(...proposal);
    },
    updateAttention,
    async retireWindow(windowId) {
      // First of all, because the host checks callers through the captures that are deleted below.
      await host.windowLost(windowId);
      orchestration?.retireWindow(windowId);
      for (const [key, { caller }] of captures) if (caller.windowId === windowId) captures.delete(key);
      for (const [key, { caller }] of taskCallers) if (caller.windowId === windowId) taskCallers.delete(key);
      root.forget(windowId);
      // The window's rows leave the badge with the next refresh.
      updateAttention();
    },
    async close() {
      // Set before the host closes, as sessions that end report changes, and each would start a
      // new timer.
      isClosed = true;
      clearTimeout(timer);
      nativeSessions.dispose();
      try {
        await host.close();
      } finally {
        // Done even when the host fails to close; its error still reaches whoever called.
        attention.dispose();
        search.close();
      }
    },
  };
}
