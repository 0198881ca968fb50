/** Claude's stream-JSON protocol: one session of the person's own "claude" command. */
import { agentModelCatalogue } from '#contracts/shared/ai-tasks/model-catalogue.ts';
import {
  agentPermissionAccepts,
  agentPermissionCatalogue,
  isPermissionToken,
  type AgentPermissionCatalogue,
} from '#contracts/shared/ai-tasks/permissions.ts';
import type { AgentQuestionRequest } from '#contracts/shared/ai-tasks/questions.ts';
import { isRecord } from '#contracts/shared/records/members.ts';
import type { ProviderRecord, SessionProtocol, SessionProtocolOptions, TurnSelection } from '../contract.ts';
import { declaredSelection } from '../declared-selection.ts';
import { OpenRequests, permissionAnswerOf, publishPermission } from '../open-requests.ts';
import { authDiagnostic } from '../publishing/auth-diagnostic.ts';
import { createSessionPublishing } from '../publishing/session-publishing.ts';
import { validateTurnImages } from '../publishing/turn-input.ts';
import { adaptProviderQuestion, providerQuestionAnswer } from '../questions.ts';
import { identifierIn, isProviderIdentifier, rawSessionRecord, recordIn } from '../records.ts';
import { createClaudeContent } from './content.ts';
import { claudeSessionUsage, claudeTotalCost } from './usage.ts';

/**
 * Exchanges carry ids that begin with vorn-control, so accept passes over a reply to this one. The
 * owner of the transport has to hand its inner response to acceptInitialize.
 */
export const CLAUDE_INITIALIZE_REQUEST = 'vorn-initialize';

export interface ClaudeSessionTransport extends SessionProtocol {
  initialize(): ProviderRecord;
  /** The inner response of a successful answer to `initialize`. */
  acceptInitialize(response: unknown): void;
  permissionMode(current: string, modes?: readonly string[]): void;
  /** Those that the installed tool offers. */
  permissionModes(modes: readonly string[]): void;
  /** Takes a tool call that came through the attempt's gateway. */
  acceptPermission(value: unknown): boolean;
}

type McpId = string | number;

/**
 * The input is kept because an approval has to send it back. mcpId is undefined when the request
 * came as a control request, and otherwise the JSON-RPC id that the answer must repeat.
 */
interface PendingPermission {
  readonly input: ProviderRecord;
  readonly mcpId: McpId | undefined;
}

interface PendingQuestion {
  readonly inputText: string;
  readonly request: AgentQuestionRequest;
  readonly mcpId: McpId | undefined;
}

/** Changes that have to be confirmed before the turn that wants them is sent. */
interface ControlExchange {
  /**
   * The id of the one request in flight. The first entry of rest is the change it carries, and the
   * others wait behind it.
   */
  readonly requestId: string;
  readonly rest: readonly ProviderRecord[];
  readonly text: string;
  interrupted: boolean;
}

const DENIED = { behavior: 'deny', message: 'Permission declined in Vorn' };
const SHOWN_AS_TEXT = {
  behavior: 'deny',
  message: 'The question was shown to the person as text. They answer with their next message.',
};

/** The tool's own housekeeping. */
const SILENT_FRAMES: ReadonlySet<unknown> = new Set([
  'keep_alive',
  'rate_limit_event',
  'auth_status',
  'tool_progress',
  'tool_use_summary',
  'prompt_suggestion',
]);
const TOLD_SYSTEM_FRAMES: ReadonlySet<unknown> = new Set(['compact_boundary', 'informational']);

/**
 * Holds the state of one session in this closure. Frames go in through accept, which answers false
 * on failure and queues replies for takeCommands; nextTurn, interrupt and the two answer methods
 * return their commands directly. At most one turn or one exchange is open at a time: turnId is
 * null while settings are being changed, and it is set once the user message is handed out.
 */
