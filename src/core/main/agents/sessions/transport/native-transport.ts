/** One session's tool as a native process: its frames in, its commands out, and nothing left of it afterwards. */
import { PLUGIN_NATIVE_PROCESS_WATCH_MS } from '../../../plugin-host/runtime/native/limits.ts';
import type { PreparedNativeOperation } from '../../../plugin-host/runtime/native/contract.ts';
import type { AgentSessionBinding, AgentSessionCaller } from '../contract.ts';
import { createAcpSessionTransport, type AcpSessionTransport } from '../providers/acp/session.ts';
import {
  CLAUDE_INITIALIZE_REQUEST,
  createClaudeSessionTransport,
  type ClaudeSessionTransport,
} from '../providers/claude/session.ts';
import { createCodexSessionTransport, type CodexSessionTransport } from '../providers/codex/session.ts';
import type { ProviderRecord, SessionProtocolOptions } from '../providers/contract.ts';
import { rawSessionRecord, recordIn } from '../providers/records.ts';
import type { AgentStructuredSessionProfile } from '../providers/admission/profiles.ts';
import { readNativeSessionUsage } from '../usage/reader.ts';
import type { AgentSessionTransport, NativeSessionPorts, SessionTransportEvents } from './contract.ts';
import { SessionFrameDecoder } from './frame-decoder.ts';
import { createSessionFrameDelivery } from './frame-delivery.ts';
import { createSessionSwitchDeadline } from './switch-deadline.ts';
import { readTurnImages } from './turn-images.ts';
import type { SessionToolGateway } from './tool-gateway.ts';
import { createNativeSessionWriter } from './writer.ts';

/**
 * The `kind` beside the protocol lets the code below narrow to methods that only one provider has,
 * while the shared ones are called without a look at it.
 */
type Provider =
  | { readonly kind: 'claude'; readonly protocol: ClaudeSessionTransport }
  | { readonly kind: 'codex'; readonly protocol: CodexSessionTransport }
  | { readonly kind: 'acp'; readonly protocol: AcpSessionTransport };

export interface NativeTransportInput {
  readonly binding: AgentSessionBinding;
  readonly caller: AgentSessionCaller;
  readonly profile: AgentStructuredSessionProfile;
  readonly resumeSessionId: string | null;
  readonly events: SessionTransportEvents;
  readonly ports: Pick<NativeSessionPorts, 'processes' | 'textStreams' | 'attachments' | 'homeDirectory' | 'now'>;
  /** Throws when the session may not go on. It runs before and after every step. */
  readonly current: () => void;
  /** Makes the launch. A gateway, when there is one, gets its calls here. */
  readonly prepare: (relay: (call: ProviderRecord) => void) => Promise<{
    readonly launch: PreparedNativeOperation;
    readonly gateway?: SessionToolGateway | undefined;
  }>;
  /** What the installed Claude says of its permission modes. */
  readonly permissionModes?: (() => Promise<readonly string[]>) | undefined;
  /** Of the MCP servers, for a thread of Codex. */
  readonly threadConfiguration?: ProviderRecord | undefined;
}

interface StartedProcess {
  readonly process: Awaited<ReturnType<NativeSessionPorts['processes']['start']>>['process'];
  readonly inputRevision: number;
  readonly stdout: Awaited<ReturnType<NativeSessionPorts['processes']['start']>>['stdout'];
  readonly stderr: Awaited<ReturnType<NativeSessionPorts['processes']['start']>>['stderr'];
}

/**
 * The one request of the greeting whose reply is awaited. With `deliver` the reply also goes
 * through the protocol's ordinary `accept`, because it carries something the protocol must keep.
 */
interface HandshakeWait {
  readonly id: unknown;
  readonly deliver: boolean;
  finish(failure?: Error): void;
}

/** A call that came through the tool gateway, in line with the frames of the output. */
class RelayedCall {
  readonly call: ProviderRecord;
  constructor(call: ProviderRecord) {
    this.call = call;
  }
}

function providerFor(kind: AgentStructuredSessionProfile['protocol'], options: SessionProtocolOptions): Provider {
  if (kind === 'claude') return { kind, protocol: createClaudeSessionTransport(options) };
  if (kind === 'codex') return { kind, protocol: createCodexSessionTransport(options) };
  return { kind, protocol: createAcpSessionTransport(options) };
}

