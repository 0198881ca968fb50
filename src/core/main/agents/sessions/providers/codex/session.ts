/** Codex's application server: a thread of the person's own "codex" command. */
import { AI_GATEWAY_SESSION_LIMITS } from '#contracts/shared/ai-tasks/limits.ts';
import type { AgentQuestionRequest } from '#contracts/shared/ai-tasks/questions.ts';
import type { AgentImageCapabilities } from '#contracts/shared/ai-tasks/session-models.ts';
import { isRecord } from '#contracts/shared/records/members.ts';
import type {
  AgentPermissionAnswer,
  PermissionReply,
  ProviderRecord,
  SessionProtocol,
  SessionProtocolOptions,
  TurnSelection,
} from '../contract.ts';
import { declaredSelection } from '../declared-selection.ts';
import { OpenRequests, permissionAnswerOf, publishPermission } from '../open-requests.ts';
import { authDiagnostic } from '../publishing/auth-diagnostic.ts';
import { createSessionPublishing } from '../publishing/session-publishing.ts';
import { validateTurnImages } from '../publishing/turn-input.ts';
import { adaptProviderQuestion, providerQuestionAnswer } from '../questions.ts';
import { identifierIn, isProviderIdentifier, isSessionConfiguration, rawSessionRecord, recordIn } from '../records.ts';
import { isRpcId, rpcError, type RpcId } from '../rpc.ts';
import { createCodexItems } from './items.ts';
import { CodexModels } from './models.ts';
import { createCodexPermissionProfiles } from './permission-profiles.ts';
import { createCodexUsage } from './usage.ts';

export interface CodexThreadSelection extends TurnSelection {
  readonly threadId?: string;
  /** The MCP servers of the attempt. */
  readonly config?: ProviderRecord;
}

export interface CodexSessionTransport extends SessionProtocol {
  initialize(): ProviderRecord;
  initialized(): ProviderRecord;
  listModels(cursor?: string): ProviderRecord;
  /** Whether a request for models waits for its reply. The session goes on without one. */
  readonly isListingModels: boolean;
  listPermissionProfiles(cursor?: string): ProviderRecord;
  startThread(selection: CodexThreadSelection): ProviderRecord;
  captureThread(thread: unknown): boolean;
  imageCapabilities(selection: TurnSelection): AgentImageCapabilities;
}

/**
 * A request for permission that Codex waits on. It keeps the decisions offered and knows the shape
 * of its own reply.
 */
interface PendingApproval {
  readonly decisions: readonly string[];
  respond(decision: 'accept' | 'acceptForSession' | 'decline'): ProviderRecord;
}

/**
 * The parameters are kept as text because the answer is later built from them and the adapted
 * request together.
 */
interface PendingQuestion {
  readonly rpcId: RpcId;
  readonly inputText: string;
  readonly request: AgentQuestionRequest;
}

/**
 * A turn asked for but not yet begun. It bridges the time until Codex names the turn, and holds
 * what is needed if Codex refuses it or the person interrupts early.
 */
interface AwaitedTurn {
  readonly requestId: string;
  readonly text: string;
  readonly permissions: string | undefined;
  interrupted: boolean;
}

/**
 * What was truly granted, which can be less than the person chose: see permissionAnswer.
 */
const RECEIVED: Readonly<Record<string, AgentPermissionAnswer>> = {
  accept: 'once',
  acceptForSession: 'session',
  decline: 'deny',
};
const MODELS_PER_PAGE = 16;

/** Within a turn, what these say is told to the person as it stands. */
const TOLD_NOTICES: ReadonlySet<string> = new Set(['thread/compacted', 'model/rerouted', 'guardianWarning']);
const DELTAS: ReadonlyMap<string, 'message' | 'reasoning'> = new Map([
  ['item/agentMessage/delta', 'message'],
  ['item/plan/delta', 'message'],
  ['item/reasoning/summaryTextDelta', 'reasoning'],
  ['item/reasoning/textDelta', 'reasoning'],
]);

