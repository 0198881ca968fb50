/*
 * Binds the debugger's request channels to the debugging state of the window that sent the call.
 * Most handlers look that state up by the calling page and pass straight on to its manager or to
 * one session; launches, temporary breakpoints and the process list go through functions of their
 * own, because they first check roots, task ownership or the life of the page. A launch takes two
 * calls: one claims an admission, a later one spends it, and a cancel names the same admission id.
 */
import { debugChannels } from '#contracts/shared/channels/developer/debug.ts';
import type { Call, ChannelRegistrar } from '#contracts/shared/channels/host.ts';
import {
  TEST_TOKEN_FIELD,
  type DebugAttachProcess,
  type DebugBreakpointRequest,
  type DebugLaunchConfiguration,
  type DebugSessionEvent,
  type DebugStartAnswer,
  type DebugStartOptions,
} from '#contracts/shared/debug/records.ts';
import { failureText } from '#core/shared/text/failure-text.ts';
import { listAttachProcesses } from '../../developer/debug/attach-processes.ts';
import type { TestDebugLaunch } from '../../developer/debug/contract.ts';
import { throwIfStartCancelled } from '../../developer/debug/errors.ts';
import { MAX_TEMPORARY_DEBUG_OWNERS } from '../../developer/debug/limits.ts';
import { isInsideFsPath, isSameFsPath } from '../../platform/paths/comparable-path.ts';
import type { DebugIpcPorts } from './debug-ports.ts';
import { registerDebugRecordingIpc } from './register-debug-recording-ipc.ts';

/**
 * Pairs a channel with the command word that the session's resume takes, so one loop can register
 * them all; a step over, for instance, travels as 'next'. The const assertion keeps the words as
 * literal types instead of plain strings.
 */
const RUN_CONTROL = [
  [debugChannels.debugContinue, 'continue'],
  [debugChannels.debugPause, 'pause'],
  [debugChannels.debugStepOver, 'next'],
  [debugChannels.debugStepInto, 'stepIn'],
  [debugChannels.debugStepOut, 'stepOut'],
] as const;

/** Serves the "debug:" channels. A window reaches its own sessions only. */
export function registerDebugIpc(channels: ChannelRegistrar, ports: DebugIpcPorts): void {
  // Looked up afresh on each call, so no handler holds on to a window's state, and a session id is
  // resolved within the calling page's debugging alone.
  const debugging = ({ page }: Call) => ports.debuggingFor(page);
  const manager = (call: Call) => debugging(call).manager;
  const session = (call: Call, sessionId: string) => debugging(call).session(sessionId);

  channels.handle(debugChannels.debugStartAdmission, (call) => manager(call).claimStart());
  channels.handle(debugChannels.debugStart, (call, configuration, options) =>
    start(ports, call, configuration, options),
  );
  channels.handle(debugChannels.debugCancelStart, (call, admissionId) => manager(call).cancelStart(admissionId));
  channels.handle(debugChannels.debugStop, (call, sessionId) => manager(call).stop(sessionId));
  // Only the snapshot of a session goes to the window; the live session object stays in this
  // process.
  channels.handle(debugChannels.debugSessions, (call) =>
    manager(call)
      .sessions()
      .map(({ snapshot }) => snapshot),
  );
  channels.on(debugChannels.debugEventsSeen, (call) => debugging(call).news.seen());
  channels.handle(debugChannels.debugProcesses, (call) => processes(ports, call));
  for (const [channel, command] of RUN_CONTROL) {
    channels.handle(channel, (call, sessionId, threadId) => session(call, sessionId).resume(command, threadId));
  }

  channels.handle(debugChannels.debugSetBreakpoints, (call, file, entries) =>
    debugging(call).setBreakpoints(file, entries),
  );
  channels.handle(debugChannels.debugSetTemporaryBreakpoints, (call, taskId, file, entries) =>
    setTemporaryBreakpoints(ports, call, taskId, file, entries),
  );
  channels.handle(debugChannels.debugClearTemporaryBreakpoints, async (call, taskId) => {
    // Ownership is asked first: a rejection here leaves both the overlay count and the breakpoints
    // as they were.
    await askTaskOwner(ports, call, taskId, 'clear');
    debugging(call).overlayOwners.delete(taskId);
    await manager(call).clearTemporaryBreakpoints(taskId);
  });

  channels.handle(debugChannels.debugThreads, (call, id) => session(call, id).threads());
  channels.handle(debugChannels.debugStackTrace, (call, id, threadId) => debugging(call).stackTrace(id, threadId));
  channels.handle(debugChannels.debugScopes, (call, id, frameId) => session(call, id).scopes(frameId));
  channels.handle(debugChannels.debugVariables, (call, id, reference) => session(call, id).variables(reference));
  // The news is flushed whether the evaluation succeeds or fails, and before the answer settles.
  // The result or error of the evaluation itself passes through unchanged.
  channels.handle(debugChannels.debugEvaluate, (call, id, ...question) => {
    const { news } = debugging(call);
    return session(call, id)
      .evaluate(...question)
      .finally(() => news.flush());
  });
  channels.handle(debugChannels.debugFeatureRequest, (call, id, request) => debugging(call).feature(id, request));
  channels.handle(debugChannels.debugProfileStart, (call, id, kind) => session(call, id).profiles.start(kind));
  channels.handle(debugChannels.debugProfileStop, (call, id) => session(call, id).profiles.stop());
  registerDebugRecordingIpc(channels, ports);
}

/**
 * Runs a launch from admission to started session. Once the admission is consumed, failures come
 * back as an answer with ok set to false instead of a rejection.
 */
