import type { DebugBreakpointState, DebugSessionEvent, DebugSessionState } from '#contracts/shared/debug/records.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import type { DebugUiPorts } from './contract.ts';
import { MAX_PENDING_START_EVENTS } from './limits.ts';
import type { DebugSessionSlot, DebugSessionSlots } from './session-slots.ts';

export interface DebugEventPorts {
  readonly slots: DebugSessionSlots;
  readonly ui: Pick<DebugUiPorts, 'refreshEditors' | 'onChange' | 'onConsoleChange'>;
  readonly breakpoints: { applyVerification(sessionId: string, states: readonly DebugBreakpointState[]): void };
  readonly invalidate: () => void;
  readonly stopped: (state: DebugSessionState, revision: number) => void;
  readonly clear: (sessionId: string, error: string | undefined) => DebugSessionSlot | undefined;
  /** For the console that is shown. */
  readonly append: (category: string, text: string) => void;
}

export function sessionIdOf(event: DebugSessionEvent): string {
  return event.kind === 'state' ? event.state.sessionId : event.sessionId;
}

/** Events of a session that is not presented change nothing. */
export function applyDebugSessionEvent(event: DebugSessionEvent, ports: DebugEventPorts): void {
  const { slots, ui } = ports;
  const slot = slots.get(sessionIdOf(event));
  if (!slot) return;
  switch (event.kind) {
    case 'state':
      return applyState(slot, event.state, ports);
    case 'output':
      slot.console.appendOutput(event.category, event.text);
      if (slot === slots.active) ui.onConsoleChange();
      return;
    case 'breakpoints':
      ports.breakpoints.applyVerification(event.sessionId, event.breakpoints);
      return ui.refreshEditors();
    case 'ended':
      ports.clear(event.sessionId, event.error);
      if (event.error !== undefined) ports.append('stderr', `${event.error}\n`);
      ports.append('console', `${t('debug.terminated', { name: slot.state.configurationName })}\n`);
      return ui.onChange();
  }
}

function applyState(slot: DebugSessionSlot, state: DebugSessionState, ports: DebugEventPorts): void {
  const wasStopped = slot.state.status === 'stopped';
  const isActive = slot === ports.slots.active;
  slot.state = state;
  slot.stateRevision += 1;
  slot.answers.clear();
  slot.assignments.clear();
  // Also from one stop to the next: frames and references hold for a single stop.
  if (wasStopped) {
    slot.stackRequest += 1;
    slot.frames = [];
    slot.selectedFrameId = null;
  }
  if (isActive && (wasStopped || state.status !== 'stopped')) ports.invalidate();
  if (isActive && wasStopped) ports.ui.refreshEditors();
  if (state.status === 'stopped') ports.stopped(state, slot.stateRevision);
  ports.ui.onChange();
}

type StateEvent = Extract<DebugSessionEvent, { kind: 'state' }>;

/** What a session tells before its start has answered. A quick program has said all, and ended, by then. */
export class DebugStartEventBuffer {
  #events: DebugSessionEvent[] = [];
  #latestState: StateEvent | undefined;

  /** Answers whether the event was taken. */
  capture(event: DebugSessionEvent, accepts: (admissionId: string | undefined) => boolean): boolean {
    if (!accepts(event.admissionId)) return false;
    if (event.kind === 'state') this.#latestState = event;
    else if (this.#events.push(event) > MAX_PENDING_START_EVENTS) this.#events.shift();
    return true;
  }

  /** The session's events but its states, the oldest first. Those of other sessions go too. */
  drain(sessionId: string, admissionId: string): readonly DebugSessionEvent[] {
    return this.#events.splice(0).filter((event) => isOf(event, sessionId, admissionId));
  }

  /** A stop or an end. Any other state is no newer than the start's answer. */
  drainState(sessionId: string, admissionId: string): StateEvent | undefined {
    const event = this.#latestState;
    this.#latestState = undefined;
    const isNews = event?.state.status === 'stopped' || event?.state.status === 'terminated';
    return isNews && isOf(event, sessionId, admissionId) ? event : undefined;
  }

  /** What a start that failed has printed. */
  drainOutput(): readonly Extract<DebugSessionEvent, { kind: 'output' }>[] {
    return this.#events.splice(0).filter((event) => event.kind === 'output');
  }

  clear(): void {
    this.#events = [];
    this.#latestState = undefined;
  }
}

function isOf(event: DebugSessionEvent, sessionId: string, admissionId: string): boolean {
  return sessionIdOf(event) === sessionId && event.admissionId === admissionId;
}
