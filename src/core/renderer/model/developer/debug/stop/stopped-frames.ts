/** Shows where a session has stopped. After every wait, a newer stop or choice wins silently. */
import type { DebugSessionState, DebugStackFrame, DebugThread } from '#contracts/shared/debug/records.ts';
import type { DebugHost, DebugUiPorts } from '../contract.ts';
import { selectedFrameOf, type DebugSessionSlot, type DebugSessionSlots } from '../session-slots.ts';

/**
 * The part of the UI that showing a stop needs; announce gets by with this much.
 */
type Ui = Pick<DebugUiPorts, 'revealFrame' | 'refreshEditors' | 'onChange'>;

interface StopState {
  readonly isCurrent: (sessionId: string, revision: number) => boolean;
  readonly refreshWatches: () => Promise<void>;
}

export interface StoppedFramePorts extends Ui, StopState {
  readonly slot: (sessionId: string) => DebugSessionSlot | undefined;
  readonly activeSessionId: () => string | undefined;
  readonly threads: (sessionId: string) => Promise<readonly DebugThread[]>;
  readonly stackTrace: (sessionId: string, threadId: number) => Promise<readonly DebugStackFrame[]>;
}

interface StopFeatures {
  invalidate(): void;
  refresh(): Promise<void>;
}

export function stoppedFramePorts(
  slots: DebugSessionSlots,
  state: StopState,
  host: Pick<DebugHost, 'debugThreads' | 'debugStackTrace'>,
  { revealFrame, refreshEditors, onChange }: Ui,
): StoppedFramePorts {
  return {
    slot: (sessionId) => slots.get(sessionId),
    activeSessionId: () => slots.activeId,
    threads: (sessionId) => host.debugThreads(sessionId),
    stackTrace: (sessionId, threadId) => host.debugStackTrace(sessionId, threadId),
    revealFrame,
    refreshEditors,
    onChange,
    ...state,
  };
}

/**
 * Presents one stop, identified by session and revision. The thread list is requested at once and
 * serves twice: it yields a thread when the stop names none, and it fills the slot.
 */
export async function presentStoppedSession(
  { sessionId, stoppedThreadId }: DebugSessionState,
  revision: number,
  ports: StoppedFramePorts,
): Promise<void> {
  // A failed request counts as an empty list, so the stop is still shown. With no thread named,
  // the id then falls back to 1. A named thread 0 is kept, since ?? replaces only null and
  // undefined.
  const listing = ports.threads(sessionId).catch(() => []);
  // With the thread known, its stack need not wait for the list.
  const threadId = stoppedThreadId ?? (await listing)[0]?.id ?? 1;
  const slot = ports.slot(sessionId);
  if (!slot || !ports.isCurrent(sessionId, revision)) return;
  slot.selectedThreadId = threadId;
  const storeThreads = async (): Promise<void> => {
    const threads = await listing;
    if (!ports.isCurrent(sessionId, revision)) return;
    slot.threads = threads;
    ports.onChange();
  };
  // Neither waits for the other: a slow thread list does not hold back the stack, and each checks
  // the revision itself before it writes to the slot.
  await Promise.all([storeThreads(), presentStack(threadId, sessionId, revision, ports)]);
}

export async function presentStack(
  threadId: number,
  sessionId: string,
  revision: number,
  ports: StoppedFramePorts,
): Promise<void> {
  const slot = ports.slot(sessionId);
  if (!slot || !ports.isCurrent(sessionId, revision)) return;
  // The revision cannot tell two requests of the same stop apart, so the slot counts them. If
  // request 4 is still waiting when 5 begins, the frames of 4 are dropped on arrival.
  const request = ++slot.stackRequest;
  const isCurrent = (): boolean => slot.stackRequest === request && ports.isCurrent(sessionId, revision);
  const frames = await ports.stackTrace(sessionId, threadId).catch(() => []);
  if (!isCurrent()) return;
  slot.frames = frames;
  // An empty or failed stack selects nothing; a frame with id 0 is a valid selection.
  slot.selectedFrameId = frames[0]?.id ?? null;
  // A session in the background gets its frames stored, but it moves no editor and refreshes no
  // watches.
  if (ports.activeSessionId() === sessionId) await showSelectedFrame(slot, ports);
  if (isCurrent()) announce(ports);
}

/** The frame is shown at once: a watch may take long. */
async function showSelectedFrame(slot: DebugSessionSlot, ports: StoppedFramePorts): Promise<void> {
  const frame = selectedFrameOf(slot);
  if (frame?.filePath !== undefined) ports.revealFrame(frame.filePath, frame.line - 1);
  announce(ports);
  await ports.refreshWatches();
}

function announce(ports: Ui): void {
  ports.refreshEditors();
  ports.onChange();
}

export async function selectPresentedFrame(
  frameId: number,
  slots: DebugSessionSlots,
  features: StopFeatures,
  ports: StoppedFramePorts,
): Promise<void> {
  const show = (slot: DebugSessionSlot): Promise<void> => showSelectedFrame(slot, ports);
  if (await select('selectedFrameId', frameId, slots, features, show)) announce(ports);
}

export async function selectPresentedThread(
  threadId: number,
  slots: DebugSessionSlots,
  features: StopFeatures,
  ports: StoppedFramePorts,
): Promise<void> {
  // presentStack announces its own result, so the answer of select is not needed here.
  await select('selectedThreadId', threadId, slots, features, ({ state }, revision) =>
    presentStack(threadId, state.sessionId, revision, ports),
  );
}

/** Answers whether the choice still holds once it is shown. */
async function select(
  member: 'selectedFrameId' | 'selectedThreadId',
  id: number,
  slots: DebugSessionSlots,
  features: StopFeatures,
  show: (slot: DebugSessionSlot, revision: number) => Promise<void>,
): Promise<boolean> {
  const slot = slots.active;
  if (slot?.state.status !== 'stopped') return false;
  const revision = slot.stateRevision;
  features.invalidate();
  // Stored before show runs, because showSelectedFrame finds its frame through the slot alone.
  slot[member] = id;
  await show(slot, revision);
  // Another active session, a new revision or a newer choice each void this one. If frame 2 is
  // chosen while frame 1 waits for its watches, the slot holds 2 and the call for 1 ends here
  // without a refresh.
  if (slots.active !== slot || slot.stateRevision !== revision || slot[member] !== id) return false;
  void features.refresh();
  return true;
}
