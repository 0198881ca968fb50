/*
 * Sends the optional adapter requests of the presented session and remembers, by session, which
 * exception filters, function breakpoints and data breakpoints are set. `request` is for answers
 * tied to the selected frame and rejects stale ones; it builds on `#requestOfSession`, which
 * checks support and that the session is still the same. A configuration is stored after the
 * adapter has accepted it, then `changed` is called. What sets the program going passes through
 * `move`, which clears the stop's presentation first. A run to the cursor leaves one temporary
 * breakpoint, which is taken away by `refresh`, by `ended` or by the next run.
 */
import {
  movesExecution,
  supportsDebugFeature,
  type DebugCapabilities,
  type DebugFeatureMethod,
  type DebugFeatureRequest,
  type DebugFeatureResult,
} from '#contracts/shared/debug/features.ts';
import type { DebugVariable } from '#contracts/shared/debug/records.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import { recordsOf, textOf } from '../answers.ts';
import type { BreakpointSync } from '../breakpoints/breakpoint-sync.ts';
import type { DebugUiPorts, ExceptionPresentation, InlineValue } from '../contract.ts';
import { DISASSEMBLY_CONTEXT } from '../limits.ts';
import { selectedFrameOf, type DebugSessionSlots } from '../session-slots.ts';
import { sessionRequestPorts, type StopValues } from '../stop/session-requests.ts';
import type {
  DataBreakpoint,
  DebugFeaturePorts,
  Disassembly,
  FeatureConfiguration,
  FunctionBreakpoint,
  Verdict,
} from './contract.ts';
import { StopPresentation } from './stop-presentation.ts';

/**
 * Also the order in which the choices are offered. Each name is part of a translation key, such as
 * `debug.readAccess`.
 */
const ACCESS_TYPES = ['read', 'write', 'readWrite'] as const;

export function createDebugFeatures(
  slots: DebugSessionSlots,
  ui: DebugUiPorts,
  {
    breakpoints,
    values,
    valuesChanged,
  }: { breakpoints: BreakpointSync; values: StopValues; valuesChanged: DebugFeaturePorts['valuesChanged'] },
): DebugFeatureController {
  // The ports look the active slot up at every call, so the controller follows a change of session
  // without being told.
  return new DebugFeatureController({
    session: () => slots.active?.state,
    frame: () => selectedFrameOf(slots.active),
    threadId: sessionRequestPorts(slots, ui.host, ui.notify).threadId,
    request: (sessionId, request) => ui.host.debugFeatureRequest(sessionId, request),
    scopes: (sessionId, frameId) => values.scopes(sessionId, frameId),
    variables: (sessionId, reference) => values.variables(sessionId, reference),
    setLineBreakpoints: (path, line) => breakpoints.setLineBreakpoints(path, line),
    resume: (sessionId, threadId) => ui.host.debugContinue(sessionId, threadId),
    changed() {
      ui.refreshEditors();
      ui.onChange();
    },
    valuesChanged,
    pick: ui.pickConfiguration,
  });
}

/** The answer's verdicts belong to the breakpoints by position. */
function withVerdicts<Sent extends object>(sent: readonly Sent[], answer: DebugFeatureResult): (Sent & Verdict)[] {
  // An answer without a list leaves every breakpoint unverified instead of failing.
  const list: unknown[] = Array.isArray(answer['breakpoints']) ? answer['breakpoints'] : [];
  // With two sent and `[{ verified: true }]` answered, the first is verified and the second,
  // having no entry, is not.
  return sent.map((breakpoint, index) => {
    const { verified, message } = recordsOf([list[index]])[0] ?? {};
    return { ...breakpoint, verified: verified === true, ...(typeof message === 'string' && { message }) };
  });
}