/**
 * Builds and reads frames, and leaves carrying them to the caller. A thread must be captured
 * before a turn can be asked for. A turn then goes from awaited to turnId and back to null, and
 * there is one at a time. Frames that follow from incoming ones gather in commands.
 */
export function createCodexSessionTransport(options: SessionProtocolOptions): CodexSessionTransport {
  const { generation, cwd, resumeSessionId } = options;
  const publishing = createSessionPublishing(options);
  const { publish, message, reasoning, opaque } = publishing;
  const selections = declaredSelection(options);
  const usage = createCodexUsage(resumeSessionId !== null);
  const profiles = createCodexPermissionProfiles((catalogue) => options.permissionCatalogue(catalogue));
  const models = new CodexModels();
  const items = createCodexItems(publishing, options.now, fail);
  // A reply carries an id but no method, so each kind of request remembers its own ids until the
  // reply comes.
  const threadRequests = new Set<string>();
  const modelRequests = new Set<string>();
  const profileRequests = new Set<string>();
  const approvals = new OpenRequests<PendingApproval>();
  const questions = new OpenRequests<PendingQuestion>();
  let commands: ProviderRecord[] = [];
  let requestOrdinal = 0;
  let abandonedOrdinal = 0;
  let sessionId: string | null = null;
  let turnId: string | null = null;
  let awaited: AwaitedTurn | null = null;
  let isInterrupting = false;

  // Answers false, so that a handler can report the failure and refuse the frame in one return.
  function fail(reason = 'protocol_failed'): false {
    options.failed(`codex_${reason}`);
    return false;
  }

  // Ids count up over all methods: the third request of generation g is "vorn:g:3".
  function makeRequest(method: string, params: ProviderRecord): { id: string } & ProviderRecord {
    requestOrdinal += 1;
    return { id: `vorn:${generation}:${requestOrdinal}`, method, params };
  }

  // The first id is kept for good. Hearing it again is fine, but another thread, or one other than
  // the thread to be resumed, fails the session.
  function captureThread(thread: unknown): boolean {
    const id = identifierIn(thread, 'id');
    if (id === null || (sessionId !== null && id !== sessionId) || (resumeSessionId !== null && id !== resumeSessionId))
      return fail('session_identity');
    sessionId = id;
    return publish('session-identity', { sessionId: id });
  }

  // The default model has to be set before the models are reported, since the "default" row and
  // its image support are worked out from it.
  function threadReply(result: ProviderRecord): boolean {
    if (!captureThread(result['thread'])) return false;
    models.defaultModel = identifierIn(result, 'model');
    profiles.resolved(result);
    reportModels();
    return true;
  }

  function reportModels(): void {
    selections.report(models.catalogue());
    options.imageCapabilities(models.allImageCapabilities());
  }

  // One page at a time. The reply takes its id out of the set before the next page is asked for,
  // or this check would throw on the second page.
  function listModels(cursor?: string): ProviderRecord {
    if (modelRequests.size > 0 || (cursor !== undefined && !isProviderIdentifier(cursor)))
      throw new Error('codex_model_list_invalid');
    const params = { limit: MODELS_PER_PAGE, includeHidden: false, ...(cursor !== undefined && { cursor }) };
    const request = makeRequest('model/list', params);
    modelRequests.add(request.id);
    return request;
  }

  // Reports once the last page is in and the thread is known. If the thread comes later, its own
  // reply does the reporting.
  function modelsReply(result: ProviderRecord): boolean {
    const cursor = models.capture(result);
    if (cursor !== null) commands.push(listModels(cursor));
    // Before the thread is there, nobody knows the default.
    else if (sessionId !== null) reportModels();
    return true;
  }

  function listPermissionProfiles(cursor?: string): ProviderRecord {
    const request = makeRequest('permissionProfile/list', { cwd, ...(cursor !== undefined && { cursor }) });
    profileRequests.add(request.id);
    return request;
  }

  // Both the reply to turn/start and the turn/started notice lead here, in either order. The first
  // one begins the turn and clears awaited; the other changes nothing.
  function beginTurn(id: string): boolean {
    if (turnId === id) return true;
    const wanted = awaited;
    turnId = id;
    awaited = null;
    isInterrupting = false;
    usage.begin();
    // The chosen permissions count as in force only now. A turn that Codex refuses leaves the
    // former ones standing.
    if (wanted?.permissions !== undefined) profiles.acknowledged(wanted.permissions);
    // An interrupt asked for before the turn had an id is sent now. It needs turnId set and
    // isInterrupting cleared, so it cannot move above those lines.
    if (wanted?.interrupted) commands.push(...(interrupt() ?? []));
    return publish('turn-start', { turnId: id });
  }

  /** The server took no turn. The person's words and the reason stay readable. */
  function refusedTurn({ text }: AwaitedTurn, error: unknown): boolean {
    abandonedOrdinal += 1;
    // Codex gave no id, so one is made from a count of its own, such as "codex-turn:g:1". With it
    // the refused turn has a start and an end like others.
    const id = `codex-turn:${generation}:${abandonedOrdinal}`;
    awaited = null;
    publish('turn-start', { turnId: id });
    message({ messageId: `${id}:user`, role: 'user', text, delta: false });
    return endTurn(id, 'failed', error);
  }

  // Closes a turn, real or refused, and drops all that belonged to it. Usage and error are
  // published ahead of turn-end, so that they fall within the turn.
  function endTurn(id: string, status: unknown, error: unknown): boolean {
    // A status that is missing or unknown counts as failed.
    const outcome = status === 'completed' || status === 'interrupted' ? status : 'failed';
    const needsLogin = outcome === 'failed' && authDiagnostic(error);
    const figures = usage.finish(sessionId ?? '', id, outcome === 'completed');
    turnId = null;
    isInterrupting = false;
    items.reset();
    publishing.clear();
    // Requests still open end with the turn. An answer that comes later finds nothing and gets
    // null.
    approvals.takeAll();
    questions.takeAll();
    if (figures) publish('usage', figures);
    if (outcome === 'failed' && error != null) opaque('error', JSON.stringify(error));
    const isPublished = publish('turn-end', { turnId: id, outcome, awaitingInput: !needsLogin });
    // The end of the turn is published before the session fails, so that the turn does not stay
    // open.
    return needsLogin ? fail('authentication_failed') : isPublished;
  }

  // Finds out by id what was asked. Without a thread the session cannot go on, so that error is
  // fatal; a failed list of models is passed over, and a failed list of profiles leaves none to
  // choose.
  function reply(frame: ProviderRecord): boolean {
    const { id, error } = frame;
    const result = recordIn(frame, 'result') ?? {};
    if (typeof id !== 'string') return fail();
    if (threadRequests.delete(id)) return error == null ? threadReply(result) : fail('thread_failed');
    if (modelRequests.delete(id)) return error == null ? modelsReply(result) : true;
    if (profileRequests.delete(id)) {
      if (error == null) profiles.capture(result);
      else profiles.refuse();
      // The next page is asked for only while the list is incomplete. A refused page marks it
      // complete and so ends the paging.
      if (!profiles.complete && profiles.cursor !== null) commands.push(listPermissionProfiles(profiles.cursor));
      return true;
    }
    // Replies that need no action end here, such as those to initialize or turn/interrupt, and the
    // reply to a turn that its notice has already begun.
    if (awaited?.requestId !== id) return true;
    if (error != null) return refusedTurn(awaited, error);
    const started = identifierIn(result['turn'], 'id');
    return started === null ? fail() : beginTurn(started);
  }

  // Answers true whatever the figures are like, so that unusable ones do not stop the session.
  function tokens(params: ProviderRecord): boolean {
    const snapshot = params['tokenUsage'];
    // A resumed thread first tells what its last turn came to.
    const isOfTurn = turnId !== null && params['turnId'] === turnId;
    return (isOfTurn ? usage.observe(snapshot) : usage.beforeTurn(snapshot)) || true;
  }

  function notice(method: string, params: ProviderRecord): boolean {
    // Notices of other threads are passed over. One that names no thread is taken as this one's.
    const isForeign = typeof params['threadId'] === 'string' && params['threadId'] !== sessionId;
    if (isForeign) return true;
    const textOf = DELTAS.get(method);
    if (textOf) {
      const [messageId, text] = [identifierIn(params, 'itemId'), params['delta']];
      if (messageId === null || typeof text !== 'string') return fail();
      return textOf === 'message'
        ? message({ messageId, role: 'assistant', text, delta: true })
        : reasoning({ messageId, text, delta: true });
    }
    const turn = recordIn(params, 'turn');
    switch (method) {
      case 'turn/started':
        return typeof turn?.['id'] === 'string' ? beginTurn(turn['id']) : fail();
      case 'turn/completed':
        // A late completion of another turn must not end the one that runs. The check for null
        // keeps out a frame without an id when no turn runs.
        return turn?.['id'] === turnId && turnId !== null ? endTurn(turnId, turn['status'], turn['error']) : true;
      case 'item/started':
      case 'item/completed': {
        const item = recordIn(params, 'item');
        if (!item) return fail();
        return method === 'item/started' ? items.started(item) : items.completed(item);
      }
      case 'thread/tokenUsage/updated':
        return tokens(params);
      case 'thread/settings/updated':
        profiles.resolved(params['threadSettings']);
        return true;
      case 'serverRequest/resolved': {
        const requestId = requestIdOf(params['requestId']);
        // After an answer of the person's it is no longer here.
        if (approvals.take(requestId) ?? questions.take(requestId)) options.withdrawn(requestId);
        return true;
      }
      default:
        // Unknown notices are passed over with true, and so are the listed ones outside a turn.
        return turnId === null || !TOLD_NOTICES.has(method) || opaque(method, JSON.stringify(params));
    }
  }

  // Approvals and questions share this form, so that serverRequest/resolved can look for one id in
  // both. Request 7 of generation g is "codex-request:g:7".
  const requestIdOf = (rpcId: unknown): string => `codex-request:${generation}:${String(rpcId)}`;

  // Holds the request open under its id and puts it to the person. It has to be added before it is
  // published, because the denial passed along looks it up again.
  function approval(method: string, rpcId: RpcId, params: ProviderRecord): boolean {
    const requestId = requestIdOf(rpcId);
    if (approvals.has(requestId) || approvals.isFull) return fail('permission_capacity');
    const { availableDecisions, itemId, reason, command, permissions, cwd: place } = params;
    const isGrant = method === 'item/permissions/requestApproval';
    // When Codex lists no decisions, both ways of accepting count as offered. Declining is
    // possible whether listed or not.
    const listed = Array.isArray(availableDecisions)
      ? availableDecisions.filter((one): one is string => typeof one === 'string')
      : ['accept', 'acceptForSession'];
    approvals.add(requestId, {
      decisions: listed,
      // A grant is answered with the permissions themselves, and declined with an empty set. Other
      // requests are answered with the bare decision.
      respond: (decision) => {
        if (!isGrant) return { id: rpcId, result: { decision } };
        const scope = decision === 'acceptForSession' ? 'session' : 'turn';
        return { id: rpcId, result: { permissions: decision === 'decline' ? {} : permissions, scope } };
      },
    });
    const begun = typeof itemId === 'string' ? items.inputOf(itemId) : undefined;
    const asked = { command, permissions, reason, grantRoot: params['grantRoot'] };
    // What the request says goes over what the begun call said, but null members are left out
    // first: a command of null does not hide the "ls" of the call.
    const input = { ...begun, ...Object.fromEntries(Object.entries(asked).filter(([, value]) => value != null)) };
    const toolName = isGrant ? 'permissions' : method.includes('fileChange') ? 'fileChange' : 'commandExecution';
    const facts = { requestId, toolName, input, cwd: isProviderIdentifier(place) ? place : cwd };
    // The denial goes through permissionAnswer, so that the approval is also taken out and cannot
    // be answered twice.
    return publishPermission(publishing, facts, () => permissionAnswer(requestId, 'deny')?.response, commands);
  }

  // A question that cannot be adapted or published is answered at once with no answers, because
  // Codex would otherwise go on waiting. The person then gets a message in its place.
  function question(rpcId: RpcId, params: ProviderRecord): boolean {
    const requestId = requestIdOf(rpcId);
    const adapted = adaptProviderQuestion('request_user_input', params, requestId);
    if ('request' in adapted) {
      if (questions.has(requestId) || questions.isFull) return fail('question_capacity');
      questions.add(requestId, { rpcId, inputText: JSON.stringify(params), request: adapted.request });
      if (publish('question-request', adapted.request)) return true;
      // Taken back before the empty answer below, so that the same request does not get a second
      // reply.
      questions.take(requestId);
    }
    commands.push({ id: rpcId, result: { answers: {} } });
    const text = 'text' in adapted ? adapted.text : 'The question is too long to be shown.';
    return message({ messageId: `question:${requestId}`, role: 'assistant', text, delta: false });
  }

  // Requests that are not put to the person still need a reply: elicitations are declined, unknown
  // methods get an error, and both are shown as they came.
  function serverRequest(method: string, rpcId: RpcId, params: ProviderRecord): boolean {
    switch (method) {
      case 'item/commandExecution/requestApproval':
      case 'item/fileChange/requestApproval':
      case 'item/permissions/requestApproval':
        return approval(method, rpcId, params);
      case 'item/tool/requestUserInput':
        return question(rpcId, params);
      case 'mcpServer/elicitation/request':
        commands.push({ id: rpcId, result: { action: 'decline' } });
        return opaque(method, JSON.stringify(params));
      default:
        commands.push({ id: rpcId, error: rpcError() });
        return opaque(method, JSON.stringify(params));
    }
  }

  // Null means that the request is no longer open: answered, withdrawn, or gone with its turn.
  // Asking for "session" where only "accept" is offered grants it once, and received then says
  // "once".
  function permissionAnswer(requestId: string, answer: unknown): PermissionReply | null {
    const wanted = permissionAnswerOf(answer);
    const pending = approvals.get(requestId);
    if (!pending) return null;
    const { decisions } = pending;
    const isForSession = wanted === 'session' && decisions.includes('acceptForSession');
    // It may be missing from the list, and works all the same.
    const decision = wanted === 'deny' ? 'decline' : isForSession ? 'acceptForSession' : 'accept';
    // Only an acceptance must have been offered. If the list holds just "acceptForSession" and the
    // person accepts once, the session fails rather than grant more than was chosen.
    if (decision !== 'decline' && !decisions.includes(decision)) {
      fail('unoffered_permission');
      throw new Error('codex_unoffered_permission');
    }
    approvals.take(requestId);
    return { response: pending.respond(decision), received: RECEIVED[decision]! };
  }

  // Null means there is nothing to interrupt. An empty list means that nothing is to be sent now,
  // either because the turn has yet to begin and is marked for it, or because the request is
  // already out.
  function interrupt(): readonly ProviderRecord[] | null {
    if (turnId === null) {
      if (!awaited) return null;
      awaited.interrupted = true;
      return [];
    }
    if (isInterrupting) return [];
    isInterrupting = true;
    return [makeRequest('turn/interrupt', { threadId: sessionId, turnId })];
  }

  return {
    initialize: () =>
      makeRequest('initialize', {
        clientInfo: { name: 'vorn', title: 'Vorn', version: '1' },
        capabilities: { experimentalApi: true },
      }),
    initialized: () => ({ method: 'initialized' }),
    listModels,
    get isListingModels() {
      return modelRequests.size > 0;
    },
    listPermissionProfiles,
    captureThread,
    startThread(selection) {
      const { threadId, config, model } = selection;
      selections.check({ ...(model !== undefined && { model }) });
      if (threadId !== undefined && !isProviderIdentifier(threadId)) throw new Error('Invalid Codex thread identity');
      if (config !== undefined && !isSessionConfiguration(config))
        throw new Error('mcp_registry_runtime_config_invalid');
      if (threadRequests.size >= AI_GATEWAY_SESSION_LIMITS.maxInFlight) throw new Error('Codex request capacity');
      // Tells the usage that the thread has a past, before any figures of it can arrive.
      if (threadId !== undefined) usage.resume();
      const request = makeRequest(threadId === undefined ? 'thread/start' : 'thread/resume', {
        cwd,
        approvalPolicy: 'untrusted',
        ...(config !== undefined && { config }),
        ...(model !== undefined && { model: model === 'default' ? null : model }),
        // Otherwise the whole past comes in one line.
        ...(threadId !== undefined && { threadId, excludeTurns: true }),
      });
      threadRequests.add(request.id);
      return request;
    },
    // Method and id tell the frames apart: no method is a reply, a method without an id is a
    // notice, and both together are a request that Codex wants answered.
    accept(value) {
      const frame = rawSessionRecord(value);
      if (!frame) return false;
      const { id, method } = frame;
      if (method === undefined) return reply(frame);
      if (!isProviderIdentifier(method)) return fail();
      const params = isRecord(frame['params']) ? frame['params'] : {};
      if (id === undefined) return notice(method, params);
      return isRpcId(id) ? serverRequest(method, id, params) : fail();
    },
    // Hands the list over and starts a new one, so that each frame is given out once. What accept
    // has queued is not sent until the caller takes it.
    takeCommands() {
      const taken = commands;
      commands = [];
      return taken;
    },
    nextTurn(text, selection, images) {
      validateTurnImages(images);
      // Looking at awaited as well as turnId keeps a second turn out while the first is asked for
      // but not yet begun.
      if (sessionId === null || turnId !== null || awaited || typeof text !== 'string')
        throw new Error('Codex session not ready for input');
      const { model, effort, permissionMode: permissions } = selection;
      if (effort != null && !isProviderIdentifier(effort)) throw new Error('Invalid Codex effort');
      selections.check(selection);
      if (images.length > 0 && !models.imageCapabilities(model).images)
        throw new Error('agent_image_provider_unsupported');
      if (permissions !== undefined && !profiles.accepts(permissions))
        throw new Error('agent_session_permission_mode_invalid');
      const pictures = images.map(({ mediaType, base64 }) => ({
        type: 'image',
        url: `data:${mediaType};base64,${base64}`,
      }));
      // Here "default" becomes the model that the thread's reply named, whereas startThread sends
      // null for it. An effort of null is sent as null; only an undefined one is left out.
      const request = makeRequest('turn/start', {
        threadId: sessionId,
        input: [{ type: 'text', text }, ...pictures],
        ...(model !== undefined && { model: model === 'default' ? models.defaultModel : model }),
        ...(effort !== undefined && { effort }),
        ...(permissions !== undefined && { permissions }),
      });
      // Set after all the checks, so that a refused call changes nothing and can be tried again.
      awaited = { requestId: request.id, text, permissions, interrupted: false };
      return request;
    },
    questionResponse(requestId, answer) {
      const pending = questions.get(requestId);
      if (!pending) return null;
      // The answer is built before the question is taken out. If that throws, the question stays
      // open for another try.
      const result = providerQuestionAnswer('request_user_input', pending.inputText, pending.request, answer);
      questions.take(requestId);
      return { id: pending.rpcId, result };
    },
    permissionAnswer,
    interrupt,
    imageCapabilities: ({ model }) => models.imageCapabilities(model),
    switchPending: () => null,
    switchExpired() {},
    // Names the turn from the moment its interrupt is made until the turn ends.
    interruptPending: () => (isInterrupting ? turnId : null),
    flush: () => publishing.flush(),
    dispose: () => publishing.dispose(),
  };
}
