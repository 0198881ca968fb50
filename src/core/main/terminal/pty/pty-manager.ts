import { randomUUID } from 'node:crypto';
import { sendEvent } from '#contracts/shared/channels/host.ts';
import { type PtyExit, terminalChannels } from '#contracts/shared/channels/terminal.ts';
import type { Page } from '#contracts/shared/shell/index.ts';
import type { RemoteTerminalLocation, TerminalLocationRef } from '#contracts/shared/terminal/locations.ts';
import { type CancelTimer, type Clock, systemClock } from '#core/shared/lifecycle/clock.ts';
import type { FailureInput } from '#core/shared/diagnostics/diagnostic-event.ts';
import { createResourceScope, type DefaultResourceScope } from '#core/shared/lifecycle/resource-scope.ts';
import { settleAll } from '#core/shared/lifecycle/settle-all.ts';
import type { ExecLocation } from '../locations/contract.ts';
import { TerminalLocations } from '../locations/terminal-locations.ts';
import {
  ADMISSION_RETIRED,
  type ControlRequest,
  type LaunchObserver,
  type ProcessJoin,
  type PtyLaunch,
  type SessionControl,
  type StartAttempt,
  type TerminalProgram,
} from './contract.ts';
import { PTY_STOP_DEADLINE_MS } from './limits.ts';
import { PtySession } from './pty-session.ts';

export interface PtyManagerPorts {
  readonly start: (launch: PtyLaunch, signal: AbortSignal) => Promise<StartAttempt>;
  readonly reportFailure: (failure: FailureInput) => void;
  readonly locations?: TerminalLocations;
  /** Makes nothing that needs an end until a shell is integrated with it. */
  readonly createControl?: (request: ControlRequest) => SessionControl;
  readonly clock?: Clock;
}

export interface SessionOptions {
  readonly processJoin?: ProcessJoin | undefined;
  readonly observer?: LaunchObserver | undefined;
  readonly pluginId?: string | undefined;
  readonly remote?: RemoteTerminalLocation | undefined;
  /** The program is none of the person's shells, which may leave their folder without a word. */
  readonly isPrepared?: boolean;
  /** With it a known shell reports its commands. */
  readonly control?: Pick<ControlRequest, 'historyMode'> | undefined;
}

/** The terminals of one life of a page. */
interface Owner {
  readonly page: Page;
  readonly scope: DefaultResourceScope;
  readonly sessions: Map<string, PtySession>;
  /** The ends of terminals that came before their window attached. */
  readonly unheardExits: Map<string, PtyExit>;
}

/**
 * The host's terminals. A window reaches only its own, and they end with the document that made them,
 * with the window or with the application, whichever is first.
 */
export class PtyManager {
  readonly locations: TerminalLocations;
  /** Told before a plugin starts a terminal or types into one. */
  onPluginEffect: (pluginId: string) => void = () => {};
  readonly #ports: PtyManagerPorts;
  readonly #clock: Clock;
  readonly #owners = new Map<Page, Owner>();
  readonly #ownerDisposals = new Set<Promise<void>>();
  readonly #deadlines = new Map<PtySession, CancelTimer>();
  #ownerGeneration = 0;

  constructor(ports: PtyManagerPorts) {
    this.#ports = ports;
    this.locations = ports.locations ?? new TerminalLocations();
    this.#clock = ports.clock ?? systemClock;
  }

  /** Starts a program for a page. Fails when the page's life ends meanwhile. */
  async create(page: Page, launch: PtyLaunch, options: SessionOptions = {}): Promise<PtySession> {
    const { processJoin } = options;
    const owner = this.#ownerFor(page);
    return await owner.scope.run(async (signal) => {
      const id = randomUUID();
      let isWanted = true;
      processJoin?.beforeSpawn?.(() => {
        isWanted = false;
        this.kill(page, id);
      });
      const session = await this.#start(owner, id, launch, options, signal);
      try {
        if (signal.aborted || !isWanted) throw new Error(ADMISSION_RETIRED);
        processJoin?.backendStarted?.();
      } catch (error) {
        await this.#disposeSession(owner, session, true);
        throw error;
      }
      return session;
    });
  }

