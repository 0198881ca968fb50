/** Any tool that speaks the Agent Client Protocol. It gets no files, no terminal and no servers from here. */
import { agentPermissionAccepts } from '#contracts/shared/ai-tasks/permissions.ts';
import { sourceId } from '#contracts/shared/ai-tasks/session-events.ts';
import { isRecord } from '#contracts/shared/records/members.ts';
import { createZuzuTurnUsage } from '../../usage/zuzu-turn.ts';
import type { ProviderRecord, SessionProtocol, SessionProtocolOptions } from '../contract.ts';
import { declaredSelection } from '../declared-selection.ts';
import { authDiagnostic } from '../publishing/auth-diagnostic.ts';
import type { PublishEvent } from '../publishing/publisher.ts';
import { createSessionPublishing } from '../publishing/session-publishing.ts';
import { validateTurnImages } from '../publishing/turn-input.ts';
import {
  codePrefix,
  identifierIn,
  isProviderIdentifier,
  rawSessionRecord,
  recordIn,
  tokenCounts,
  type TokenCounts,
} from '../records.ts';
import { isRpcId, rpcError, type RpcId } from '../rpc.ts';
import { chunkText } from './content.ts';
import { AcpOptions, type OptionChange } from './options.ts';
import { createAcpPermissions } from './permissions.ts';
import { createAcpToolCalls } from './tool-calls.ts';

export const ACP_PROTOCOL_VERSION = 1;
/**
 * Reaching a limit or refusing still completes a turn, and the next input can follow. A reason
 * that is neither here nor 'cancelled' makes the turn fail.
 */
const COMPLETED_STOP_REASONS: ReadonlySet<string> = new Set(['end_turn', 'max_tokens', 'max_turn_requests', 'refusal']);
const CANCELLED_STOP_REASON = 'cancelled';
/** They may come at any time, also before the session is told. */
const SILENT_UPDATES: ReadonlySet<string> = new Set([
  'available_commands_update',
  'current_mode_update',
  'session_info_update',
  'usage_update',
]);

/**
 * Both return a frame for the caller to send. `initialize` goes first, since only its reply tells
 * whether a session can be loaded.
 */
export interface AcpSessionTransport extends SessionProtocol {
  initialize(): ProviderRecord;
  openSession(resumeSessionId: string | null): ProviderRecord;
}

/**
 * A turn whose prompt waits until the agent has confirmed its options. `rest` holds the changes
 * still to be asked for, in order. `cancelled` can change because a request already sent isn't
 * withdrawn: its reply finds the mark.
 */
interface OptionSwitch {
  readonly requestId: RpcId;
  readonly rest: readonly OptionChange[];
  readonly text: string;
  cancelled: boolean;
}

/**
 * `requestId` is that of the prompt, whose reply is what ends the turn.
 */
interface RunningTurn {
  readonly requestId: RpcId;
  readonly turnId: string;
  readonly startedAt: number;
}

/**
 * Holds one session with an agent as a small state machine. At most one of `opening`, `switching`
 * and `turn` is set, and a reply is matched to it by request id. Methods that start something
 * return the frame to send; frames that arise while one is being accepted wait in `commands` until
 * the caller takes them.
 */
