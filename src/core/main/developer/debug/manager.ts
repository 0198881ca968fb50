import { basename } from 'node:path';
import type {
  DebugBreakpointRequest,
  DebugLaunchConfiguration,
  DebugSessionEvent,
  DebugSessionState,
} from '#contracts/shared/debug/records.ts';
import type { ConfiguredDebugAdapter } from '#contracts/shared/settings/snapshot.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import type { Environment } from '../../platform/process/environment.ts';
import { DebugStartAdmissions, type ConsumedAdmission } from './admissions.ts';
import { JAVA_DEBUG_COMMAND, type ResolveAdapterLaunch, type ResolvedDebugLaunch } from './contract.ts';
import type { JavaDebugging } from '../../language-services/java-debug.ts';
import { managerDisposed, throwIfStartCancelled } from './errors.ts';
import { listeningDebugpyPort } from './launch/adapter-arguments.ts';
import { prepareDebugLaunch, type DebugLaunchOptions } from './launch/adapter-choice.ts';
import { compiledDebugTarget, javaCompiledMainExists } from './launch/compiled-targets.ts';
import { prepareDebugProjectLaunch } from './launch/project-launch.ts';
import type { DebugTimeouts } from './limits.ts';
import type { AdapterStartupOptions } from './protocol/adapter-startup.ts';
import type { ProtocolRuntime } from './protocol/connection.ts';
import { DebugRecordingOperations } from './recording/operations.ts';
import { DebugSession } from './session/debug-session.ts';
import { DebugSessionRetirement } from './session/retirement.ts';
import { TemporaryDebugBreakpoints } from './temporary-breakpoints.ts';

/** All but `emit` are asked only while a start is prepared, inside the call that asked for it. */
export interface DebugManagerPorts {
  readonly protocolRuntime: ProtocolRuntime;
  readonly timeouts?: DebugTimeouts;
  readonly adapters: (root: string) => readonly ConfiguredDebugAdapter[];
  readonly resolveAdapterLaunch?: ResolveAdapterLaunch;
  readonly launchEnvironment: (root: string) => Environment | Promise<Environment>;
  /** The canonical form of a path inside a root; throws for any other. */
  readonly authorize: (path: string, root: string) => string;
  readonly java: JavaDebugging;
  /** Told of each adapter's process. */
  readonly onSpawned?: AdapterStartupOptions['onSpawned'];
  /** Must not throw, also when the window is gone. */
  readonly emit: (event: DebugSessionEvent) => void;
}

export interface DebugManagerStartOptions extends DebugLaunchOptions {
  /** Sees every event of the new session. */
  readonly observeEvent?: ((event: DebugSessionEvent) => void) | undefined;
  /** Its answer is launched instead. */
  readonly transformResolvedLaunch?: (
    launch: ResolvedDebugLaunch,
  ) => ResolvedDebugLaunch | Promise<ResolvedDebugLaunch>;
  /** Throws when the start is no longer wanted, such as after its folder was closed. */
  readonly assertCurrent?: () => void;
  /** For a recording, which no breakpoint may hold up. */
  readonly withoutBreakpoints?: boolean;
}

/** One window's debug sessions, and what outlives a session. It takes real paths only. */
export class DebugManager {
  readonly #ports: DebugManagerPorts;
  readonly #sessions = new Map<string, DebugSession>();
  readonly #withoutBreakpoints = new WeakSet<DebugSession>();
  readonly #breakpoints = new Map<string, readonly DebugBreakpointRequest[]>();
  readonly #overlays = new TemporaryDebugBreakpoints();
  readonly #admissions = new DebugStartAdmissions();
  readonly #recordings = new DebugRecordingOperations();
  readonly #retirement = new DebugSessionRetirement();
  #isDisposed = false;

  constructor(ports: DebugManagerPorts) {
    this.#ports = ports;
  }

  claimStart(): string {
    return this.#admissions.claim();
  }

  consumeStart(admissionId: string): ConsumedAdmission {
    return this.#admissions.consume(admissionId);
  }

  cancelStart(admissionId: string): void {
    this.#admissions.cancel(admissionId);
  }

  /** The adapter and the configuration that a start would use. */
  async resolveLaunch(
    given: DebugLaunchConfiguration,
    options: DebugManagerStartOptions,
  ): Promise<ResolvedDebugLaunch> {
    const { adapters, resolveAdapterLaunch, java } = this.#ports;
    const { cwd: root, signal } = options;
    const current = (): void => this.#assertLive(options);
    const authorize = (path: string): string => this.#ports.authorize(path, root);
    const launchPorts = { adapters: () => adapters(root), resolveAdapterLaunch };
    const { adapter, configuration } = await prepareDebugLaunch(launchPorts, given, options, current);
    return {
      adapter,
      configuration: await prepareDebugProjectLaunch(adapter.id, configuration, root, {
        current,
        authorize,
        compiledTarget: (_root, source) => compiledDebugTarget(root, source, authorize),
        javaMetadata: (source, requested) => java.metadata(root, source, requested, signal),
        javaCompiled: (...metadata) => javaCompiledMainExists(root, ...metadata, authorize),
      }),
    };
  }

