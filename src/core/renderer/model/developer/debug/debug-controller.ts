/*
 * Turns the wishes of a window (start, step, stop, restart) into host requests, and the host's
 * events into session slots that views read. One start at a time is claimed, composed and settled;
 * events that arrive before its session has a slot wait in a buffer that the start works off. Once
 * the slot exists, events are applied to it directly, and a stop leads on to reading stack and
 * values. Answers may come late, so revisions and the identity of the pending promise decide
 * whether one still counts. Failures and ended sessions leave a last state behind for views when
 * no session is presented.
 */
import {
  TEST_TOKEN_FIELD,
  type DebugLaunchConfiguration,
  type DebugSessionEvent,
  type DebugSessionState,
} from '#contracts/shared/debug/records.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import { DebugConfigurationLifecycle } from './configuration-lifecycle.ts';
import type { BreakpointStore } from './breakpoints/breakpoint-store.ts';
import type { DebugUiPorts, LaunchEntry } from './contract.ts';
import { DebugModel } from './debug-model.ts';
import { DebugAdapterInstallTracker, type DebugAdapterInstall } from './launch/adapter-installs.ts';
import { composeDebugStart, startDebugSession } from './launch/debug-start.ts';
import { resolveDebugLaunchConfiguration } from './launch/launch-configurations.ts';
import { DebugStartAdmission, sameDebugPath, type PendingStart } from './launch/start-admission.ts';
import { applyDebugSessionEvent, DebugStartEventBuffer, sessionIdOf } from './session-events.ts';
import type { DebugSessionSlot } from './session-slots.ts';
import { requestOnSession } from './stop/session-requests.ts';
import { presentStoppedSession } from './stop/stopped-frames.ts';
import { stoppedText } from './stop/stopped-text.ts';

/**
 * Names of host methods, so that one private method can look up and send each of these moves.
 */
type RunControl = 'debugContinue' | 'debugStepOver' | 'debugStepInto' | 'debugStepOut';

/** The one owner of a window's debugging: it starts, moves and ends sessions, and follows what the host tells of them. */
export class DebugController extends DebugModel {
  readonly configurationLifecycle: DebugConfigurationLifecycle;
  readonly #installs: DebugAdapterInstallTracker;
  readonly #starts: DebugStartAdmission;
  /**
   * Events for sessions without a slot, kept only if their admission id belongs to a start that is
   * still accepted.
   */
  readonly #startEvents = new DebugStartEventBuffer();
  readonly #subscriptions: readonly (() => void)[];
  /**
   * What a restart uses when no session is presented. Starts that carry a test token never get
   * here.
   */
  #lastStart: LaunchEntry | undefined;
  /** Of the last start that failed, or of the last session. */
  #leftState: DebugSessionState | undefined;
  /**
   * Takes the last failure notice back. The next start calls it, so an old failure doesn't stand
   * beside a new session.
   */
  #withdrawFailure: (() => void) | void = undefined;
  /**
   * Set while a restart brings its sessions up again. As long as it holds an id, a stop elsewhere
   * doesn't take over the presentation.
   */
  #pinnedPresentation: string | undefined;
  #isDisposed = false;