  /** Lets a terminal's events flow to its window. */
  attach(page: Page, id: string): void {
    const owner = this.#owners.get(page);
    const exit = owner?.unheardExits.get(id);
    if (exit) {
      owner?.unheardExits.delete(id);
      sendEvent(page, terminalChannels.onPtyExit, exit);
      return;
    }
    const session = this.session(page, id);
    if (!session || session.attached) return;
    session.attached = true;
    session.output.attach();
  }

  /** The live terminal of that id, if it is the page's own. */
  session(page: Page, id: string): PtySession | undefined {
    return this.#owners.get(page)?.sessions.get(id);
  }

  /** Stops a terminal. Its window is told when the program has ended, or could not be brought to. */
  kill(page: Page, id: string): void {
    const owner = this.#owners.get(page);
    const session = owner?.sessions.get(id);
    if (!owner || !session) return;
    const isFirst = !session.stopping;
    const failure = session.stop();
    if (failure !== undefined) this.#reportCleanup(owner, 'kill', 'Terminal session stop failed', failure);
    if (!isFirst || owner.sessions.get(id) !== session) return;
    this.#deadlines.set(
      session,
      this.#clock.after(PTY_STOP_DEADLINE_MS, () => this.#giveUp(owner, session), { background: true }),
    );
  }

  /** Stops the terminals that a plugin has in a window. */
  killPlugin(page: Page, pluginId: string): void {
    for (const session of this.#owners.get(page)?.sessions.values() ?? []) {
      if (session.pluginId === pluginId) this.kill(page, session.id);
    }
  }

  /** What runs in the terminals that a plugin has in a window. */
  programsOf(page: Page, pluginId: string): readonly TerminalProgram[] {
    const sessions = [...(this.#owners.get(page)?.sessions.values() ?? [])];
    return sessions.flatMap(({ pluginId: owner, backend, startedAt }) => {
      const { programId: pid } = backend.pty;
      return owner === pluginId && pid !== undefined ? [{ pid, startedAt }] : [];
    });
  }

  /** The folder that one of the page's location refs stands for, to run a process in. */
  resolveExecLocation(page: Page, location: TerminalLocationRef): ExecLocation {
    const resolved = this.locations.broker.resolveForOwner(location, page.id, 'exec');
    return resolved.ok ? { ok: true, cwd: resolved.canonicalPath } : resolved;
  }

  /** Ends all terminals of a page's present life. Fails when one could not be cleaned up. */
  async disposeWindow(page: Page): Promise<void> {
    const owner = this.#owners.get(page);
    if (!owner) return;
    await this.#disposeOwner(owner, 'window-released').catch((error: unknown) => {
      this.#report(owner, {
        operationId: 'terminal.owner.dispose',
        code: 'pty_owner_cleanup_failed',
        message: 'Terminal owner cleanup failed',
        error,
      });
      throw error;
    });
  }

  /** Ends all terminals of all windows. */
  async disposeAll(reason = 'pty-manager-disposed'): Promise<void> {
    for (const owner of this.#owners.values()) this.#disposeOwner(owner, reason).catch(() => {});
    await settleAll('PTY cleanup failed', this.#ownerDisposals);
  }

  /** Starts the program with its location and control channel; a start that fails leaves neither behind. */
  async #start(
    owner: Owner,
    id: string,
    launch: PtyLaunch,
    options: SessionOptions,
    signal: AbortSignal,
  ): Promise<PtySession> {
    const { page } = owner;
    const { processJoin, observer, pluginId, remote } = options;
    const location = this.locations.open({
      ownerWindowId: page.id,
      terminalSessionId: id,
      cwd: launch.cwd,
      staysThere: options.isPrepared ?? false,
      remote,
    });
    const offered = options.control && this.#ports.createControl?.({ id, location, ...options.control });
    const onControlFailure = (error: unknown): void =>
      this.#reportCleanup(owner, 'control.dispose', 'Terminal session control cleanup failed', error);
    let backend: StartAttempt;
    try {
      if (pluginId !== undefined) this.onPluginEffect(pluginId);
      const own = { ...(offered && { shellIntegration: offered.integrate }), ...(processJoin && { stopsAll: true }) };
      backend = await this.#ports.start({ ...launch, ...own }, signal);
    } catch (error) {
      location.invalidate();
      await offered?.dispose().catch(onControlFailure);
      throw signal.aborted ? new Error(ADMISSION_RETIRED, { cause: error }) : error;
    }
    const control = offered?.concerns(backend) ? offered : undefined;
    if (!control) offered?.dispose().catch(onControlFailure);
    const session = new PtySession({
      id,
      page,
      backend,
      processJoin,
      observer,
      pluginId,
      location,
      control,
      clock: this.#clock,
      onControlFailure,
      onLateFailure: (error) => this.#reportCleanup(owner, 'dispose', 'Terminal session cleanup failed', error),
    });
    owner.sessions.set(id, session);
    backend.pty.onExit((exitCode) => void this.#programEnded(owner, session, exitCode));
    return session;
  }

  #ownerFor(page: Page): Owner {
    const known = this.#owners.get(page);
    if (known) return known;
    this.#ownerGeneration += 1;
    const owner: Owner = {
      page,
      scope: createResourceScope(`main:pty-owner:${page.id}:${this.#ownerGeneration}`),
      sessions: new Map(),
      unheardExits: new Map(),
    };
    owner.scope.own(async () => {
      const sessions = [...owner.sessions.values()].toReversed();
      await settleAll(
        'PTY owner cleanup failed',
        sessions.map((session) => this.#disposeSession(owner, session, true)),
      );
    });
    this.#owners.set(page, owner);
    return owner;
  }

  #disposeOwner(owner: Owner, reason: string): Promise<void> {
    if (this.#owners.get(owner.page) === owner) this.#owners.delete(owner.page);
    const disposal = owner.scope.dispose(new Error(reason));
    this.#ownerDisposals.add(disposal);
    const forget = (): void => void this.#ownerDisposals.delete(disposal);
    disposal.then(forget, forget);
    return disposal;
  }

  /** The program has ended and all its output was read. The window gets that first, at its own pace. */
  async #programEnded(owner: Owner, session: PtySession, exitCode: number): Promise<void> {
    const journal = session.programEnded(exitCode);
    if (!session.stopping) await session.output.finish();
    if (owner.sessions.get(session.id) !== session) return;
    this.#disposeSession(owner, session, false).catch((error: unknown) =>
      this.#report(owner, {
        operationId: 'terminal.session.exit_cleanup',
        code: 'pty_exit_cleanup_failed',
        message: 'Terminal session cleanup after exit failed',
        error,
      }),
    );
    this.#tellExit(owner, session, { exitCode, ...(journal && { journal }) });
  }

  #tellExit(owner: Owner, { id, attached }: PtySession, end: Omit<PtyExit, 'id'>): void {
    if (owner.scope.disposed) return;
    if (attached) sendEvent(owner.page, terminalChannels.onPtyExit, { id, ...end });
    else owner.unheardExits.set(id, { id, ...end });
  }

  /** The program did not end, though it was killed: the system holds it, or another user does. */
  #giveUp(owner: Owner, session: PtySession): void {
    if (owner.sessions.get(session.id) !== session) return;
    this.#report(owner, {
      operationId: 'terminal.session.stop-deadline',
      code: 'pty_session_unresponsive',
      message: 'Terminal session did not report its exit after being stopped',
      error: new Error(`session ${session.id} did not exit`),
    });
    void this.#disposeSession(owner, session, false)
      .catch((error: unknown) => this.#reportCleanup(owner, 'dispose', 'Terminal session cleanup failed', error))
      .then(() => this.#tellExit(owner, session, { exitCode: -1 }));
  }

  async #disposeSession(owner: Owner, session: PtySession, kill: boolean): Promise<void> {
    if (owner.sessions.get(session.id) !== session) return;
    owner.sessions.delete(session.id);
    this.#deadlines.get(session)?.();
    this.#deadlines.delete(session);
    if (kill) session.stop();
    await session.release();
  }

  #reportCleanup(owner: Owner, step: string, message: string, error: unknown): void {
    this.#report(owner, {
      operationId: `terminal.session.${step}`,
      code: 'pty_session_cleanup_failed',
      message,
      error,
    });
  }

  #report(owner: Owner, failure: Omit<FailureInput, 'ownerId'>): void {
    this.#ports.reportFailure({ ownerId: owner.scope.ownerId, ...failure });
  }
}