  /** A start that fails or is cancelled leaves nothing behind. Once it has answered, its signal means nothing. */
  async start(configuration: DebugLaunchConfiguration, options: DebugManagerStartOptions): Promise<DebugSessionState> {
    const { cwd, signal, transformResolvedLaunch } = options;
    const resolved = await this.resolveLaunch(configuration, options);
    const launch = (await transformResolvedLaunch?.(resolved)) ?? resolved;
    const launchEnvironment = await this.#ports.launchEnvironment(cwd);
    this.#assertLive(options);

    const session: DebugSession = new DebugSession(this.#ports.protocolRuntime, {
      ...launch,
      cwd,
      launchEnvironment,
      timeouts: this.#ports.timeouts,
      runningAt: this.#runningAdapter(launch, cwd),
      onSpawned: this.#ports.onSpawned,
      emit: debugSessionEventRelay(this.#sessions, this, options, () => session.id),
    });
    this.#sessions.set(session.id, session);
    if (options.withoutBreakpoints) this.#withoutBreakpoints.add(session);
    const files = options.withoutBreakpoints ? [] : new Set([...this.#breakpoints.keys(), ...this.#overlays.files()]);
    const cancel = (): void => void this.#retirement.terminate(session);
    signal?.addEventListener('abort', cancel);
    try {
      await session.start([...files].map((file) => [file, this.#merged(file)]));
      this.#assertLive(options);
      return session.snapshot;
    } catch (error) {
      // The session has logged what failed in its clean-up; the caller wants to know why it did not start.
      await this.#retirement.terminate(session).catch(() => undefined);
      throwIfStartCancelled(signal);
      throw error;
    } finally {
      signal?.removeEventListener('abort', cancel);
    }
  }

  /** Does nothing for a session that has ended. */
  async stop(sessionId: string): Promise<void> {
    const session = this.#sessions.get(sessionId);
    if (!session) return;
    await session.profiles.takeLast();
    await this.#retirement.terminate(session);
  }

  session(sessionId: string): DebugSession | undefined {
    return this.#sessions.get(sessionId);
  }

  /** In the order of their starts. */
  sessions(): DebugSession[] {
    return [...this.#sessions.values()];
  }

  async setBreakpoints(file: string, entries: readonly DebugBreakpointRequest[]): Promise<void> {
    if (entries.length > 0) this.#breakpoints.set(file, structuredClone(entries));
    else this.#breakpoints.delete(file);
    await this.#send(file);
  }

  async setTemporaryBreakpoints(
    owner: string,
    file: string,
    entries: readonly DebugBreakpointRequest[],
  ): Promise<void> {
    if (this.#isDisposed) throw managerDisposed();
    this.#overlays.set(owner, file, entries);
    await this.#send(file);
  }

  async clearTemporaryBreakpoints(owner: string): Promise<void> {
    await Promise.all(this.#overlays.clear(owner).map((file) => this.#send(file)));
  }

  recordOperation<T>(
    operationId: string,
    work: (signal: AbortSignal) => Promise<T>,
    inherited?: AbortSignal,
  ): Promise<T> {
    return this.#recordings.run(operationId, work, inherited);
  }

  cancelRecording(operationId: string): void {
    this.#recordings.cancel(operationId);
  }

  emit(event: DebugSessionEvent): void {
    this.#ports.emit(event);
  }

  /** Resolves when no adapter, program or recording of this window is left. */
  dispose(): Promise<void> {
    this.#isDisposed = true;
    this.#admissions.dispose();
    this.#overlays.dispose();
    return this.#retirement.dispose(this.sessions(), () => this.#recordings.dispose());
  }

  #assertLive({ signal, assertCurrent }: DebugManagerStartOptions): void {
    if (this.#isDisposed) throw managerDisposed();
    throwIfStartCancelled(signal);
    assertCurrent?.();
  }

  #runningAdapter(
    launch: ResolvedDebugLaunch,
    root: string,
  ): ((signal: AbortSignal) => number | Promise<number>) | undefined {
    if (launch.adapter.command === JAVA_DEBUG_COMMAND) return (signal) => this.#ports.java.startServer(root, signal);
    const port = listeningDebugpyPort(launch);
    return port === undefined ? undefined : () => port;
  }

  #merged(file: string): DebugBreakpointRequest[] {
    return this.#overlays.merge(file, this.#breakpoints.get(file) ?? []);
  }

  /** One session's refusal is that session's news, and keeps the breakpoints from no other. */
  async #send(file: string): Promise<void> {
    const sessions = this.sessions().filter((session) => !session.isClosed && !this.#withoutBreakpoints.has(session));
    const refused = ({ id: sessionId, isClosed }: DebugSession): void => {
      const text = `${t('debug.breakpointsNotAccepted')}: ${basename(file)}\n`;
      if (!isClosed) this.emit({ kind: 'output', sessionId, category: 'console', text });
    };
    await Promise.all(
      sessions.map((session) => session.sendBreakpoints(file, this.#merged(file)).catch(() => refused(session))),
    );
  }
}

/** The `emit` of one new session. Whoever hears of its end no longer finds it. */
function debugSessionEventRelay(
  sessions: Map<string, DebugSession>,
  manager: Pick<DebugManager, 'emit'>,
  { admissionId, observeEvent }: DebugManagerStartOptions,
  sessionId: () => string,
): (event: DebugSessionEvent) => void {
  return (event) => {
    if (event.kind === 'ended') sessions.delete(sessionId());
    try {
      observeEvent?.(event);
    } catch {
      // The window must hear of the event whatever its observer does.
    }
    manager.emit(admissionId === undefined ? event : { ...event, admissionId });
  };
}
