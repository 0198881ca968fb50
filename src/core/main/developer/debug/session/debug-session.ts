/*
 * Drives one debug adapter from launch to cleanup and turns what it reports into events for the
 * `emit` option. `start` resolves the launch, opens the adapter and hands the transport to the
 * conversation, whose callbacks then change the one state record through `#publish`. Questions and
 * run control go out through the same conversation. Ending has two steps: `#leave` says goodbye to
 * the adapter, then `close` releases the resources, while a failure goes straight to `close`. Once
 * `#closing` is set, `#publish` and `#emit` are mute, so a last state has to be published before
 * that.
 */
import { randomUUID } from 'node:crypto';
import type { DebugFeatureRequest, DebugFeatureResult } from '#contracts/shared/debug/features.ts';
import type {
  DebugBreakpointRequest,
  DebugBreakpointState,
  DebugEvaluateContext,
  DebugLaunchConfiguration,
  DebugSessionEvent,
  DebugSessionState,
} from '#contracts/shared/debug/records.ts';
import { failureText } from '#core/shared/text/failure-text.ts';
import type { Environment } from '../../../platform/process/environment.ts';
import type { ResolvedDebugLaunch } from '../contract.ts';
import { isJsDebug, launchForAdapter, withoutInspectorNotes } from '../launch/adapter-arguments.ts';
import { DEBUG_TIMEOUTS, type DebugTimeouts } from '../limits.ts';
import { closedDuringStartup, DapAdapterStartup, type AdapterStartupOptions } from '../protocol/adapter-startup.ts';
import type { ProtocolRuntime } from '../protocol/connection.ts';
import { DapRefusal, type DapRequest } from '../protocol/requests.ts';
import { DebugSessionRecording } from '../recording/session-recording.ts';
import { AdapterConversation, adapterDeaf, type LeaveArguments } from './conversation.ts';
import type { DebugStop, DebugTarget } from './debug-targets.ts';
import { requestDapFeature } from './feature-requests.ts';
import { readEvaluation, readScopes, readStackTrace, readThreads, readVariables } from './inspection.ts';
import { DapProfileOwner } from './profile-owner.ts';

/**
 * These are the adapter protocol's own command names, and `resume` sends them as they stand.
 */
export type RunControl = 'continue' | 'pause' | 'next' | 'stepIn' | 'stepOut';

export interface DebugSessionOptions
  extends ResolvedDebugLaunch, Pick<AdapterStartupOptions, 'runningAt' | 'onSpawned'> {
  /** The workspace root. */
  readonly cwd: string;
  readonly launchEnvironment: Environment;
  readonly timeouts?: DebugTimeouts | undefined;
  /**
   * Gets no further call from the session after the "ended" event.
   */
  readonly emit: (event: DebugSessionEvent) => void;
}

/** One launch or attach with one adapter, from its start to the "ended" event, which always comes and comes last. */
export class DebugSession {
  readonly id = randomUUID();
  readonly profiles: DapProfileOwner;
  readonly recording: DebugSessionRecording;
  readonly #options: DebugSessionOptions;
  readonly #startup: DapAdapterStartup;
  readonly #conversation: AdapterConversation;
  #state: DebugSessionState;
  /**
   * The stop that was last published. `#showStop` compares it by identity, so the same record
   * isn't announced twice.
   */
  #shownStop: DebugStop | undefined;
  #stopRevision = 0;
  /**
   * The target that was active when "startProfile" went out. The later requests of that profile
   * must reach the same one, even if another target has become active since.
   */
  #profiled: DebugTarget | undefined;
  #exitCode: number | undefined;
  #isLaunched = false;
  /**
   * The goodbye under way. While it is set, stops are no longer shown and a lost adapter isn't
   * reported as a failure.
   */
  #leaving: Promise<void> | undefined;
  /**
   * Set as soon as closing begins, not when it is done, and never cleared.
   */
  #closing: Promise<void> | undefined;