/** What adapters offer beyond stepping, for the presented session. Failures reach the caller. */
export class DebugFeatureController {
  readonly #ports: DebugFeaturePorts;
  /**
   * Filled when `configuration` is first read for a session, and emptied by `ended` and `dispose`.
   */
  readonly #states = new Map<string, FeatureConfiguration>();
  readonly #stop: StopPresentation;
  /**
   * There is one at most. It names its session, so that the stop of another one leaves it alone.
   */
  #temporaryBreakpoint: { readonly path: string; readonly sessionId: string } | undefined;
  #disassembly: Disassembly | undefined;
  /**
   * The end of the queue of filter changes. It never rejects, because failures are caught before
   * it is stored.
   */
  #filterChanges: Promise<unknown> = Promise.resolve();

  constructor(ports: DebugFeaturePorts) {
    this.#ports = ports;
    this.#stop = new StopPresentation(ports);
  }

  get inlineValues(): readonly InlineValue[] {
    return this.#stop.inlineValues;
  }

  get exception(): ExceptionPresentation | undefined {
    return this.#stop.exception;
  }

  get disassembly(): Disassembly | undefined {
    // Stays hidden while another session is presented and shows again on return; it is not thrown
    // away.
    return this.#disassembly?.sessionId === this.#sessionId ? this.#disassembly : undefined;
  }

  get capabilities(): DebugCapabilities {
    return this.#ports.session()?.capabilities ?? {};
  }

  /** Another object after every change. */
  get configuration(): FeatureConfiguration {
    const sessionId = this.#sessionId;
    const known = sessionId === undefined ? undefined : this.#states.get(sessionId);
    if (known) return known;
    // The adapter's default filters count as on from the beginning, without a condition: a default
    // filter `uncaught` gives a map from `uncaught` to undefined.
    const defaults = this.capabilities.exceptionBreakpointFilters?.filter((filter) => filter.default) ?? [];
    const fresh = { filters: new Map(defaults.map(({ filter }) => [filter, undefined])), functions: [], data: [] };
    // Stored although this is a getter, so the next read gives the same object and callers can
    // compare by identity. Without a session nothing is kept.
    if (sessionId !== undefined) this.#states.set(sessionId, fresh);
    return fresh;
  }