  constructor(ports: DebugUiPorts, store: BreakpointStore) {
    super(ports, store);
    const { host, notify, onChange } = ports;
    this.#starts = new DebugStartAdmission(ports);
    this.configurationLifecycle = new DebugConfigurationLifecycle({
      stop: (sessionId) => host.debugStop(sessionId),
      current: (root, revision) => this.#starts.isOpen(root, revision),
      failed: (error) => this.reportError(error),
    });
    this.#installs = new DebugAdapterInstallTracker({
      append: (category, text) => this.appendConsole(category, text),
      notify,
      changed: onChange,
    });
    this.#subscriptions = [
      host.onDebugEvent((events) => {
        events.forEach((event) => this.onEvent(event));
        // Comes after the loop, so a batch is reported as seen only when its events have been
        // handled.
        host.debugEventsSeen();
      }),
      host.onPackageInstallProgress((progress) => this.#installs.handle(progress)),
    ];
  }

  /** The state that views tell of, also when no session is presented. */
  get session(): DebugSessionState | undefined {
    return this.state ?? this.#leftState;
  }

  get isStarting(): boolean {
    return this.#starts.pending !== undefined;
  }

  get adapterInstall(): DebugAdapterInstall | undefined {
    return this.#installs.status;
  }

  get canStart(): boolean {
    // A running session blocks a start unless several are allowed; a pending start blocks it even
    // then.
    return !this.isStarting && (!this.isActive || this.ports.multiSessionEnabled());
  }

  get canRestart(): boolean {
    // The presented session decides for itself, even when its answer is false. The remembered
    // start counts only if there is no such session.
    return this.sessions.find(({ active }) => active)?.canRestart ?? this.#lastStart !== undefined;
  }

  /** What F5 does. */
  async startOrContinue(): Promise<void> {
    await (this.isStopped ? this.continueExecution() : this.startSessionForRoot());
  }

  /** Without a configuration the launch files decide. While a start is pending, that one is answered. */
  startSessionForRoot(configuration?: DebugLaunchConfiguration, workspaceRoot?: string): PendingStart {
    // A pending start is let through as well, because #start then hands back its promise and
    // begins nothing.
    if (this.isStarting || this.canStart) return this.#start(configuration, workspaceRoot);
    this.ports.notify(t('debug.alreadyRunning'));
    return Promise.resolve(undefined);
  }

  /** Lets the person choose among the launch files' configurations, and starts nothing. */
  chooseLaunch(): Promise<LaunchEntry | undefined> {
    return resolveDebugLaunchConfiguration({ ...this.ports, platform: this.ports.host.platform });
  }

  async cancelStart(): Promise<void> {
    if (!this.isStarting) return;
    // The way is freed before anything is awaited, so a new start can follow at once even if the
    // task before it is slow to stop.
    this.#starts.cancel();
    this.#installs.clear();
    this.ports.onChange();
    await this.configurationLifecycle.cancelPre();
  }

  /** Without an id it gives up a pending start, or else ends the presented session. */
  async stopSession(sessionId?: string): Promise<void> {
    if (sessionId === undefined && this.isStarting) return this.cancelStart();
    const id = sessionId ?? this.slots.activeId;
    if (id === undefined) return;
    // A refused stop is reported, but the slot is closed below all the same.
    await this.ports.host.debugStop(id).catch((error: unknown) => this.reportError(error));
    // The host's own word does not come once the window has left the project.
    this.onEvent({ kind: 'ended', sessionId: id });
  }

  async restartSession(): Promise<void> {
    if (this.slots.activeId !== undefined) return this.restartSessionById(this.slots.activeId);
    const last = this.#lastStart;
    // Gives up a start that is still pending. Otherwise #start would answer with that one and not
    // begin again.
    await this.stopSession();
    if (last) await this.#startAgain(last);
  }

  async restartSessionById(sessionId: string): Promise<void> {
    // The empty object stands for an unknown id, which then returns below. A session with a test
    // token is not restarted either.
    const { configuration, workspaceRoot, compound } = this.slots.get(sessionId) ?? {};
    if (!configuration || workspaceRoot === undefined || TEST_TOKEN_FIELD in configuration) return;
    // The session itself, and with a compound its other members too. The list is made before the
    // first stop, since each stop closes a slot.
    const ending = this.slots.all.filter(
      (slot) => slot.state.sessionId === sessionId || (compound && slot.compound === compound),
    );
    // Read now, because the stops below move the presentation to another session.
    const pinned = this.slots.activeId;
    await this.cancelStart();
    await Promise.all(ending.map(({ state }) => this.stopSession(state.sessionId)));
    this.#pinnedPresentation = pinned;
    await this.#startAgain({ configuration: compound ?? configuration, workspaceRoot });
    this.#pinnedPresentation = undefined;
  }

  continueExecution(): Promise<void> {
    return this.#resume('debugContinue');
  }

  async pause(): Promise<void> {
    // Sent only when the presented session isn't stopped already.
    if (!this.isStopped) await requestOnSession(this.requests, (...values) => this.ports.host.debugPause(...values));
  }

  stepOver(): Promise<void> {
    // Stepping by instruction needs a frame with an instruction pointer but no source file, and an
    // adapter that supports it. In other cases the usual step by line is sent.
    const { instructionPointerReference, filePath } = this.activeFrame ?? {};
    if (instructionPointerReference === undefined || filePath !== undefined || !this.features.supports('next'))
      return this.#resume('debugStepOver');
    return requestOnSession(this.requests, () => this.features.stepInstruction());
  }

  stepInto(): Promise<void> {
    return this.#resume('debugStepInto');
  }

  stepOut(): Promise<void> {
    return this.#resume('debugStepOut');
  }

  /** The window's folders are others now: a start is given up, and sessions end with their folder. */
  async workspaceChanged(): Promise<void> {
    const { host, workspaceFolders } = this.ports;
    // A session without a known root counts as gone. Paths are compared by the rules of the host's
    // platform, not as plain text.
    const isGone = (root?: string): boolean =>
      root === undefined || !workspaceFolders().some((each) => sameDebugPath(each, root, host.platform));
    if (isGone(this.#lastStart?.workspaceRoot)) this.#lastStart = undefined;
    const orphans = this.sessions.filter(({ workspaceRoot }) => isGone(workspaceRoot));
    // The orphans are ended by id, so none of these calls is taken for giving up the pending
    // start.
    await Promise.all([this.cancelStart(), ...orphans.map(({ id }) => this.stopSession(id))]);
  }

  onEvent(event: DebugSessionEvent): void {
    if (this.#isDisposed) return;
    // Either the start has not been answered yet or the session is already closed. The buffer
    // keeps the event only in the first case, by asking whether its admission is still open.
    if (!this.slots.has(sessionIdOf(event))) {
      this.#startEvents.capture(event, (admissionId) => this.#starts.accepts(admissionId));
      return;
    }
    applyDebugSessionEvent(event, {
      slots: this.slots,
      ui: this.ports,
      breakpoints: this.breakpoints,
      invalidate: () => this.features.invalidate(),
      stopped: (state, revision) => void this.onStopped(state, revision),
      clear: (sessionId, error) => this.clearPresentedSession(sessionId, error),
      append: (category, text) => this.appendConsole(category, text),
    });
  }

  async onStopped(state: DebugSessionState, revision: number): Promise<void> {
    const { sessionId } = state;
    this.ports.notify(stoppedText(state.stoppedReason));
    // A session that merely runs has nothing to show against one that waits for the person.
    if (!this.isStopped && this.#pinnedPresentation === undefined) void this.selectSession(sessionId);
    await presentStoppedSession(state, revision, this.framePorts);
    // Reading the frames took time. The person may have chosen another session or the program may
    // have gone on, and then these values would belong to the wrong stop.
    if (this.slots.activeId === sessionId && this.framePorts.isCurrent(sessionId, revision))
      void this.features.refresh();
  }

  /** Answers what was closed. */
  clearPresentedSession(sessionId: string, error?: string): DebugSessionSlot | undefined {
    const wasActive = this.slots.activeId === sessionId;
    const slot = this.slots.close(sessionId);
    // A second end for the same session, from the host after a stop by hand for example, finishes
    // here without effect.
    if (!slot) return undefined;
    // Raising both numbers makes answers that are still under way for this session out of date.
    slot.stateRevision += 1;
    slot.stackRequest += 1;
    const failure = error ?? slot.state.error;
    if (failure !== undefined) this.#tellFailure(failure);
    // The members that a failed start stops again must not talk its failure away.
    if (failure !== undefined) this.#leftState = { ...slot.state, status: 'failed', error: failure };
    else if (this.#leftState?.status !== 'failed') this.#leftState = { ...slot.state, status: 'terminated' };
    this.features.ended(sessionId);
    this.breakpoints.ended(sessionId);
    void this.configurationLifecycle.ended(sessionId);
    // Only the end of the presented session calls for another to take its place. Otherwise it is
    // enough to draw the editors again.
    if (wasActive) void this.presentActive();
    else this.ports.refreshEditors();
    return slot;
  }

  dispose(): void {
    if (this.#isDisposed) return;
    // Set before the clean-up, so events that come in meanwhile are dropped and no new start is
    // accepted.
    this.#isDisposed = true;
    this.#starts.dispose();
    void this.configurationLifecycle.dispose();
    this.features.dispose();
    this.breakpoints.dispose();
    this.#startEvents.clear();
    for (const unsubscribe of this.#subscriptions) unsubscribe();
    // Nobody is left to await these stops; clearing the slots yields the ids of the sessions that
    // the host still has to end.
    for (const sessionId of this.slots.clear()) void this.#starts.stopLate(sessionId);
  }

  #start(configuration: DebugLaunchConfiguration | undefined, root: string | undefined): PendingStart {
    const starts = this.#starts;
    if (starts.pending || this.#isDisposed) return starts.pending ?? Promise.resolve(undefined);
    // Claimed before any waiting, so a later answer can be told apart from that of a newer start.
    const claim = starts.claim();
    this.#startEvents.clear();
    this.#leftState = undefined;
    this.#withdrawFailure?.();
    const ports = composeDebugStart({
      ui: this.ports,
      slots: this.slots,
      starts,
      lifecycle: this.configurationLifecycle,
      startEvents: this.#startEvents,
      claim,
      // Passed as functions, because the pinned session and the presented state may change while
      // the start is under way.
      pinned: () => this.#pinnedPresentation,
      sendBreakpoints: () => this.breakpoints.sendAll(!this.state),
      publishFailure: (error) => this.#publishFailure(error),
      remember: (entry) => this.#begin(entry),
      onEvent: (event) => this.onEvent(event),
      onStopped: (state, revision) => void this.onStopped(state, revision),
    });
    // The callback runs after the assignment, so it can compare its own promise. If the start was
    // given up and another took its place, settle answers false, and the newer start keeps its
    // installation status.
    const pending: PendingStart = startDebugSession(ports, configuration, root).finally(() => {
      if (!starts.settle(pending)) return;
      this.#installs.clear();
      this.ports.onChange();
    });
    starts.bind(pending);
    this.ports.onChange();
    return pending;
  }

  /** It is settled what starts. Until then the last session's lines stay. */
  #begin(entry: LaunchEntry): void {
    // A debugged test belongs to its own run, so it doesn't replace what a restart would launch.
    if (!(TEST_TOKEN_FIELD in entry.configuration)) this.#lastStart = entry;
    this.slots.forgetLeftLines();
    this.ports.onConsoleChange();
  }

  async #startAgain({ configuration, workspaceRoot }: LaunchEntry): Promise<void> {
    this.ports.notify(t('debug.restarting'));
    await this.#start(configuration, workspaceRoot);
  }

  #publishFailure(error: string): void {
    // The adapter's held output comes first, so its explanation is read before the error that
    // followed from it.
    for (const { category, text } of this.#startEvents.drainOutput()) this.appendConsole(category, text);
    this.appendConsole('stderr', `${error}\n`);
    // No slot was ever made, so a state without a session carries the error to the views.
    this.#leftState = {
      sessionId: '',
      configurationName: '',
      adapterId: '',
      status: 'failed',
      capabilities: {},
      error,
    };
    this.#tellFailure(error);
  }

  #tellFailure(error: string): void {
    this.#withdrawFailure = this.ports.notify(t('debug.startFailed', { error }), true);
  }

  /** A key that is held down sends nothing while the program runs. */
  async #resume(control: RunControl): Promise<void> {
    // Without a presented state the call goes on to requestOnSession. It returns silently only if
    // there is a session and it runs.
    if (this.state && !this.isStopped) return;
    // The host call is handed over as a function, so the features send it themselves and can keep
    // the shown values if the host refuses the move.
    await requestOnSession(this.requests, (...values) => this.features.move(() => this.ports.host[control](...values)));
  }
}