async function start(
  ports: DebugIpcPorts,
  call: Call,
  given: DebugLaunchConfiguration,
  options: DebugStartOptions,
): Promise<DebugStartAnswer> {
  const debugging = ports.debuggingFor(call.page);
  // Stands before the try: if the admission cannot be consumed, there is nothing to release and
  // the call rejects.
  const { admissionId, signal, release } = debugging.manager.consumeStart(options.admissionId);
  try {
    // A cancel may have come between claiming and consuming, so it is looked for before any work
    // on paths.
    throwIfStartCancelled(signal);
    const root = ports.workspaceRoot(ports.assertReadablePath(options.cwd));
    if (root === null) throw new Error('Debug workspace root is not open');
    debugging.noteRoot(options.cwd, root);
    // Handed to the manager, which can ask again after its own waits. The root must still resolve
    // to itself; once its folder is closed the lookup gives null, which differs from root and
    // throws.
    const assertCurrent = (): void => {
      call.assertCurrent();
      if (ports.workspaceRoot(root) !== root) throw new Error('Debug workspace root changed');
    };

    // The token field picks the path. A test run takes the configuration that its token redeems,
    // so the one sent by the window serves only for its token and name; any other launch is
    // prepared from what the window sent.
    const test = TEST_TOKEN_FIELD in given ? await redeemTest(ports, call, given, root) : undefined;
    const observeEvent = test && testObserver(test.observer);
    try {
      const configuration =
        test?.configuration ?? (await ports.prepareLaunch(call.page, debugging.withRealPaths(given), root, signal));
      const state = await debugging.manager.start(configuration, {
        cwd: root,
        admissionId,
        signal,
        assertCurrent,
        observeEvent,
      });
      return { ok: true, state };
    } catch (error) {
      // A test run whose session never came to be would otherwise wait for ever.
      observeEvent?.({ kind: 'ended', sessionId: '', error: failureText(error) });
      throw error;
    }
  } catch (error) {
    return { ok: false, error: failureText(error) };
  } finally {
    debugging.news.flush();
    release();
  }
}

/**
 * Trades the token for the launch it stands for. The field comes from the window, so its type is
 * checked at run time, and an empty answer becomes an error so that start never goes on without a
 * configuration.
 */
async function redeemTest(
  { tests }: DebugIpcPorts,
  { page }: Call,
  configuration: DebugLaunchConfiguration,
  root: string,
): Promise<TestDebugLaunch> {
  const token = configuration[TEST_TOKEN_FIELD];
  if (typeof token !== 'string' || !tests) throw new Error('Test debug token unavailable');
  const launch = await tests.consumeDebug(page, token, root, configuration.name);
  if (!launch) throw new Error('Test debug runner or token unavailable');
  return launch;
}

/** The observer hears of one end. */
function testObserver(observer: TestDebugLaunch['observer']): (event: DebugSessionEvent) => void {
  // Needed because an end can be reported twice: by the session's own event, and by start when it
  // fails afterwards. Output is passed on before this flag is looked at.
  let hasEnded = false;
  return (event) => {
    if (event.kind === 'output') observer.onData(event.text);
    if (event.kind !== 'ended' || hasEnded) return;
    hasEnded = true;
    // A reported exit code wins, even beside an error. Without one, an error counts as 1 and a
    // plain end stays undefined: a failed start carries only an error text, so the observer gets
    // 1.
    observer.onExit(event.exitCode ?? (event.error === undefined ? undefined : 1));
  };
}

/**
 * Answers the project root that the port names for the task. A rejection by the port passes
 * through and stops the caller before it changes anything.
 */
async function askTaskOwner(
  { taskOwner }: DebugIpcPorts,
  { page }: Call,
  taskId: string,
  intent: 'set' | 'clear',
): Promise<string> {
  if (!taskOwner) throw new Error('Debug task authority is unavailable');
  return (await taskOwner(page, taskId, intent)).projectRoot;
}

async function setTemporaryBreakpoints(
  ports: DebugIpcPorts,
  call: Call,
  taskId: string,
  filePath: string,
  entries: readonly DebugBreakpointRequest[],
): Promise<void> {
  const root = await askTaskOwner(ports, call, taskId, 'set');
  const file = ports.assertReadablePath(filePath);
  // The task's root has to be open in canonical form: the lookup must give back the very same
  // string, not merely some root.
  if (ports.workspaceRoot(root) !== root) throw new Error('Debug task project is no longer open');
  // The file must lie strictly below the root; the root folder itself is refused as well.
  if (!isInsideFsPath(file, root) || isSameFsPath(file, root))
    throw new Error('Temporary breakpoint is outside the task project');
  const { manager, overlayOwners } = ports.debuggingFor(call.page);
  // The limit holds for new tasks only. With the maximum reached, a task that already has an
  // overlay may still change it, while one more task is refused.
  if (!overlayOwners.has(taskId) && overlayOwners.size >= MAX_TEMPORARY_DEBUG_OWNERS) {
    throw new Error('Too many active breakpoint overlays');
  }
  // No wait lies between the check and this line, so two calls at once cannot both take the last
  // place.
  overlayOwners.add(taskId);
  await manager.setTemporaryBreakpoints(taskId, file, entries);
}

async function processes({ execute }: DebugIpcPorts, { page, signal }: Call): Promise<DebugAttachProcess[]> {
  if (!execute) throw new Error('Process inventory is unavailable');
  // Asked before the listing and again once it settles. If the page goes away meanwhile, this
  // error takes the place of the list.
  const assertOwner = (): void => {
    if (page.destroyed || signal.aborted) throw new Error('Process picker owner ended');
  };
  assertOwner();
  return await listAttachProcesses(execute, signal).finally(assertOwner);
}