  get #sessionId(): string | undefined {
    return this.#ports.session()?.sessionId;
  }

  supports(method: DebugFeatureMethod): boolean {
    return this.#sessionId !== undefined && supportsDebugFeature(this.capabilities, method);
  }

  /** Rejects when the answer is no longer about what the person sees. */
  async request(request: DebugFeatureRequest): Promise<DebugFeatureResult> {
    const frameId = this.#ports.frame()?.id;
    const { generation } = this.#stop;
    const answer = await this.#requestOfSession(request);
    // The generation tells a new stop from the old one even when the frame has the same id; the
    // frame id tells another choice within one stop.
    const isStale = generation !== this.#stop.generation || frameId !== this.#ports.frame()?.id;
    // A request that moves the program makes the old frame go away by itself, so a difference is
    // expected there and is no failure.
    if (isStale && !movesExecution(request.method)) throw new Error(t('debug.sessionOrFrameChanged'));
    return answer;
  }

  refresh(): Promise<void> {
    return this.#stop.refresh((sessionId) => this.#dropTemporaryOf(sessionId));
  }

  /** Reads the values of the same stop again. */
  refreshValues(): Promise<void> {
    this.#stop.forgetIdentity();
    return this.refresh();
  }

  invalidate(): void {
    this.#stop.invalidate();
  }

  ended(sessionId: string): void {
    // Not awaited, as a failure is caught and logged inside.
    this.#states.delete(sessionId);
    void this.#dropTemporaryOf(sessionId);
  }

  /** One change after another: each sends all filters, and must know what the one before has made of them. */
  setExceptionFilter(filter: string, enabled: boolean, condition = ''): Promise<void> {
    const sessionId = this.#sessionId;
    const change = this.#filterChanges.then(async () => {
      // The change may have waited in the queue, and the filter was chosen for the session shown
      // at the time of the call.
      if (sessionId !== this.#sessionId) throw new Error(t('debug.sessionOrFrameChanged'));
      // Works on a copy, read only when its turn has come. If the adapter refuses, the stored
      // filters stay as they were.
      const filters = new Map(this.configuration.filters);
      // Trimmed, so `' x > 1 '` is kept as `'x > 1'`, and a blank condition counts as none.
      if (enabled) filters.set(filter, condition.trim() || undefined);
      else filters.delete(filter);
      // A filter `all` without a condition and `uncaught` with `x > 1` give `{ filterId: 'all' }`
      // and `{ filterId: 'uncaught', condition: 'x > 1' }`.
      const filterOptions = [...filters].map(([filterId, text]) => ({ filterId, ...(text && { condition: text }) }));
      const hasOptions = this.capabilities.supportsExceptionFilterOptions === true;
      // An adapter without support for filter options is sent the names alone.
      const args = { filters: [...filters.keys()], ...(hasOptions && { filterOptions }) };
      await this.#requestOfSession({ method: 'setExceptionBreakpoints', args });
      this.#configure({ filters });
    });
    // The queue goes on after a failure, while the caller still gets the rejection from `change`.
    this.#filterChanges = change.catch(() => undefined);
    return change;
  }

  async setFunctionBreakpoints(wanted: readonly FunctionBreakpoint[]): Promise<void> {
    // The request replaces the adapter's whole set, so `wanted` must be complete; an empty list
    // removes them all. Empty conditions are left out, not sent as empty text.
    const breakpoints = wanted.map(({ name, condition, hitCondition }) => ({
      name,
      ...(condition && { condition }),
      ...(hitCondition && { hitCondition }),
    }));
    const answer = await this.#requestOfSession({ method: 'setFunctionBreakpoints', args: { breakpoints } });
    this.#configure({ functions: withVerdicts(breakpoints, answer) });
  }

  /** `reference` is that of the variable's container. */
  async addDataBreakpoint(reference: number, { name }: Pick<DebugVariable, 'name'>): Promise<void> {
    // Noted before the first wait, because the choice below may stay open while the program moves
    // on.
    const assertSameFrame = this.#noteFrame();
    const args = { variablesReference: reference, name, ...this.#frameArgument() };
    const { dataId, description, accessTypes } = await this.request({ method: 'dataBreakpointInfo', args });
    // Without an id the adapter cannot watch this variable, and its description, if there is one,
    // tells why.
    if (typeof dataId !== 'string') throw new Error(textOf(description) || t('debug.noDataBreakpoint'));
    // An answer of `['write', 'read']` becomes read, then write, and unknown names fall out. An
    // adapter that names no types is taken to offer writing.
    const types = Array.isArray(accessTypes)
      ? ACCESS_TYPES.filter((type) => accessTypes.includes(type))
      : ['write' as const];
    const items = types.map((id) => ({ id, label: t(`debug.${id}Access`) }));
    const accessType = types.length === 1 ? types[0] : await this.#ports.pick(items, t('debug.dataBreakpointAccess'));
    // The person closed the choice; nothing is set.
    if (accessType === undefined) return;
    assertSameFrame();
    // Watching the same data again replaces the earlier entry, for instance with another access
    // type, and does not add a second.
    const others = this.configuration.data.filter((each) => each.dataId !== dataId);
    await this.setDataBreakpoints([...others, { dataId, name, accessType }]);
  }

  async setDataBreakpoints(wanted: readonly DataBreakpoint[]): Promise<void> {
    const kept = wanted.map(({ dataId, name, accessType }) => ({ dataId, name, ...(accessType && { accessType }) }));
    // The name is for display, so it is kept in the configuration but not sent.
    const breakpoints = kept.map(({ name: _name, ...sent }) => sent);
    const answer = await this.#requestOfSession({ method: 'setDataBreakpoints', args: { breakpoints } });
    this.#configure({ data: withVerdicts(kept, answer) });
  }

  /** Answers the new value. */
  async setExpression(expression: string, value: string): Promise<string> {
    const answer = await this.request({
      method: 'setExpression',
      args: { expression, value, ...this.#frameArgument() },
    });
    // Passes no assignment, since an expression does not say which container's variable has
    // changed.
    this.#ports.valuesChanged();
    return textOf(answer['value']);
  }

  /** `reference` is that of the variable's container. Answers the new value. */
  async setVariable(reference: number, variable: DebugVariable, value: string): Promise<string> {
    const args = { variablesReference: reference, name: variable.name, value };
    const answer = await this.request({ method: 'setVariable', args });
    // The answer carries just the new value and its details; the rest is taken over from the
    // variable. A missing or unreadable reference becomes 0, which means no children.
    const after = {
      ...variable,
      value: textOf(answer['value']),
      type: textOf(answer['type']),
      variablesReference: Number(answer['variablesReference']) || 0,
    };
    this.#ports.valuesChanged({ reference, before: variable.value, after });
    return after.value;
  }

  /** Lets the person choose where on the current line to go on. */
  async steer(kind: 'goto' | 'stepIn'): Promise<void> {
    const frame = this.#ports.frame();
    if (!frame) return;
    // Places to step into are asked for by frame, places to go to by source line.
    if (kind === 'stepIn') return this.#moveToTarget(kind, { method: 'stepInTargets', args: { frameId: frame.id } });
    const args = { source: { path: frame.filePath ?? '' }, line: frame.line };
    return this.#moveToTarget(kind, { method: 'gotoTargets', args });
  }

  jumpTo(path: string, line: number): Promise<void> {
    // The line was already chosen, so a single target is taken without asking; `steer` asks even
    // then.
    return this.#moveToTarget('goto', { method: 'gotoTargets', args: { source: { path }, line } }, true);
  }

  /** Goes on up to a line, by a breakpoint that lasts until the session's next stop or its end. */
  async runToCursor(path: string, line: number): Promise<void> {
    const session = this.#ports.session();
    if (session?.status !== 'stopped') return;
    const { sessionId } = session;
    const threadId = this.#ports.threadId();
    const assertSameFrame = this.#noteFrame();
    // An earlier run's breakpoint goes first, whichever session it belongs to; once the field is
    // overwritten, nothing would remember to remove it.
    await this.#dropTemporaryOf(this.#temporaryBreakpoint?.sessionId);
    // Noted before it is sent, so a failure or the session's end in the meantime can still take it
    // away.
    this.#temporaryBreakpoint = { path, sessionId };
    try {
      await this.#ports.setLineBreakpoints(path, line);
      // If another frame was chosen while the breakpoints were sent, the program is not resumed,
      // and the `catch` removes the breakpoint.
      assertSameFrame();
      await this.move(() => this.#ports.resume(sessionId, threadId));
    } catch (error) {
      await this.#dropTemporaryOf(sessionId);
      throw error;
    }
  }

  async stepInstruction(): Promise<void> {
    // `next` is the ordinary step over; the granularity makes it one machine instruction long.
    const args = { threadId: this.#ports.threadId() ?? 0, granularity: 'instruction' };
    await this.move(() => this.request({ method: 'next', args }));
  }

  async restartFrame(frameId: number): Promise<void> {
    await this.move(() => this.request({ method: 'restartFrame', args: { frameId } }));
  }

  /**
   * Sets the program going. The presentation goes first, because the next stop may be told before the answer; it comes
   * back when the program has not moved after all.
   */
  async move(send: () => Promise<unknown>): Promise<void> {
    this.invalidate();
    try {
      await send();
    } catch (error) {
      // Not awaited, so that the caller learns of the failure without waiting for the values to be
      // read.
      void this.refresh();
      throw error;
    }
  }

  async viewDisassembly(reference: string): Promise<void> {
    const sessionId = this.#sessionId ?? '';
    // Asks for a window with the reference in its middle: a context of 3 means offset -3 and 7
    // instructions, three before, the one itself and three after.
    const args = {
      memoryReference: reference,
      instructionOffset: -DISASSEMBLY_CONTEXT,
      instructionCount: 2 * DISASSEMBLY_CONTEXT + 1,
      resolveSymbols: true,
    };
    const answer = await this.request({ method: 'disassemble', args });
    this.#disassembly = { sessionId, reference, instructions: recordsOf(answer['instructions']) };
    this.#ports.changed();
  }

  dispose(): void {
    this.invalidate();
    this.#states.clear();
    // Just forgotten: no request goes to the adapter from here.
    this.#temporaryBreakpoint = undefined;
  }

  /** For what holds for the whole session: the adapter has taken it, whichever frame is shown by then. */
  async #requestOfSession(request: DebugFeatureRequest): Promise<DebugFeatureResult> {
    const sessionId = this.#sessionId;
    if (sessionId === undefined || !this.supports(request.method)) throw new Error(t('debug.unsupportedAction'));
    const answer = await this.#ports.request(sessionId, request);
    // `#configure` writes to whichever session is presented, so without this check an answer could
    // be stored under the wrong one.
    if (sessionId !== this.#sessionId) throw new Error(t('debug.sessionOrFrameChanged'));
    return answer;
  }

  async #moveToTarget(method: 'goto' | 'stepIn', question: DebugFeatureRequest, takesOnly = false): Promise<void> {
    const threadId = this.#ports.threadId();
    if (threadId === undefined) return;
    const assertSameFrame = this.#noteFrame();
    const targets = recordsOf((await this.request(question))['targets']);
    // The choice works with text ids, so they are turned back into numbers when the target is
    // sent.
    const items = targets.map(({ id, label }) => ({ id: textOf(id), label: textOf(label) || textOf(id) }));
    const placeholder = t(method === 'goto' ? 'debug.jumpToCursor' : 'debug.stepIntoTarget');
    const picked = takesOnly && items.length === 1 ? items[0]?.id : await this.#ports.pick(items, placeholder);
    if (picked === undefined) return;
    // Target ids were given out for the frame that was asked about and mean nothing in another.
    assertSameFrame();
    await this.move(() => this.request({ method, args: { threadId, targetId: Number(picked) } }));
  }

  /** Answers what throws once another session or frame is presented. */
  #noteFrame(): () => void {
    const sessionId = this.#sessionId;
    const frameId = this.#ports.frame()?.id;
    return () => {
      // Both are compared, because frames of two sessions may have the same id.
      if (sessionId !== this.#sessionId || frameId !== this.#ports.frame()?.id)
        throw new Error(t('debug.frameChanged'));
    };
  }

  #frameArgument(): { readonly frameId?: number } {
    const frame = this.#ports.frame();
    return frame ? { frameId: frame.id } : {};
  }

  #configure(change: Partial<FeatureConfiguration>): void {
    // Builds a new object instead of changing the old one, which is what `configuration` promises
    // its readers.
    if (this.#sessionId !== undefined) this.#states.set(this.#sessionId, { ...this.configuration, ...change });
    this.#ports.changed();
  }

  /** Takes away the breakpoint of a run to the cursor, if it is this session's. */
  async #dropTemporaryOf(sessionId: string | undefined): Promise<void> {
    const temporary = this.#temporaryBreakpoint;
    if (!temporary || temporary.sessionId !== sessionId) return;
    // Cleared before the wait, so a second call in the meantime finds nothing left to remove.
    this.#temporaryBreakpoint = undefined;
    // Without a line, the file's own breakpoints are sent and the temporary one drops out. A
    // failure is logged only, since the callers have their own work to finish.
    await this.#ports.setLineBreakpoints(temporary.path).catch((error: unknown) => {
      console.warn('[debug] a temporary breakpoint could not be removed:', error);
    });
  }
}