/**
 * Output travels from the text stream through the decoder, `acceptInTurn` and the delivery to the
 * protocol, whose events come back through the delivery to the session. Commands go the other way
 * through `send`. All methods share the variables below, and any wait may end with the session
 * retired, so steps check `isRetired` or `current` again after it.
 */
export function createNativeAgentSessionTransport(input: NativeTransportInput): AgentSessionTransport {
  const { binding, caller, events, ports, current, resumeSessionId } = input;
  const { processes, textStreams } = ports;
  const { windowOwnerId: ownerId, installationId } = caller;

  let started: StartedProcess | undefined;
  // Held only between the making of the launch and its handing over to the process table. While it
  // is set, `retire` has to clean it up.
  let prepared: PreparedNativeOperation | undefined;
  let gateway: SessionToolGateway | undefined;
  // Turns false again when reading fails. Later output is then dropped, and the end of the process
  // is not reported as an exit on top of the failure.
  let isSubscribed = false;
  let isRetired = false;
  // Set once the greeting is through. An end before that rejects `start` and is not told as an
  // exit.
  let isReady = false;
  let hasEnded = false;
  let cursor = 0;
  // Raised by each notice of new text, and lowered before the stream is read. Text that comes
  // during a read so leads to another round and is not missed.
  let isOutputPending = false;
  let reading: Promise<void> | undefined;
  let wait: HandshakeWait | undefined;
  let startWork: Promise<void> | undefined;
  let stopWork: Promise<void> | undefined;
  let acceptance: Promise<unknown> = Promise.resolve();
  let heldFailure: string | undefined;
  const subscriptions: (() => void)[] = [];

  /** The events of the frame that failed go first. */
  function failed(code: string): void {
    if (isRetired) return;
    // Only the first code is kept while a frame is being delivered; `acceptInTurn` reports it
    // after the frame's events are out.
    if (delivery.isBusy) heldFailure ??= code;
    else {
      flushTexts();
      events.failed(code);
    }
  }

  /** What the tool said last, before the session hears of its end. */
  function flushTexts(): void {
    try {
      // An error here is logged and goes no further, because the callers still have to report the
      // end or stop the process.
      protocol.flush();
    } catch (error) {
      console.error('[agent-session] the last text was not published', error);
    }
  }

  const delivery = createSessionFrameDelivery<unknown>({
    emit: (event) => events.emit(event),
    accept: (frame) => (frame instanceof RelayedCall ? acceptRelayed(frame.call) : acceptFrame(frame)),
    current,
    ready: events.ready && (() => events.ready?.()),
  });
  const provider = providerFor(input.profile.protocol, {
    providerId: binding.providerId,
    taskId: binding.taskId,
    attemptId: binding.attemptId,
    generation: binding.generation,
    cwd: caller.cwd,
    models: binding.models,
    efforts: binding.efforts,
    resumeSessionId,
    now: ports.now ?? Date.now,
    readProviderUsage: (identity, window) =>
      readNativeSessionUsage(identity, window, { home: ports.homeDirectory, cwd: caller.cwd }),
    emit: (event) => delivery.emit(event),
    degraded: (reason) => events.degraded(reason),
    modelCatalogue: (catalogue) => events.modelCatalogue(catalogue),
    permissionCatalogue: (catalogue) => events.permissionCatalogue(catalogue),
    imageCapabilities: (models) => events.imageCapabilities(models),
    withdrawn: (requestId) => events.withdrawn(requestId),
    failed,
  });
  const { protocol } = provider;
  const switchDeadline = createSessionSwitchDeadline(protocol);
  // The same deadline serves for interrupts: it only needs to ask whether something is pending and
  // what to do when time runs out.
  const interruptDeadline = createSessionSwitchDeadline({
    switchPending: () => protocol.interruptPending(),
    switchExpired: () => failed('agent_session_interrupt_timeout'),
  });
  const writer = createNativeSessionWriter({
    processes,
    ownerId,
    installationId,
    // Read at the time of the write, since the process doesn't exist yet when the writer is made.
    // Nothing may be written before `begin` has set it.
    current: () => started!,
    assertCurrent: current,
  });
  const decoder = new SessionFrameDecoder(acceptInTurn);

  /** Frames and relayed calls never overlap. */
  async function acceptInTurn(frame: unknown): Promise<void> {
    // The delivery throws when a second frame comes while one is active, so each waits for the one
    // before. A relayed call that arrives while a frame's events go out is taken after the last of
    // them. The stored tail swallows a rejection, or one bad frame would block all later ones.
    const accepted = acceptance.then(() => delivery.accept(frame));
    acceptance = accepted.catch(() => undefined);
    await accepted;
    const code = heldFailure;
    heldFailure = undefined;
    if (code !== undefined) failed(code);
  }

  /** Back on the road by which the request came. False when nobody waits there any more. */
  async function send(message: ProviderRecord): Promise<boolean> {
    // Claude's requests that came through the tool gateway are JSON-RPC, and their answers go back
    // there. Everything else is written to the tool's input.
    if (provider.kind === 'claude' && 'jsonrpc' in message) return gateway?.respond(message) ?? false;
    await writer.write(message);
    return true;
  }

  function sendCommands(): void {
    // Not awaited, because a frame is accepted synchronously. A write that fails is reported as a
    // failure of the session.
    for (const command of protocol.takeCommands()) void send(command).catch(() => failed('agent_session_input_failed'));
  }

  function checkDeadlines(): void {
    switchDeadline.check();
    interruptDeadline.check();
  }

  function acceptRelayed(call: ProviderRecord): boolean {
    const isAccepted = provider.kind === 'claude' && !isRetired && provider.protocol.acceptPermission(call);
    sendCommands();
    return isAccepted;
  }

  function isAwaited(record: ProviderRecord, { id }: HandshakeWait): boolean {
    // A JSON-RPC reply has an id and no method. Without the second test, a request of the tool
    // that happens to use the same id would pass for the reply.
    if (provider.kind !== 'claude') return record['method'] === undefined && record['id'] === id;
    return record['type'] === 'control_response' && recordIn(record, 'response')?.['request_id'] === id;
  }

  function acceptHandshakeReply(record: ProviderRecord, { id, deliver, finish }: HandshakeWait): boolean {
    let isFailed: boolean;
    if (provider.kind === 'acp') isFailed = !provider.protocol.accept(record);
    else {
      const response = recordIn(record, 'response');
      if (provider.kind === 'claude' && id === CLAUDE_INITIALIZE_REQUEST && response?.['subtype'] === 'success')
        provider.protocol.acceptInitialize(response['response']);
      // An error in answer to Codex's model listing doesn't by itself end the greeting. It is
      // still delivered, and the protocol decides whether it can go on without the list.
      const isOptional = provider.kind === 'codex' && deliver && provider.protocol.isListingModels;
      isFailed =
        (record['error'] !== undefined && !isOptional) || (response !== null && response['subtype'] !== 'success');
      if (!isFailed && deliver) isFailed = !protocol.accept(record);
    }
    finish(isFailed ? new Error('agent_session_initialize_failed') : undefined);
    return !isFailed;
  }

  function acceptFrame(value: unknown): boolean {
    if (!isSubscribed || isRetired) return false;
    const record = rawSessionRecord(value);
    if (!record) return false;
    // Only the awaited reply is taken out of line. Other records that arrive during the greeting
    // go to the protocol as usual.
    if (wait && isAwaited(record, wait)) return acceptHandshakeReply(record, wait);
    const isAccepted = protocol.accept(record);
    sendCommands();
    checkDeadlines();
    return isAccepted;
  }

  async function takeOutput(stdout: NonNullable<StartedProcess['stdout']>): Promise<void> {
    const isOpen = (): boolean => isSubscribed && !isRetired;
    // The inner loop reads until the cursor stands still: from 0 a page may lead to 40, and the
    // next one, still at 40, ends it. The outer loop goes round again when new text was announced
    // meanwhile. The decoder is awaited for each page, so a slow session slows the reading.
    while (isOutputPending && isOpen()) {
      isOutputPending = false;
      while (isOpen()) {
        current();
        const page = textStreams.read(ownerId, installationId, stdout, cursor);
        if (page.state === 'failed') throw new Error(page.failure ?? 'agent_session_protocol_failed');
        if (page.cursor === cursor) break;
        ({ cursor } = page);
        await decoder.push(page.text);
        if (decoder.failed) throw new Error('agent_session_protocol_failed');
      }
    }
    if (hasEnded && isOpen()) await decoder.finish();
  }

  function readOutput(stdout: NonNullable<StartedProcess['stdout']>): Promise<void> {
    isOutputPending = true;
    // At most one reader runs, since two would read from the same cursor and deliver text twice. A
    // call during a read gets the running promise.
    reading ??= takeOutput(stdout)
      .catch(() => {
        if (!isSubscribed || isRetired) return;
        isSubscribed = false;
        wait?.finish(new Error('agent_session_protocol_failed'));
        failed('agent_session_protocol_failed');
      })
      .finally(() => {
        reading = undefined;
        // Text may be announced after the loop's last look at the flag and before the reader is
        // cleared. This starts a new reader for it.
        if (isOutputPending && isSubscribed && !isRetired) void readOutput(stdout);
      });
    return reading;
  }

  /** The process is gone, or has closed its output. What it still said comes first. */
  async function ended(): Promise<void> {
    // Both the process table and the stream's end lead here, in either order; the first one does
    // the work.
    if (hasEnded || isRetired) return;
    hasEnded = true;
    const stdout = started?.stdout;
    // Repeats while a reader is set, because a finished one may have started its successor. The
    // last line without a line break is taken in by these reads, as `hasEnded` is already true.
    if (stdout && isSubscribed)
      do await readOutput(stdout);
      while (reading);
    if (isRetired) return;
    wait?.finish(new Error('agent_session_initialize_failed'));
    if (!isReady || !isSubscribed) return;
    flushTexts();
    events.exited();
  }

  function subscribe(process: StartedProcess): void {
    const stream = textStreams.find(ownerId, process.stdout)?.stream;
    if (!process.stdout || !stream) throw new Error('agent_session_native_profile_changed');
    const { stdout } = process;
    // Set before the listeners are added, since output that is read while this is false is
    // dropped. The read at the end fetches what the tool wrote before anybody listened.
    isSubscribed = true;
    subscriptions.push(
      stream.onText(() => void readOutput(stdout)),
      // Also of a process that had ended before anybody followed it.
      stream.onTerminal(() => void ended()),
    );
    void readOutput(stdout);
  }

  async function handshake(frame: ProviderRecord, deliver = false): Promise<void> {
    if (isRetired) throw new Error('agent_session_native_retired');
    const { promise, resolve, reject } = Promise.withResolvers<void>();
    // May be called more than once: a promise settles only the first time, and the comparison with
    // `own` keeps a late call from clearing the wait of a newer request.
    const finish = (failure?: Error): void => {
      clearTimeout(timer);
      if (wait === own) wait = undefined;
      if (failure) reject(failure);
      else resolve();
    };
    const timer = setTimeout(
      () => finish(new Error('agent_session_initialize_timeout')),
      PLUGIN_NATIVE_PROCESS_WATCH_MS,
    );
    const own: HandshakeWait = { id: frame['id'] ?? frame['request_id'], deliver, finish };
    // Registered before the write, so that a quick reply already finds somebody waiting.
    wait = own;
    try {
      // A process that has ended before this can't answer any more.
      if (hasEnded) finish(new Error('agent_session_initialize_failed'));
      await Promise.all([writer.write(frame), promise]);
      current();
    } catch (error) {
      const failure = error instanceof Error ? error : new Error('agent_session_initialize_failed');
      finish(failure);
      // The write may have failed first, which leaves the reply's promise rejected with nobody
      // listening. Awaiting it here avoids an unhandled rejection.
      await promise.catch(() => undefined);
      throw failure;
    }
  }

  async function greet(): Promise<void> {
    if (provider.kind === 'claude') {
      // Asked while the greeting runs, to save time. A failure counts as an empty list and doesn't
      // stop the session.
      const modes = input.permissionModes?.().catch(() => []);
      await handshake(provider.protocol.initialize());
      provider.protocol.permissionModes((await modes) ?? []);
    } else if (provider.kind === 'codex') {
      const { protocol: codex } = provider;
      await handshake(codex.initialize());
      await writer.write(codex.initialized());
      await handshake(codex.listModels(), true);
      // Its reply is not awaited. It comes as an ordinary frame, perhaps while the thread is being
      // started.
      await writer.write(codex.listPermissionProfiles());
      const { threadConfiguration: config } = input;
      const thread = { ...(resumeSessionId !== null && { threadId: resumeSessionId }), ...(config && { config }) };
      await handshake(codex.startThread(thread), true);
    } else {
      await handshake(provider.protocol.initialize());
      await handshake(provider.protocol.openSession(resumeSessionId));
    }
    // What the replies made necessary to ask.
    sendCommands();
    current();
  }

  async function begin(): Promise<void> {
    current();
    const made = await input.prepare((call) => {
      void acceptInTurn(new RelayedCall(call)).catch(() => failed('agent_session_protocol_failed'));
    });
    gateway = made.gateway;
    prepared = made.launch;
    // `stop` may have come during the preparation. The launch is still in `prepared` at this
    // point, so `retire` finds it and cleans it up.
    if (isRetired) throw new Error('agent_session_native_retired');
    current();
    // From here on the launch is the process table's, also when this fails.
    const launch = prepared;
    prepared = undefined;
    const process = await processes.start(ownerId, installationId, launch, ({ snapshot }) => {
      if (snapshot.state !== 'running') void ended();
    });
    started = process;
    if (isRetired) throw new Error('agent_session_native_retired');
    current();
    writer.initialize(process);
    subscribe(process);
    await greet();
    isReady = true;
    // The tool may have ended after its last reply. `ended` kept silent then because the session
    // was not ready, so the start has to fail here.
    if (hasEnded) throw new Error('agent_session_initialize_failed');
  }

  async function retire(): Promise<void> {
    const failures: unknown[] = [];
    let isJoined = true;
    // Collects the error and lets the next step run, so one failed step doesn't leave the rest
    // undone. Steps marked `joins` decide whether the process counts as gone.
    const attempt = async (step: () => unknown, joins = false): Promise<void> => {
      try {
        await step();
      } catch (error) {
        failures.push(error);
        if (joins) isJoined = false;
      }
    };
    const stopProcess = async (): Promise<void> => {
      const process = started;
      if (process) await attempt(() => processes.stop(ownerId, installationId, process.process), true);
    };
    // Remembers whether a process existed before the wait for the start. If not, one may have
    // appeared by the time `startWork` settles, and it is stopped afterwards.
    const early = started;
    await Promise.all([stopProcess(), ...subscriptions.splice(0).map((release) => attempt(release))]);
    await startWork?.catch(() => undefined);
    // It came up while the start was still under way.
    if (!early) await stopProcess();
    if (prepared && !started) {
      const launch = prepared;
      await attempt(async () => {
        const outcome = await launch.cleanup();
        if (outcome) throw new Error(outcome);
      }, true);
    }
    for (const release of subscriptions.splice(0)) await attempt(release);
    await writer.joined();
    // The streams are closed only when stopping the process and cleaning up the launch both
    // succeeded.
    if (isJoined) {
      for (const stream of [started?.stdout, started?.stderr])
        if (stream) await attempt(() => textStreams.close(ownerId, installationId, stream));
    }
    await attempt(() => gateway?.dispose());
    if (failures.length > 0) throw new AggregateError(failures, 'agent_session_native_cleanup_failed');
  }

  return {
    start: () => (startWork ??= begin()),
    async input(text, selection, attachments = []) {
      const codex = provider.kind === 'codex' ? provider.protocol : null;
      // Images are read before the protocol makes the turn, so a failure here leaves no turn
      // begun. The session may have ended during the reading, hence the check that follows.
      const images = await readTurnImages(codex, ports.attachments, { binding, selection, attachments, current });
      current();
      const { model, effort, permissionMode } = selection;
      const options = { model, effort, ...(permissionMode !== undefined && { permissionMode }) };
      await writer.write(protocol.nextTurn(text, options, images));
      checkDeadlines();
      current();
    },
    async question(requestId, answer) {
      current();
      const response = protocol.questionResponse(requestId, answer);
      if (!response || !(await send(response))) throw new Error('agent_question_request_missing');
      current();
    },
    async permission(requestId, answer) {
      current();
      const reply = protocol.permissionAnswer(requestId, answer);
      // Null both when the protocol knows no such request and when nobody waits for the reply any
      // more. `question` throws in the same two cases.
      if (!reply || !(await send(reply.response))) return null;
      current();
      return reply.received;
    },
    async interrupt() {
      current();
      const messages = protocol.interrupt();
      if (!messages) return false;
      for (const message of messages) await send(message);
      checkDeadlines();
      current();
      return true;
    },
    stop() {
      if (stopWork) return stopWork;
      // The last text goes out while the protocol still lives. `isRetired` is set before the
      // handshake is ended, so the start that fails from it isn't reported as a fault. Ending the
      // handshake matters as well: `retire` waits for the start, which would otherwise last until
      // its timeout.
      flushTexts();
      isRetired = true;
      switchDeadline.dispose();
      interruptDeadline.dispose();
      wait?.finish(new Error('agent_session_native_retired'));
      protocol.dispose();
      stopWork = retire();
      return stopWork;
    },
  };
}