  constructor(runtime: ProtocolRuntime, options: DebugSessionOptions) {
    const { adapter, configuration, timeouts = DEBUG_TIMEOUTS } = options;
    // Asked anew at each call, so work that waited can tell that the session closed meanwhile.
    const current = (): boolean => !this.isClosed;
    const output = (category: string, said: string): void => {
      const text = category === 'stderr' && isJsDebug(adapter.id) ? withoutInspectorNotes(said) : said;
      // A chunk that held nothing but inspector notes is dropped, while one that was empty from
      // the start still goes out.
      if (text !== '' || said === '') this.#emit({ kind: 'output', sessionId: this.id, category, text });
    };
    this.#options = options;
    this.#state = {
      sessionId: this.id,
      configurationName: configuration.name,
      adapterId: adapter.id,
      status: 'starting',
      capabilities: {},
    };
    // The callbacks here read `#conversation`, which is assigned further down, so the owner may
    // not call them while it is being constructed.
    this.profiles = new DapProfileOwner({
      current,
      request: (command, args) => {
        if (command === 'startProfile') this.#profiled = this.#conversation.targets.active;
        return this.#conversation.request(command, args, this.#profiled);
      },
      ending: () => this.#emit({ kind: 'ending', sessionId: this.id }),
    });
    // The recording receives a session that is only half built: `#startup` and `#conversation` are
    // still unset, so its constructor must not ask the session for anything that needs them.
    this.recording = new DebugSessionRecording(this, { launched: () => this.#isLaunched, root: () => options.cwd });
    this.#startup = new DapAdapterStartup(
      { ...options, connectMs: timeouts.connectMs },
      {
        current,
        // Only js-debug gets the variables of the private profile directory. This also creates the
        // directory, so no live profile can start with another adapter.
        environment: async () => (isJsDebug(adapter.id) ? await this.profiles.environment() : {}),
        output,
        overflow: () => this.#fail(adapterDeaf()),
      },
    );
    this.#conversation = new AdapterConversation({
      runtime,
      timeouts,
      startup: this.#startup,
      output,
      observe: (name, body) => this.profiles.event(name, body),
      capabilities: (capabilities) => this.#publish({ ...this.#state, capabilities }),
      breakpoints: (breakpoints) => this.#emit({ kind: 'breakpoints', sessionId: this.id, breakpoints }),
      stopsChanged: () => this.#showStop(),
      terminated: (exitCode) => this.#terminated(exitCode),
      failed: (error) => this.#fail(error),
    });
  }

  get snapshot(): DebugSessionState {
    // A shallow copy: the fields of the session's own record can't be changed through it, but
    // nested objects such as the capabilities are shared.
    return { ...this.#state };
  }

  get configuration(): DebugLaunchConfiguration {
    return this.#options.configuration;
  }

  get root(): string {
    return this.#options.cwd;
  }

  get adapterCommand(): string {
    return this.#options.adapter.command;
  }

  get isClosed(): boolean {
    return this.#closing !== undefined;
  }

  /** Whether js-debug has let some process run, which it follows. */
  get hasReleasedProcess(): boolean {
    return this.#conversation.targets.all.some((target) => target.isReleased);
  }

  /** Changes with every stop. */
  get stopRevision(): number {
    return this.#stopRevision;
  }

  /** Answers when the program runs, or has run already. After a failure the caller closes the session. */
  async start(breakpoints: Iterable<readonly [string, readonly DebugBreakpointRequest[]]>): Promise<void> {
    for (const [filePath, entries] of breakpoints) this.#conversation.breakpoints.set(filePath, entries);
    try {
      const launch = await launchForAdapter(this.#options, this.#startup.signal);
      const transport = await this.#startup.open();
      // `close` may have been called while the adapter was opening. Without this check the
      // handshake would begin on a session that is already being taken down.
      if (this.isClosed) throw closedDuringStartup();
      await this.#conversation.begin(transport, launch, this.#state.adapterId);
    } catch (error) {
      const { status, error: failure } = this.#state;
      // A short program can end before its launch is answered. The status is then "terminated",
      // the program was released, and the launch request fails only because the connection went
      // away, so `start` succeeds. A refusal by the adapter still counts as an error.
      const wasQuick = status === 'terminated' && this.#conversation.isReleased && !(error instanceof DapRefusal);
      // When the adapter is lost, its requests only learn that the session ended.
      if (!wasQuick) throw failure === undefined ? error : new Error(failure);
    }
    // A failure may have been recorded without the handshake itself throwing.
    if (this.#state.error !== undefined) throw new Error(this.#state.error);
    this.#isLaunched = true;
    // A stop or the end may have been published during the handshake, and "running" must not
    // overwrite it.
    if (this.#state.status === 'starting') this.#publish({ ...this.#state, status: 'running' });
  }

  /** A session that is still starting sends them when its adapter is ready. */
  sendBreakpoints(filePath: string, entries: readonly DebugBreakpointRequest[]): Promise<DebugBreakpointState[]> {
    // The entries are stored even if no connection is configurable yet, in which case there is
    // nobody to send them to now.
    const { breakpoints, targets } = this.#conversation;
    breakpoints.set(filePath, entries);
    return breakpoints.send(filePath, targets.configurable);
  }

  /**
   * The target is picked once, so the request, the generation check and the resumption concern the
   * same one even if another target stops meanwhile. Only "restart" goes elsewhere, to the root.
   */
  feature(request: DebugFeatureRequest): Promise<DebugFeatureResult> {
    const { targets } = this.#conversation;
    const target = targets.active;
    const ports = {
      capabilities: this.#state.capabilities,
      generation: () => target?.generation ?? 0,
      isClosed: () => this.isClosed,
      request: (command: string, args: object) =>
        this.#conversation.request(command, args, command === 'restart' ? targets.root : target),
      resumed: () => this.#resumed(target),
    };
    return requestDapFeature(ports, request);
  }

  /**
   * Sends one run command and marks the target as running once it is answered. If the generation
   * was 3 and a "next" reaches its new stop before the answer, it is 4 by then, and the target
   * stays stopped; otherwise the fresh stop would be wiped out. A "pause" never marks anything as
   * running. Without a known stopped thread, thread 1 is addressed.
   */
  async resume(command: RunControl, threadId = this.#state.stoppedThreadId ?? 1): Promise<void> {
    const target = this.#conversation.targets.active;
    const generation = target?.generation;
    try {
      await this.#conversation.request(command, { threadId, granularity: 'statement' }, target);
    } catch (error) {
      // The program may run to its end before the adapter answers.
      if (!target?.connection.isClosed || this.#state.status === 'failed' || error instanceof DapRefusal) throw error;
    }
    // A stop that came before the answer is the newer news.
    if (command !== 'pause' && target?.generation === generation) this.#resumed(target);
  }

  /**
   * Names no target, unlike `feature` and `resume`.
   */
  readonly #request: DapRequest = (command, args) => this.#conversation.request(command, args);
  readonly threads = () => readThreads(this.#request);
  readonly stackTrace = (threadId: number) => readStackTrace(this.#request, threadId);
  readonly scopes = (frameId: number) => readScopes(this.#request, frameId);
  readonly variables = (reference: number) => readVariables(this.#request, reference);
  /** Under "repl" the debuggers of native code may take an expression for a command: `c` would let the program go on. */
  readonly evaluate = (expression: string, frameId?: number, context: DebugEvaluateContext = 'watch') =>
    readEvaluation(this.#request, expression, frameId, context);

  /** Ends a launched program, or lets go of an attached one, and closes. */
  terminate(): Promise<void> {
    // A launched program gets "terminate" if the adapter supports it, else "disconnect" with
    // `terminateDebuggee: true`. An attached one gets "disconnect" with `false`, and so goes on
    // running.
    const isLaunch = this.configuration.request === 'launch';
    return isLaunch && this.#state.capabilities.supportsTerminateRequest
      ? this.#leave('terminate', { restart: false })
      : this.#leave('disconnect', { terminateDebuggee: isLaunch });
  }

  /** Releases everything without a word to the adapter. Every call answers the same promise. */
  close(): Promise<void> {
    if (this.#closing) return this.#closing;
    // The promise exists before `#close` runs, because the first part of `#close` runs
    // synchronously and whatever it calls must already find the session closed.
    const closed = Promise.withResolvers<void>();
    this.#closing = closed.promise;
    // Callers such as `#fail` ignore the promise, and this handler keeps a rejection from going
    // unhandled. Those who await it still see the error.
    closed.promise.catch((error: unknown) => console.error('[dap] session cleanup failed', error));
    this.#close().then(closed.resolve, closed.reject);
    return this.#closing;
  }

  async #close(): Promise<void> {
    const failures = new Set<unknown>();
    // Collects a failure, thrown or rejected, so that one broken step doesn't keep the others from
    // running.
    const attempt = (step: () => unknown) => Promise.try(step).catch((error: unknown) => void failures.add(error));
    await Promise.all([
      attempt(() => this.#startup.close()),
      attempt(() => this.recording.dispose()),
      attempt(async () => (await this.#conversation.close()).forEach((failure) => failures.add(failure))),
    ]);
    // Comes after the others because it deletes the directory that the adapter writes its profiles
    // into.
    await attempt(() => this.profiles.dispose());
    const [first] = failures;
    // Assigned directly, since `#publish` does nothing by now. An earlier error is kept, as it is
    // nearer to the cause than a failed cleanup.
    if (failures.size > 0)
      this.#state = { ...running(this.#state), status: 'failed', error: this.#state.error ?? failureText(first) };
    const { error } = this.#state;
    const exitCode = this.#exitCode;
    // Bypasses `#emit`, which is mute once closing has begun. It also precedes the throw below, so
    // a failed cleanup is still followed by "ended".
    this.#options.emit({
      kind: 'ended',
      sessionId: this.id,
      ...(error !== undefined && { error }),
      ...(exitCode !== undefined && { exitCode }),
    });
    if (failures.size > 0) throw new AggregateError(failures, 'Debug session cleanup failed');
  }

  #leave(command: 'terminate' | 'disconnect', args: LeaveArguments): Promise<void> {
    // The first goodbye wins. If `terminate` is under way when the adapter reports the end, the
    // "disconnect" asked for then just joins the same promise, and its arguments are not used.
    return (this.#leaving ??= this.#conversation.takeLeave(command, args).then(() => this.close()));
  }

  #terminated(exitCode: number | undefined): void {
    // A later report without a code keeps the earlier one: 3 followed by undefined stays 3.
    this.#exitCode = exitCode ?? this.#exitCode;
    if (this.#state.status !== 'terminated') this.#publish({ ...running(this.#state), status: 'terminated' });
    // With this goodbye the adapter gives its last output and the exit code, and removes what it built.
    this.#leave('disconnect', { terminateDebuggee: this.configuration.request === 'launch' }).catch(() => undefined);
  }

  /**
   * The failed state has to be published before `close`, which mutes `#publish`; "ended" then
   * takes its error from that state.
   */
  #fail(error: unknown): void {
    if (this.isClosed) return;
    // An adapter may hang up on a goodbye.
    if (!this.#leaving) this.#publish({ ...running(this.#state), status: 'failed', error: failureText(error) });
    void this.close();
  }

  #resumed(target: DebugTarget | undefined): void {
    // Another target may still be stopped. If A stopped and then B, resuming B brings A's stop
    // back into view.
    if (target) this.#conversation.targets.resumed(target);
    this.#showStop();
  }

  #showStop(): void {
    const { stop } = this.#conversation.targets;
    if (stop === this.#shownStop || this.#leaving) return;
    this.#shownStop = stop;
    // Grows for a stop that comes back into view as well, but not when the program merely goes on.
    if (stop) this.#stopRevision += 1;
    // The former reason and thread are removed first. Otherwise a stop that names no thread would
    // keep the thread of the one before.
    this.#publish(stop ? { ...running(this.#state), status: 'stopped', ...stop } : running(this.#state));
  }

  #publish(state: DebugSessionState): void {
    if (this.isClosed) return;
    this.#state = state;
    this.#emit({ kind: 'state', state: this.snapshot });
    this.recording.event();
  }

  #emit(event: DebugSessionEvent): void {
    if (!this.isClosed) this.#options.emit(event);
  }
}

/**
 * Drops both stop fields and keeps the rest, an error included. Callers that want another status
 * put it over this one.
 */
function running({ stoppedReason: _reason, stoppedThreadId: _thread, ...state }: DebugSessionState): DebugSessionState {
  return { ...state, status: 'running' };
}
