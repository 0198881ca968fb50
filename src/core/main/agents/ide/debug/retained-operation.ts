/*
 * Runs one debug request against a halted program and refuses to answer once the halt it began
 * with is over. The guard supplies the session, whose stop revision and thread are fixed first;
 * later reads go through a wrapper that asks the guard again and compares. An evaluation picks its
 * frame from a freshly read stack. A breakpoint request resolves its file, may try its condition,
 * and then replaces the file's list in the manager and in the entry.
 */
import type { DebugBreakpointRequest, DebugStackFrame } from '#contracts/shared/debug/records.ts';
import { IdeToolError } from '#core/shared/ide/ide-tool-error.ts';
import type { DebugSession } from '../../../developer/debug/session/debug-session.ts';
import { directoryEntryPath } from '../../../platform/paths/directory-identity.ts';
import type { IdeToolRequest } from '../call.ts';
import { IDE_DIRECTORY_ERRORS } from '../tool-root.ts';
import type { AgentDebugEntry } from './entry.ts';

/**
 * One look at a stop, or one breakpoint. Everything in an answer is of the same stop. A condition is tried first only
 * where the program is shared: whether it holds together would tell an agent a value, bit by bit.
 */
export async function runRetainedDebugOperation(
  { tool, args }: IdeToolRequest,
  entry: AgentDebugEntry,
  guard: () => Promise<DebugSession>,
  sharesProgram: boolean,
  signal: AbortSignal,
): Promise<object> {
  const session = await guard();
  const { stopRevision } = session;
  const { status, stoppedThreadId } = session.snapshot;
  if (status !== 'stopped' || stoppedThreadId === undefined) {
    throw new IdeToolError('ide_debug_not_stopped', 'Debug evaluation requires a current stopped frame');
  }
  // Holds back both the value and the error of the work until the stop is confirmed. Work begun at
  // revision 5 that finishes at revision 6 gives ide_debug_stop_changed, even if it succeeded.
  const still = async <Value>(work: Promise<Value>): Promise<Value> => {
    // A session that went on refuses a look at its old stop, and that is the better reason.
    const outcome = await work.then(
      (value) => ({ value }),
      (error: unknown) => ({ error }),
    );
    const current = await guard();
    signal.throwIfAborted();
    if (current.stopRevision !== stopRevision || current.snapshot.status !== 'stopped') {
      throw new IdeToolError('ide_debug_stop_changed', 'Debug frame changed during execution');
    }
    if ('error' in outcome) throw outcome.error;
    return outcome.value;
  };
  const frames = (): Promise<readonly DebugStackFrame[]> => still(session.stackTrace(stoppedThreadId));
  const { id: sessionId } = session;

  if (tool === 'ide.debug.evaluate' && typeof args['expression'] === 'string') {
    const stack = await frames();
    // Without a frameId the first frame of the stack is taken. A given id must be in this stack,
    // so an id kept from an earlier stop is refused unless the current stack has it too.
    const frameId = args['frameId'] ?? stack[0]?.id;
    const frame = stack.find(({ id }) => id === frameId);
    if (!frame) throw new IdeToolError('ide_debug_frame_mismatch', 'Frame is not part of the current stop');
    const evaluated = await still(session.evaluate(args['expression'], frame.id, 'watch'));
    // agentOrigin comes after the spread, so no member of the evaluation can override it.
    return { sessionId, frameId: frame.id, stopRevision, ...evaluated, agentOrigin: true };
  }

  const { path, line, condition } = args;
  if (tool !== 'ide.debug.setBreakpoint' || typeof path !== 'string' || typeof line !== 'number') {
    throw new IdeToolError('ide_request_invalid', 'Unknown retained debug operation');
  }
  const file = await still(directoryEntryPath(entry.snapshot, path, IDE_DIRECTORY_ERRORS));
  if (sharesProgram && typeof condition === 'string') {
    const [top] = await frames();
    if (!top) throw new IdeToolError('ide_debug_frame_mismatch', 'No current frame for condition validation');
    // The value is dropped; a rejection ends the call before the breakpoint is set.
    await still(session.evaluate(condition, top.id, 'watch'));
  }
  const point: DebugBreakpointRequest = { line, ...(typeof condition === 'string' && { condition }) };
  const points = [...(entry.points.get(file) ?? []).filter((each) => each.line !== line), point];
  // The manager gets the file's full list, not just the new point. The entry records it only after
  // this succeeds, so a failure leaves the former list as the base for the next request.
  await entry.manager.setTemporaryBreakpoints(entry.owner, file, points);
  entry.points.set(file, points);
  await still(Promise.resolve());
  return { sessionId, path, line, temporary: true, agentOrigin: true };
}
