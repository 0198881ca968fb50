/*
 * Reads the active session out of one `DebugSessionSlots`, which it shares with the feature
 * controller, the stop values, the request ports and the frame ports, so they look at the same
 * slot. Choosing a session, thread or frame changes the slots and then rereads what is shown.
 * Changed values go through one private method, which tells the stop values, counts the change,
 * rereads inline values and watches, and then reports to the UI. Work that waits for the host
 * notes the slot, its `stateRevision` or the frame beforehand and compares afterwards, so that a
 * late answer is not taken for the present stop.
 */
import type { IdeRuntimeSource } from '#contracts/plugin-api/evidence/runtime-source.ts';
import { MAX_BREAKPOINT_TEXT_CHARS } from '#contracts/shared/debug/limits.ts';
import {
  TEST_TOKEN_FIELD,
  type DebugScope,
  type DebugSessionState,
  type DebugStackFrame,
  type DebugThread,
  type DebugVariable,
} from '#contracts/shared/debug/records.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import { failureText } from '#core/shared/text/failure-text.ts';
import type { BreakpointStore } from './breakpoints/breakpoint-store.ts';
import { BreakpointSync } from './breakpoints/breakpoint-sync.ts';
import type {
  DebugConsoleLine,
  DebugPresentation,
  DebugSessionSummary,
  DebugUiPorts,
  VariableAssignment,
} from './contract.ts';
import { createDebugFeatures, type DebugFeatureController } from './features/feature-controller.ts';
import { sameDebugPath } from './launch/start-admission.ts';
import { DebugSessionSlots, selectedFrameOf } from './session-slots.ts';
import type { DebugHoverContext } from './stop/hover-evaluation.ts';
import {
  evaluateOnSession,
  evaluationText,
  sessionRequestPorts,
  StopValues,
  type SessionRequestPorts,
} from './stop/session-requests.ts';
import { captureStoppedDebugContext, sameDebugStop, type DebugStopIdentity } from './stop/stop-context.ts';
import {
  selectPresentedFrame,
  selectPresentedThread,
  stoppedFramePorts,
  type StoppedFramePorts,
} from './stop/stopped-frames.ts';
import { DebugWatchList } from './stop/watch-list.ts';

/**
 * The presented sessions as views, editors and assistants read them, and all that inspects a stop. `DebugController`
 * adds what starts, moves and ends sessions.
 */
export class DebugModel {
  readonly features: DebugFeatureController;
  protected readonly ports: DebugUiPorts;
  protected readonly slots = new DebugSessionSlots();
  protected readonly breakpoints: BreakpointSync;
  protected readonly requests: SessionRequestPorts;
  protected readonly framePorts: StoppedFramePorts;
  readonly #values: StopValues;
  readonly #watches = new DebugWatchList();
  /**
   * Part of `valuesRevision`: an assignment changes neither the stop nor the frame, so something
   * else has to differ.
   */
  #valueChanges = 0;