export function createAcpSessionTransport(options: SessionProtocolOptions): AcpSessionTransport {
  const { providerId, generation, cwd, now } = options;
  const prefix = codePrefix(providerId);
  const publishing = createSessionPublishing(options);
  const { publish, message, reasoning, opaque } = publishing;
  const selections = declaredSelection(options);
  const config = new AcpOptions();
  let commands: ProviderRecord[] = [];
  let requestOrdinal = 0;
  // When loading, known before the reply; for a new session, only from the reply.
  let sessionId: string | null = null;
  let initializeId: RpcId | null = null;
  let canLoad = false;
  let opening: { readonly requestId: RpcId; readonly isLoading: boolean } | null = null;
  let switching: OptionSwitch | null = null;
  let turn: RunningTurn | null = null;
  let turnOrdinal = 0;
  let isCancelling = false;
  /** News of tools in this turn. What is said after one is a new message, though the agent doesn't tell them apart. */
  let toolNews = 0;
  /** The agent counts for the session since it was opened, or loaded. */
  let counted: TokenCounts = { inputTokens: 0, outputTokens: 0, cacheReadTokens: 0, cacheWriteTokens: 0 };

  // Returns false so that a handler can report and refuse a frame in one statement.
  function fail(reason = 'protocol_failed'): false {
    options.failed(`${prefix}_${reason}`);
    return false;
  }
  const providerError = (error: unknown): false =>
    fail(authDiagnostic(error) ? 'authentication_failed' : 'provider_error');

  // Counted also for results, and before publishing, so that text after any tool event gets a
  // message id of its own.
  const publishToolNews: PublishEvent = (type, payload) => {
    toolNews += 1;
    return publish(type, payload);
  };
  const toolCalls = createAcpToolCalls({ publish: publishToolNews, now, fail });
  const permissions = createAcpPermissions({
    providerId,
    generation,
    cwd,
    publishing,
    toolCalls,
    commands: (command) => commands.push(command),
    fail,
  });
  const readTurnUsage = createZuzuTurnUsage(providerId, options, () => sessionId, publish);

  // The ordinal is never reset, so no two requests of this transport share an id, and a late reply
  // can't be taken for that of a newer request.
  function makeRequest(method: string, params: ProviderRecord): ProviderRecord & { readonly id: string } {
    requestOrdinal += 1;
    return { jsonrpc: '2.0', id: `vorn:${generation}:${requestOrdinal}`, method, params };
  }

  // Runs for the session's reply, for each confirmed switch and for updates the agent sends by
  // itself, as any of them can change what may be chosen.
  function readOptions(result: ProviderRecord): void {
    selections.report(config.read(result));
    options.permissionCatalogue(config.permissions);
  }

  // Starts the turn before it publishes the user's message, which carries the turn's id. Resetting
  // `toolNews` gives the first answer of the turn an id without a suffix.
  function openTurn(text: string): string {
    turnOrdinal += 1;
    toolNews = 0;
    const turnId = `${providerId}-turn:${generation}:${turnOrdinal}`;
    if (!publish('turn-start', { turnId })) throw new Error('agent_session_protocol_failed');
    message({ messageId: `${turnId}:user`, role: 'user', text, delta: false });
    return turnId;
  }

  function prompt(text: string): ProviderRecord {
    const request = makeRequest('session/prompt', { sessionId, prompt: [{ type: 'text', text }] });
    const startedAt = now();
    // `openTurn` runs before the assignment: if it throws, no turn is left behind that would block
    // the next input.
    turn = { requestId: request.id, turnId: openTurn(text), startedAt };
    return request;
  }

  /** The person changed their mind before the prompt was sent. */
  function abandoned(text: string): boolean {
    // Opens a turn and ends it at once, so that the text is still published although the agent
    // never gets it.
    return publish('turn-end', { turnId: openTurn(text), outcome: 'interrupted', awaitingInput: true });
  }

  // Needs at least one change. Only the first is asked for; `switchReply` goes on with the rest.
  function switchOption([first, ...rest]: readonly OptionChange[], text: string): ProviderRecord {
    const request = makeRequest('session/set_config_option', { sessionId, ...first });
    switching = { requestId: request.id, rest, text, cancelled: false };
    return request;
  }

  function initializeReply({ error, result }: ProviderRecord): boolean {
    initializeId = null;
    if (error !== undefined) return providerError(error);
    // Only the very version that was offered will do; an agent that answers with another one fails
    // the session.
    if (!isRecord(result) || result['protocolVersion'] !== ACP_PROTOCOL_VERSION) return fail('protocol_version');
    canLoad = recordIn(result, 'agentCapabilities')?.['loadSession'] === true;
    return true;
  }

  function sessionReply(isLoading: boolean, { error, result }: ProviderRecord): boolean {
    opening = null;
    if (error !== undefined) return providerError(error);
    // A loaded session needs no result of its own.
    const reply = isLoading && result === null ? {} : result;
    if (!isRecord(reply)) return fail();
    // A loaded session keeps the id set by `openSession`; whatever its reply says of an id isn't
    // read.
    if (!isLoading) sessionId = identifierIn(reply, 'sessionId');
    if (sessionId === null) return fail('session_identity');
    readOptions(reply);
    return publish('session-identity', { sessionId });
  }

  function switchReply({ rest, text, cancelled }: OptionSwitch, { error, result }: ProviderRecord): boolean {
    switching = null;
    const isDone = error === undefined && isRecord(result);
    // Read before looking at `cancelled`: the agent has made the change even if the person gave up
    // the turn, and the next `changesFor` must compare with the real values.
    if (isDone) readOptions(result);
    // Comes before the check for failure, so a switch that was cancelled and then refused ends as
    // an interrupted turn and not as a failed session.
    if (cancelled) return abandoned(text);
    if (!isDone) return fail('model_change_failed');
    // One request at a time: the prompt goes out only after the last change is confirmed, so it
    // runs with the wanted settings.
    commands.push(rest.length > 0 ? switchOption(rest, text) : prompt(text));
    return true;
  }

  // Takes a turn's share from the session's totals. If input grew from 1000 to 1500 and cache
  // reads from 0 to 300, with no cache writes, the turn has 200 input tokens and 300 read from
  // cache. Counts that can't be used are skipped with true, as they are no reason to fail the
  // session.
  function turnUsage(turnId: string, usage: unknown): boolean {
    if (!isRecord(usage)) return true;
    const totals = tokenCounts(usage, {
      inputTokens: 'inputTokens',
      outputTokens: 'outputTokens',
      cacheReadTokens: 'cachedReadTokens',
      cacheWriteTokens: 'cachedWriteTokens',
    });
    if (!totals || totals.inputTokens === null || totals.outputTokens === null) return true;
    const before = counted;
    // Stored before the checks below, so the next turn is measured from the newest totals even
    // when this one isn't published.
    counted = totals;
    const growth = (name: keyof TokenCounts): number | null => {
      const [old, fresh] = [before[name] ?? 0, totals[name]];
      // A total that fell says nothing about this turn, so its growth is unknown and not negative.
      return fresh === null || fresh < old ? null : fresh - old;
    };
    const [input, outputTokens] = [growth('inputTokens'), growth('outputTokens')];
    const [cacheReadTokens, cacheWriteTokens] = [growth('cacheReadTokens'), growth('cacheWriteTokens')];
    const cached = (cacheReadTokens ?? 0) + (cacheWriteTokens ?? 0);
    // Input includes the cached tokens and is published without them. More cached than input would
    // give a negative count.
    if (input === null || outputTokens === null || cached > input) return true;
    return publish('usage', {
      sourceId: sourceId(providerId, { sessionId, turnId }),
      turnId,
      inputTokens: input - cached,
      outputTokens,
      cacheReadTokens,
      cacheWriteTokens,
      costUsd: null,
    });
  }

  // Clears up in the same way for every outcome. Open tool calls get their results and waiting
  // permission requests their cancellation before `turn-end` is published, so nothing of the turn
  // stays open after it.
  function endTurn({ turnId, startedAt }: RunningTurn, { error, result }: ProviderRecord): boolean {
    turn = null;
    toolCalls.closeOpen();
    commands.push(...permissions.cancelAll());
    publishing.clear();
    isCancelling = false;
    // An error leaves this null and so leads into the failing branch, like a reason that isn't
    // known.
    const stopReason = error === undefined ? identifierIn(result, 'stopReason') : null;
    const isCancelled = stopReason === CANCELLED_STOP_REASON;
    if (stopReason === null || !(isCancelled || COMPLETED_STOP_REASONS.has(stopReason))) {
      // The turn is ended before the failure is reported, so it doesn't remain open in the
      // published events.
      publish('turn-end', { turnId, outcome: 'failed', awaitingInput: false });
      return isRecord(error) ? providerError(error) : fail();
    }
    const usage = recordIn(result, 'usage');
    const isCounted = turnUsage(turnId, usage);
    // Only for a reply without a usage record. One that is there but can't be used doesn't lead
    // here.
    if (!usage) readTurnUsage(turnId, startedAt);
    const outcome = isCancelled ? 'interrupted' : 'completed';
    return publish('turn-end', { turnId, outcome, awaitingInput: true }) && isCounted;
  }

  function reply(frame: ProviderRecord): boolean {
    const { id, error, result } = frame;
    // Must come first: with nothing pending, `opening?.requestId` is undefined and would equal a
    // missing id.
    if (!isRpcId(id)) return fail();
    if (id === initializeId) return initializeReply(frame);
    if (id === opening?.requestId) return sessionReply(opening.isLoading, frame);
    if (id === switching?.requestId) return switchReply(switching, frame);
    if (id === turn?.requestId) return endTurn(turn, frame);
    // A reply nobody waits for, such as one to a switch that has expired: a result is only passed
    // on as opaque, while an error fails the session.
    return error === undefined ? opaque('rpc:result', JSON.stringify(result ?? null)) : providerError(error);
  }

  function sessionUpdate(params: ProviderRecord): boolean {
    const update = recordIn(params, 'update');
    const kind = identifierIn(update, 'sessionUpdate');
    const from = identifierIn(params, 'sessionId');
    if (!update || kind === null || from === null) return fail('event_shape');
    // Stands before the comparison of ids, since with no session known yet every id would be a
    // mismatch.
    if (sessionId === null && SILENT_UPDATES.has(kind)) return true;
    if (from !== sessionId) return fail('session_identity');
    // The past of a session that is loaded is known already.
    if (opening?.isLoading) return true;
    // Handled before the check for a turn, because options may also change between turns.
    if (kind === 'config_option_update') {
      readOptions(update);
      return true;
    }
    if (SILENT_UPDATES.has(kind)) return true;
    const asOpaque = (): boolean => opaque(`session/update:${kind}`, JSON.stringify(update));
    // Without a turn there is no id to attach text or a tool to, so the update is passed on as it
    // came.
    if (!turn) return asOpaque();
    const { turnId } = turn;
    switch (kind) {
      case 'agent_message_chunk':
      case 'agent_thought_chunk': {
        const text = chunkText(update['content']);
        if (text === null) return asOpaque();
        // Text, then a tool call with its result, then text again gives `:assistant` and
        // `:assistant:2`, as call and result count one each.
        const part = toolNews === 0 ? '' : `:${toolNews}`;
        return kind === 'agent_message_chunk'
          ? message({ messageId: `${turnId}:assistant${part}`, role: 'assistant', text, delta: true })
          : reasoning({ messageId: `${turnId}:reasoning${part}`, text, delta: true });
      }
      // `openTurn` has published the user's text already; the echo would double it.
      case 'user_message_chunk':
        return true;
      case 'tool_call':
      case 'tool_call_update':
        return toolCalls.update(update);
      default:
        return asOpaque();
    }
  }

  // Takes what the agent sends by itself. Without an id it is a notification and needs no
  // response. An unknown method with an id gets an error, so that the agent doesn't wait for
  // something that isn't offered here.
  function call(frame: ProviderRecord): boolean {
    const { method, params, id } = frame;
    if (!isProviderIdentifier(method)) return fail();
    if (method === 'session/update') return isRecord(params) ? sessionUpdate(params) : fail();
    if (method === 'session/request_permission')
      return isRpcId(id) && isRecord(params) ? permissions.request(id, params) : fail('permission_shape');
    if (id === undefined) return opaque(method, JSON.stringify(params ?? null));
    if (!isRpcId(id)) return fail();
    commands.push({ jsonrpc: '2.0', id, error: rpcError() });
    return opaque(`rpc:${method}`, JSON.stringify(params ?? null));
  }

  return {
    initialize() {
      const request = makeRequest('initialize', {
        protocolVersion: ACP_PROTOCOL_VERSION,
        clientCapabilities: { fs: { readTextFile: false, writeTextFile: false }, terminal: false },
        clientInfo: { name: 'vorn', title: 'Vorn', version: '1' },
      });
      initializeId = request.id;
      return request;
    },
    openSession(resumeSessionId) {
      if (opening || sessionId !== null) throw new Error('ACP session already open');
      const isLoading = resumeSessionId !== null;
      if (isLoading) {
        // Only the session this transport was made for may be resumed.
        if (!isProviderIdentifier(resumeSessionId) || resumeSessionId !== options.resumeSessionId)
          throw new Error('Invalid ACP session identity');
        if (!canLoad) throw new Error('agent_session_resume_unsupported');
        // Set before the request goes out: the agent sends the session's past ahead of its reply,
        // and `sessionUpdate` refuses updates of another id.
        sessionId = resumeSessionId;
      }
      const params = { ...(isLoading && { sessionId }), cwd, mcpServers: [] };
      const request = makeRequest(isLoading ? 'session/load' : 'session/new', params);
      opening = { requestId: request.id, isLoading };
      return request;
    },
    // False means that the frame couldn't be handled. What has no method is taken for a reply.
    accept(value) {
      const frame = rawSessionRecord(value);
      if (!frame) return false;
      return frame['method'] === undefined ? reply(frame) : call(frame);
    },
    // Hands out each queued frame once; the caller has to send them in this order.
    takeCommands() {
      const taken = commands;
      commands = [];
      return taken;
    },
    nextTurn(text, selection, images) {
      validateTurnImages(images);
      if (images.length > 0) throw new Error('agent_image_provider_unsupported');
      // A turn needs an opened session with nothing under way. A pending switch counts as well,
      // for it already holds the text of a turn.
      if (sessionId === null || opening || turn || switching || typeof text !== 'string')
        throw new Error('ACP session not ready for input');
      selections.check(selection);
      if (!agentPermissionAccepts(config.permissions, selection.permissionMode))
        throw new Error('agent_session_permission_mode_invalid');
      const changes = config.changesFor(selection);
      // The returned frame is the prompt only if nothing has to be set. Otherwise the prompt
      // follows later through `takeCommands`.
      return changes.length > 0 ? switchOption(changes, text) : prompt(text);
    },
    questionResponse: () => null,
    permissionAnswer: permissions.answer,
    // Null means there is nothing to interrupt, an empty list that the interruption is under way
    // without another frame to send.
    interrupt() {
      if (switching) {
        switching.cancelled = true;
        return [];
      }
      if (!turn) return null;
      if (isCancelling) return [];
      isCancelling = true;
      // The turn stays set until the agent replies to the prompt. Permission requests are
      // cancelled along with it, as the agent may be waiting for them.
      return [{ jsonrpc: '2.0', method: 'session/cancel', params: { sessionId } }, ...permissions.cancelAll()];
    },
    switchPending: () => (switching ? String(switching.requestId) : null),
    // Forgetting the switch keeps a late reply from still sending the prompt.
    switchExpired() {
      switching = null;
      fail('model_change_failed');
    },
    interruptPending: () => (isCancelling && turn ? turn.turnId : null),
    flush: () => publishing.flush(),
    dispose: () => publishing.dispose(),
  };
}