export function createClaudeSessionTransport(options: SessionProtocolOptions): ClaudeSessionTransport {
  const { generation, cwd } = options;
  const publishing = createSessionPublishing(options);
  const { publish, message, opaque } = publishing;
  const selections = declaredSelection(options);
  const started = new Map<string, number>();
  const permissions = new OpenRequests<PendingPermission>();
  const questions = new OpenRequests<PendingQuestion>();
  let commands: ProviderRecord[] = [];
  let sessionId: string | null = null;
  let turnId: string | null = null;
  let turnOrdinal = 0;
  let controlOrdinal = 0;
  let interruptOrdinal = 0;
  let isInterrupting = false;
  let exchange: ControlExchange | null = null;
  let catalogue: AgentPermissionCatalogue | null = null;
  let model: string | null = null;
  let effort: string | null = null;
  let answeredModel: string | null = null;
  // A new session has cost nothing yet. For a resumed one the earlier total is unknown until a
  // result names it.
  let totalCost: number | null = options.resumeSessionId === null ? 0 : null;

  // Answers false so that a handler can report the failure and return it in one step.
  function fail(reason = 'protocol_failed'): false {
    options.failed(`claude_${reason}`);
    return false;
  }
  const content = createClaudeContent({ now: options.now, publishing, fail, started });

  const controlRequest = (requestId: string, request: ProviderRecord): ProviderRecord => ({
    type: 'control_request',
    request_id: requestId,
    request,
  });

  /** On the road by which the request came. */
  function responseTo(requestId: string, mcpId: McpId | undefined, answer: ProviderRecord): ProviderRecord {
    // A control request is answered on the tool's own stream. A call through the gateway gets a
    // JSON-RPC result whose text holds the same answer as JSON.
    return mcpId === undefined
      ? { type: 'control_response', response: { subtype: 'success', request_id: requestId, response: answer } }
      : { jsonrpc: '2.0', id: mcpId, result: { content: [{ type: 'text', text: JSON.stringify(answer) }] } };
  }

  // Publishes the start before the person's message, so that the message falls inside the turn.
  // The counter keeps ids apart within a generation, as in claude-turn:3:1 and claude-turn:3:2.
  // The current turnId is left to the caller, since abandonTurn needs a turn that never becomes
  // current.
  function openTurn(text: string): string {
    turnOrdinal += 1;
    const id = `claude-turn:${generation}:${turnOrdinal}`;
    if (!publish('turn-start', { turnId: id })) throw new Error('agent_session_protocol_failed');
    message({ messageId: `${id}:user`, role: 'user', text, delta: false });
    return id;
  }

  function startTurn(text: string): ProviderRecord {
    turnId = openTurn(text);
    return { type: 'user', message: { role: 'user', content: text } };
  }

  /** A turn that was never sent. */
  function abandonTurn(text: string, outcome: 'interrupted' | 'failed'): boolean {
    // Start, message and end are published together, so the person's text stays in the record
    // although the tool never got it. turnId remains null, and the next turn can begin at once.
    return publish('turn-end', { turnId: openTurn(text), outcome, awaitingInput: true });
  }

  // Compares the selection with what the tool last confirmed, not with what was last asked for. A
  // missing permission mode or effort leaves the present one alone.
  function changesFor(selection: TurnSelection): ProviderRecord[] {
    const changes: ProviderRecord[] = [];
    const { permissionMode } = selection;
    if (permissionMode !== undefined && permissionMode !== catalogue?.current)
      changes.push({ subtype: 'set_permission_mode', mode: permissionMode });
    // Null stands for the tool's default. Unlike the other two settings, a missing model means a
    // return to it: after "opus" was confirmed, a selection without a model sends set_model with
    // "default".
    const wanted = selection.model === undefined || selection.model === 'default' ? null : selection.model;
    if (wanted !== model) changes.push({ subtype: 'set_model', model: wanted ?? 'default' });
    if (selection.effort !== undefined && selection.effort !== effort)
      changes.push({ subtype: 'apply_flag_settings', settings: { effortLevel: selection.effort } });
    return changes;
  }

  // Sends one change at a time; the list must not be empty, which both callers check. With a new
  // mode and a new model, vorn-control:1:1 carries the mode, its success brings vorn-control:1:2
  // with the model, and only the success of that one releases the user message.
  function beginExchange([first, ...rest]: readonly ProviderRecord[], text: string): ProviderRecord {
    controlOrdinal += 1;
    const requestId = `vorn-control:${generation}:${controlOrdinal}`;
    exchange = { requestId, rest: [first!, ...rest], text, interrupted: false };
    return controlRequest(requestId, first!);
  }

  // Runs only after a success, so a refused change still counts as open and is sent again if the
  // next turn wants it.
  function confirmed(change: ProviderRecord): void {
    if (change['subtype'] === 'set_model') model = change['model'] === 'default' ? null : String(change['model']);
    else if (change['subtype'] === 'set_permission_mode') permissionMode(String(change['mode']));
    else effort = (recordIn(change, 'settings')?.['effortLevel'] ?? null) as string | null;
  }

  function exchangeReply(
    { rest: [change, ...more], text, interrupted }: ControlExchange,
    reply: ProviderRecord,
  ): boolean {
    // Cleared first, because beginExchange may set a new one below, and an abandoned turn must
    // leave the session ready for input.
    exchange = null;
    const isConfirmed = reply['subtype'] === 'success';
    // Recorded even when the person has interrupted, since the tool did take on the setting. The
    // changes still waiting are dropped, and changesFor works them out anew for the next turn.
    if (isConfirmed && change) confirmed(change);
    if (interrupted) return abandonTurn(text, 'interrupted');
    if (!isConfirmed) {
      opaque('control_response', JSON.stringify(reply));
      return abandonTurn(text, 'failed');
    }
    commands.push(more.length > 0 ? beginExchange(more, text) : startTurn(text));
    return true;
  }

  function permissionMode(current: string, modes?: readonly string[]): void {
    const known = modes?.map((value) => ({ value, label: value, description: null, allowed: true }));
    // The tool may start in a mode that its help does not list. The person must be able to come back to it.
    const isListed = modes === undefined || modes.length === 0 || modes.includes(current);
    const extra = isListed ? [] : [{ value: current, label: current, description: null, allowed: true }];
    // Without a list, the options known so far stay and only the current mode moves. With current
    // "manual" and the list default, plan, the options become manual, default, plan.
    const options_ = known ? [...extra, ...known] : (catalogue?.options ?? []);
    catalogue = agentPermissionCatalogue({ id: 'permissionMode', name: 'Permissions', current, options: options_ });
    if (catalogue) options.permissionCatalogue(catalogue);
  }

  function ask(requestId: string, input: ProviderRecord, mcpId: McpId | undefined): boolean {
    const adapted = adaptProviderQuestion('AskUserQuestion', input, requestId);
    // The tool gets its refusal at once, so that it does not wait for an answer that no dialog
    // will give. The question itself appears as a message of the assistant.
    const showAsText = (text: string): boolean => {
      commands.push(responseTo(requestId, mcpId, SHOWN_AS_TEXT));
      return message({ messageId: `question:${requestId}`, role: 'assistant', text, delta: false });
    };
    if ('text' in adapted) return showAsText(adapted.text);
    if (questions.has(requestId) || questions.isFull) return fail('question_capacity');
    questions.add(requestId, { inputText: JSON.stringify(input), request: adapted.request, mcpId });
    if (publish('question-request', adapted.request)) return true;
    // The question could not be published, so it must not stay open and take up a place. It falls
    // back to text instead.
    questions.take(requestId);
    return showAsText('The question is too long to be shown.');
  }

  function request(
    requestId: string,
    { toolName, input, toolUseId }: { toolName: unknown; input: unknown; toolUseId: unknown },
    mcpId?: McpId,
  ): boolean {
    // Questions leave here before the shape check, so they need no tool use id.
    if (toolName === 'AskUserQuestion' && isRecord(input)) return ask(requestId, input, mcpId);
    const isShaped = isProviderIdentifier(toolName) && isProviderIdentifier(toolUseId) && isRecord(input);
    if (!isShaped || permissions.has(requestId) || permissions.isFull) return fail('permission_shape');
    // Added before it is published, because the callback below finds the request by its id. That
    // callback both takes the entry out and builds the refusal for the right road.
    permissions.add(requestId, { input, mcpId });
    return publishPermission(
      publishing,
      { requestId, toolName, input, cwd },
      () => permissionAnswer(requestId, 'deny')?.response,
      commands,
    );
  }

  function permissionAnswer(requestId: string, answer: unknown) {
    // Read before the entry is taken, so that an error thrown over the answer would leave the
    // request open for another try.
    const received = permissionAnswerOf(answer);
    const pending = permissions.take(requestId);
    // Already answered, withdrawn, or cleared at the end of the turn. A second answer to the same
    // request therefore sends nothing.
    if (!pending) return null;
    const decision = received === 'deny' ? DENIED : { behavior: 'allow', updatedInput: pending.input };
    return { response: responseTo(requestId, pending.mcpId, decision), received };
  }

  function controlFrame(frame: ProviderRecord): boolean {
    const requestId = identifierIn(frame, 'request_id');
    const asked = recordIn(frame, 'request');
    if (requestId === null || !asked) return fail();
    if (asked['subtype'] === 'can_use_tool') {
      const { tool_name: toolName, input, tool_use_id: toolUseId } = asked;
      return request(requestId, { toolName, input, toolUseId });
    }
    // Answered with an error rather than ignored, so that the tool is not left waiting. The
    // request is also published as an opaque entry.
    const error = 'Not supported by Vorn';
    commands.push({ type: 'control_response', response: { subtype: 'error', request_id: requestId, error } });
    return opaque(`control_request:${String(asked['subtype'])}`, JSON.stringify(asked));
  }

  function controlReply(frame: ProviderRecord): boolean {
    const reply = recordIn(frame, 'response');
    if (exchange && reply?.['request_id'] === exchange.requestId) return exchangeReply(exchange, reply);
    // Of an interrupt. The turn's own end says what came of it.
    return true;
  }

  function captureSession(frame: ProviderRecord): boolean {
    const id = identifierIn(frame, 'session_id');
    // The id may come again with later init frames; it is published only when it differs from the
    // last one.
    if (id === null || id === sessionId) return true;
    sessionId = id;
    return publish('session-identity', { sessionId: id });
  }

  function systemFrame(frame: ProviderRecord): boolean {
    const { subtype, permissionMode: mode } = frame;
    // Any system frame may carry the mode, so the catalogue follows a change that the tool made on
    // its own.
    if (isPermissionToken(mode) && mode !== catalogue?.current) permissionMode(mode);
    if (subtype === 'init') return captureSession(frame);
    return TOLD_SYSTEM_FRAMES.has(subtype) ? opaque(`system:${String(subtype)}`, JSON.stringify(frame)) : true;
  }

  function messageFrame(frame: ProviderRecord, role: 'assistant' | 'user'): boolean {
    const said = recordIn(frame, 'message');
    if (!said) return fail();
    const parts = said['content'];
    // After a change of model, the tool repeats its own notes to itself.
    if (typeof parts === 'string') return true;
    if (!Array.isArray(parts)) return fail();
    const messageId = identifierIn(said, 'id') ?? identifierIn(frame, 'uuid');
    if (messageId === null) return fail();
    const modelId = identifierIn(said, 'model');
    // Remembered until the result arrives, where the usage is reckoned with it. Synthetic messages
    // do not overwrite the last model that really answered.
    if (role === 'assistant' && modelId !== null && modelId !== '<synthetic>') answeredModel = modelId;
    // The words that the tool puts into the person's mouth when it is interrupted.
    const isOwnNote = (part: unknown): boolean =>
      role === 'user' && isInterrupting && isRecord(part) && part['type'] === 'text';
    // Only text parts are skipped. Tool results in the same user frame still go through and close
    // their calls.
    return content.frame(parts, role, messageId, isOwnNote);
  }

  function endTurn(result: ProviderRecord): boolean {
    const ended = turnId;
    // Has to come before the next line, because it needs the total as it stood before this result.
    const usage = claudeSessionUsage(result, { sessionId, turnId: ended, answeredModel, costBefore: totalCost });
    totalCost = claudeTotalCost(result) ?? totalCost;
    // A result outside a turn still updates the total, but there is no turn to end.
    if (ended === null) return true;
    const isError = result['is_error'] === true;
    // A turn that finished without an error counts as completed, even if an interrupt was on its
    // way.
    const outcome = !isError ? 'completed' : isInterrupting ? 'interrupted' : 'failed';
    const facts = { status: result['api_error_status'], result: result['result'], errors: result['errors'] };
    const needsLogin = outcome === 'failed' && authDiagnostic(facts);
    // From here on the state is cleared; the id and the outcome were read above because they are
    // still needed for the events below.
    turnId = null;
    isInterrupting = false;
    content.reset();
    publishing.clear();
    // The tool waits for none of them any more.
    permissions.takeAll();
    questions.takeAll();
    started.clear();
    if (usage) publish('usage', usage);
    if (outcome === 'failed' && Array.isArray(result['errors'])) opaque('result', JSON.stringify(result['errors']));
    const isPublished = publish('turn-end', { turnId: ended, outcome, awaitingInput: !needsLogin });
    // The turn's end is published first, so that the turn is closed before the session is reported
    // as failed for want of a login.
    return needsLogin ? fail('authentication_failed') : isPublished;
  }

  return {
    initialize: () => controlRequest(CLAUDE_INITIALIZE_REQUEST, { subtype: 'initialize', hooks: {} }),
    acceptInitialize(response) {
      if (!isRecord(response)) return;
      const { current_permission_mode: mode, models } = response;
      // Taken before the models are looked at, so that the mode is kept even when the response
      // lists no models.
      if (isPermissionToken(mode)) permissionMode(mode);
      if (!Array.isArray(models)) return;
      const rows = models.filter(isRecord).map((row) => ({
        id: row['value'],
        label: row['displayName'],
        description: row['description'],
        resolvedModel: row['resolvedModel'],
        efforts:
          row['supportsEffort'] === true && Array.isArray(row['supportedEffortLevels'])
            ? row['supportedEffortLevels']
            : [],
      }));
      selections.report(agentModelCatalogue(rows, true, { model: model ?? 'default', effort }));
    },
    permissionMode,
    // Puts in a new list while keeping the current mode, or "default" as long as the tool has not
    // named one.
    permissionModes: (modes) => permissionMode(catalogue?.current ?? 'default', modes),
    accept(value) {
      const frame = rawSessionRecord(value);
      if (!frame) return false;
      switch (frame['type']) {
        case 'control_request':
          return controlFrame(frame);
        case 'control_response':
          return controlReply(frame);
        case 'control_cancel_request': {
          const requestId = identifierIn(frame, 'request_id') ?? '';
          // The id may belong to either kind. A cancel for something no longer open is accepted
          // without telling anyone.
          if (permissions.take(requestId) ?? questions.take(requestId)) options.withdrawn(requestId);
          return true;
        }
        case 'system':
          return systemFrame(frame);
        case 'stream_event':
          // Those of a helper of the tool's own are told by their whole frames.
          return frame['parent_tool_use_id'] != null || content.stream(recordIn(frame, 'event') ?? {});
        case 'assistant':
        case 'user':
          return messageFrame(frame, frame['type']);
        case 'result':
          return endTurn(frame);
        default:
          // An unknown type is published as an opaque entry instead of failing, so that a new kind
          // of frame does not end the session.
          return (
            SILENT_FRAMES.has(frame['type']) || opaque(identifierIn(frame, 'type') ?? 'frame', JSON.stringify(frame))
          );
      }
    },
    takeCommands() {
      // Hands each command out once. The owner has to call this after accept and acceptPermission,
      // which themselves return no more than a boolean.
      const taken = commands;
      commands = [];
      return taken;
    },
    nextTurn(text, selection, images) {
      validateTurnImages(images);
      if (images.length > 0) throw new Error('agent_image_provider_unsupported');
      // An open exchange blocks input just like a running turn, since its text is still waiting to
      // be sent. The checks all come before any state changes, so a throw here leaves the session
      // as it was.
      if (turnId !== null || exchange || typeof text !== 'string')
        throw new Error('Claude session not ready for input');
      selections.check(selection);
      if (!agentPermissionAccepts(catalogue, selection.permissionMode))
        throw new Error('agent_session_permission_mode_invalid');
      const changes = changesFor(selection);
      // The caller gets one record to send: the first settings change, with the text held back in
      // the exchange, or the user message itself.
      return changes.length > 0 ? beginExchange(changes, text) : startTurn(text);
    },
    interrupt() {
      if (exchange) {
        // The tool has not seen the text yet, so there is no turn to interrupt there. The mark
        // makes exchangeReply end the turn as interrupted when the reply comes.
        exchange.interrupted = true;
        return [];
      }
      // Null means that nothing is running. An empty list means that the interrupt is already
      // noted and needs no further command.
      if (turnId === null) return null;
      if (isInterrupting) return [];
      isInterrupting = true;
      interruptOrdinal += 1;
      return [controlRequest(`vorn-interrupt:${generation}:${interruptOrdinal}`, { subtype: 'interrupt' })];
    },
    acceptPermission(value) {
      const call = rawSessionRecord(value);
      if (!call) return false;
      const { id, method } = call;
      const given = recordIn(recordIn(call, 'params'), 'arguments');
      if (method !== 'tools/call' || !(isProviderIdentifier(id) || Number.isSafeInteger(id)) || !given)
        return fail('permission_shape');
      const { tool_name: toolName, input, tool_use_id: toolUseId } = given;
      // The prefix keeps these ids apart from plain control request ids: 7 becomes mcp:7. The id
      // is also passed on in its own type, so that the reply repeats the number 7 and not the text
      // "7".
      return request(`mcp:${String(id)}`, { toolName, input, toolUseId }, id as McpId);
    },
    questionResponse(requestId, answer) {
      // Only looked up here and taken after the answer has been adapted, so that an answer which
      // throws leaves the question open.
      const pending = questions.get(requestId);
      if (!pending) return null;
      const { inputText, request: asked, mcpId } = pending;
      const { answers } = providerQuestionAnswer('AskUserQuestion', inputText, asked, answer);
      questions.take(requestId);
      // The tool gets its original input back with the answers added; a field of that name in the
      // input is replaced.
      const updatedInput = { ...(JSON.parse(inputText) as ProviderRecord), answers };
      return responseTo(requestId, mcpId, { behavior: 'allow', updatedInput });
    },
    permissionAnswer,
    switchPending: () => exchange?.requestId ?? null,
    interruptPending: () => (isInterrupting ? turnId : null),
    // Drops the exchange without opening a turn for its text. A late reply then matches nothing,
    // and controlReply passes over it.
    switchExpired() {
      exchange = null;
      fail('model_change_failed');
    },
    flush: () => publishing.flush(),
    dispose: () => publishing.dispose(),
  };
}