  constructor(ports: DebugUiPorts, store: BreakpointStore) {
    const { slots } = this;
    const { host } = ports;
    this.ports = ports;
    // `breakpoints` and `#values` must be set before the features are created, because both are
    // handed over by value there.
    this.breakpoints = new BreakpointSync(store, host);
    this.requests = sessionRequestPorts(slots, host, ports.notify);
    this.#values = new StopValues(slots, host);
    this.features = createDebugFeatures(slots, ports, {
      breakpoints: this.breakpoints,
      values: this.#values,
      // The callback is expected to return nothing, so the promise is dropped here on purpose.
      valuesChanged: (assignment) => void this.#valuesChanged(assignment),
    });
    // A session that has gone has no slot; `undefined` then differs from the number, and the
    // answer is false.
    const isCurrent = (sessionId: string, revision: number): boolean =>
      slots.get(sessionId)?.stateRevision === revision;
    this.framePorts = stoppedFramePorts(
      slots,
      { isCurrent, refreshWatches: () => this.#refreshWatches() },
      host,
      ports,
    );
  }

  get state(): DebugSessionState | undefined {
    return this.slots.active?.state;
  }

  get isActive(): boolean {
    // A session that has ended can still be the presented one, so having a state is not enough.
    return this.state !== undefined && this.state.status !== 'terminated' && this.state.status !== 'failed';
  }

  get isStopped(): boolean {
    return this.state?.status === 'stopped';
  }

  get sessions(): readonly DebugSessionSummary[] {
    // The default keeps the `in` test below from throwing for a session without a configuration;
    // such a session counts as restartable.
    return this.slots.all.map(({ state, workspaceRoot, startedAt, configuration = { name: '' } }) => ({
      id: state.sessionId,
      configurationName: state.configurationName,
      status: state.status,
      workspaceRoot,
      active: state.sessionId === this.slots.activeId,
      startedAt,
      // A test's token is good for one start.
      canRestart: !(TEST_TOKEN_FIELD in configuration),
    }));
  }

  get threads(): readonly DebugThread[] {
    // Threads are hidden while the program runs, even when the slot still holds those of the last
    // stop.
    return this.isStopped ? (this.slots.active?.threads ?? []) : [];
  }

  get activeThreadId(): number | undefined {
    return this.requests.threadId();
  }

  get callStack(): readonly DebugStackFrame[] {
    // Unlike `threads`, this does not ask whether the program is stopped; it gives what the slot
    // holds.
    return this.slots.active?.frames ?? [];
  }

  get activeFrameId(): number | undefined {
    return this.requests.frameId();
  }

  get activeFrame(): DebugStackFrame | undefined {
    return selectedFrameOf(this.slots.active);
  }

  /** The same text as long as the variables that were read are the ones to show. */
  get valuesRevision(): string {
    // Session `a` at revision 4 with frame 7 and two changes gives `a:4:7:2`. What is undefined
    // joins as nothing, so without a session the text starts with colons.
    return [this.slots.activeId, this.slots.active?.stateRevision, this.activeFrameId, this.#valueChanges].join(':');
  }

  get watchExpressions(): readonly string[] {
    return this.#watches.all;
  }

  /** Without a session, those of the last one or of a start that failed. */
  get consoleLines(): readonly DebugConsoleLine[] {
    return this.slots.console.all;
  }

  /** 0 unless the selected frame of a stop lies in this file. */
  activeLineIn(filePath: string): number {
    const frame = this.isStopped ? this.activeFrame : undefined;
    if (frame?.filePath === undefined) return 0;
    // The host's platform is passed along because whether two paths name the same file depends on
    // it.
    return sameDebugPath(frame.filePath, filePath, this.ports.host.platform) ? frame.line : 0;
  }

  debugPresentation(filePath: string): DebugPresentation | undefined {
    const line = this.activeLineIn(filePath);
    // Inline values and the exception belong to the selected frame, so other files get nothing at
    // all.
    return line > 0 ? { line, values: this.features.inlineValues, exception: this.features.exception } : undefined;
  }

  hoverContext(): DebugHoverContext | undefined {
    // Testing `this.state` itself rather than `isStopped` lets the compiler narrow it for the next
    // line.
    if (this.state?.status !== 'stopped') return undefined;
    const { sessionId, capabilities } = this.state;
    const supportsHover = capabilities.supportsEvaluateForHovers === true;
    return { sessionId, frameId: this.activeFrameId, stopped: true, supportsHover };
  }

  async selectSession(sessionId: string): Promise<void> {
    // Choosing the session already shown does nothing, and neither does an id that `select` turns
    // down.
    if (sessionId !== this.slots.activeId && this.slots.select(sessionId)) await this.presentActive();
  }

  selectFrame(frameId: number): Promise<void> {
    return selectPresentedFrame(frameId, this.slots, this.features, this.framePorts);
  }

  selectThread(threadId: number): Promise<void> {
    return selectPresentedThread(threadId, this.slots, this.features, this.framePorts);
  }

  async scopes(frameId: number): Promise<readonly DebugScope[]> {
    return this.slots.activeId === undefined ? [] : this.#values.scopes(this.slots.activeId, frameId);
  }

  async variables(reference: number): Promise<readonly DebugVariable[]> {
    return this.slots.activeId === undefined ? [] : this.#values.variables(this.slots.activeId, reference);
  }

  watchValue(expression: string): string {
    return this.#watches.valueOf(expression);
  }

  async addWatch(expression: string): Promise<void> {
    if (!this.#watches.add(expression)) return;
    // Told twice: first so the new expression appears at once, then again when its value has been
    // read.
    this.ports.onChange();
    await this.#refreshWatches();
    this.ports.onChange();
  }

  removeWatch(expression: string): void {
    if (this.#watches.remove(expression)) this.ports.onChange();
  }

  /** Writes the expression into the console, and below it its value or its failure. */
  async runInConsole(expression: string): Promise<void> {
    // The slot is held from before the wait, so the answer lands in the console of the session
    // that was asked, even if another one is presented by then.
    const slot = this.slots.active;
    this.appendConsole('input', expression);
    if (!slot) return this.appendConsole('console', t('debug.noSession'));
    const { sessionId } = slot.state;
    try {
      const answer = await this.ports.host.debugEvaluate(sessionId, expression, this.activeFrameId, 'repl');
      const { variablesReference = 0 } = answer;
      // Without children this is `false`, and spreading that adds nothing; with them, the line
      // carries what is needed to expand it later.
      const structure = variablesReference > 0 && { sessionId, variablesReference };
      slot.console.append({ category: 'result', text: evaluationText(answer), ...structure });
    } catch (error) {
      slot.console.append({ category: 'stderr', text: failureText(error) });
      // A failed evaluation ends here, without rereading values.
      return this.ports.onConsoleChange();
    }
    this.ports.onConsoleChange();
    // It may have been an assignment.
    if (slot === this.slots.active) await this.#valuesChanged();
  }

  clearConsole(): void {
    this.slots.console.clear();
    this.ports.onConsoleChange();
  }

  reportError(error: unknown): void {
    this.ports.notify(failureText(error), true);
  }

  stopIdentity(projectId: string, documentRevision: string): DebugStopIdentity | undefined {
    const slot = this.slots.active;
    // The first test also covers a missing slot. A stop without a chosen frame has no identity,
    // because an evaluation needs the frame.
    if (slot?.state.status !== 'stopped' || slot.selectedFrameId === null) return undefined;
    const { state, stateRevision: stopRevision, selectedFrameId: frameId } = slot;
    return { projectId, sessionId: state.sessionId, stopRevision, frameId, documentRevision };
  }

  captureStopContext(projectId: string, documentRevision: string): Promise<IdeRuntimeSource> {
    // Hands over functions, not values, so that each call sees the session as it is at that
    // moment.
    return captureStoppedDebugContext({
      identity: () => this.stopIdentity(projectId, documentRevision),
      stack: () => this.callStack,
      scopes: (frameId) => this.scopes(frameId),
      variables: (reference) => this.variables(reference),
      reason: () => this.state?.stoppedReason,
      exception: () => this.features.exception,
    });
  }

  /** Evaluates the condition in the program, at that very stop. Rejects when it is not valid there. */
  async validateBreakpointCondition(expression: string, stop: DebugStopIdentity): Promise<void> {
    // Project and document revision are taken from `stop` itself, so what can differ here is the
    // session, its stop revision or the frame.
    const assertSameStop = (): void => {
      const present = this.stopIdentity(stop.projectId, stop.documentRevision);
      if (!sameDebugStop(stop, present)) throw new Error(t('debug.stopChanged'));
    };
    // Checked before anything is sent. A text of exactly the maximum length still passes.
    if (!expression.trim() || expression.length > MAX_BREAKPOINT_TEXT_CHARS)
      throw new Error(t('debug.conditionInvalid'));
    assertSameStop();
    // The value is ignored: a condition that evaluates to false is as valid as a true one. Only a
    // rejection counts.
    await this.ports.host.debugEvaluate(stop.sessionId, expression, stop.frameId, 'watch');
    // The program may have gone on during the evaluation, and then the answer says nothing about
    // this stop.
    assertSameStop();
  }

  protected appendConsole(category: string, text: string): void {
    this.slots.console.append({ category, text });
    this.ports.onConsoleChange();
  }

  /** Another session has become the active one. */
  protected async presentActive(): Promise<void> {
    // Must come before the editors are refreshed, or they would draw the previous session's inline
    // values.
    this.features.invalidate();
    this.ports.refreshEditors();
    this.ports.onConsoleChange();
    this.ports.onChange();
    // Selecting the frame again loads what belongs to it. A session without a chosen frame, such
    // as a running one, needs none of that.
    if (this.activeFrameId !== undefined) await this.selectFrame(this.activeFrameId);
  }

  async #refreshWatches(): Promise<void> {
    const slot = this.slots.active;
    if (slot?.state.status !== 'stopped') return;
    const { stateRevision } = slot;
    // Compares the slot as well as the revision, because two sessions can have the same revision
    // number.
    const isCurrent = (): boolean => slot === this.slots.active && slot.stateRevision === stateRevision;
    await this.#watches.refresh((expression) => evaluateOnSession(this.requests, expression), isCurrent);
  }

  async #valuesChanged(assignment?: VariableAssignment): Promise<void> {
    // An expression typed into the console can be evaluated while the program runs; there are no
    // stopped values to read again then.
    if (!this.isStopped) return;
    // Comes before the rereads, since the feature controller gets its scopes and variables through
    // `#values`.
    this.#values.changed(assignment);
    this.#valueChanges += 1;
    await Promise.all([this.features.refreshValues(), this.#refreshWatches()]);
    this.ports.onChange();
  }
}
