import type { DebugRecording, DebugRecordingProvider } from '#contracts/shared/debug/recording.ts';
import type { DebugLaunchConfiguration, DebugSessionEvent } from '#contracts/shared/debug/records.ts';
import { delay, systemClock } from '#core/shared/lifecycle/clock.ts';
import type { ExecuteProcess } from '../../../platform/process/process-execution.ts';
import type { ResolvedDebugLaunch } from '../contract.ts';
import { MAX_RECORDING_STARTS, RECORDING_DEADLINE_MS, RECORDING_RUN_MS, RELEASE_AGAIN_MS } from '../limits.ts';
import type { DebugManager, DebugManagerStartOptions } from '../manager.ts';
import { reserveFreeDapPort } from '../protocol/loopback.ts';
import type { DebugSession } from '../session/debug-session.ts';
import { DebugRecordingArtifacts } from './artifacts.ts';
import { debugRecordingCapability, isProgramLaunch, type ResolveExecutable } from './capability.ts';
import { PYTHON_RECORDER } from './recorder-scripts.ts';
import { recordWithRr } from './rr-recording.ts';
import { releaseWaitingNode } from './waiting-node.ts';

/** With this V8 begins to tell why it gives up. */
const NODE_CRASH = '# Fatal error in ';

export interface RecordedLaunchRequest {
  readonly manager: DebugManager;
  /** With its environment and interpreter. */
  readonly configuration: DebugLaunchConfiguration;
  /** `cwd` is the project's root. */
  readonly options: Pick<DebugManagerStartOptions, 'cwd' | 'admissionId'>;
  readonly projectId: string;
  readonly revision: string;
  readonly execute: ExecuteProcess;
  readonly signal: AbortSignal;
  /** Throws when the window or its project has changed. */
  readonly current: () => void;
  readonly resolveExecutable: ResolveExecutable;
}

/** Runs a program once from its start, without breakpoints, and answers its steps. Nothing of the run is left. */
export async function recordCanonicalDebugLaunch(request: RecordedLaunchRequest): Promise<DebugRecording> {
  const deadline = new AbortController();
  const timer = setTimeout(() => deadline.abort(new Error('Recording deadline')), RECORDING_DEADLINE_MS);
  const signal = AbortSignal.any([request.signal, deadline.signal]);
  try {
    return await recordLaunch({ ...request, signal });
  } catch (error) {
    signal.throwIfAborted();
    throw error;
  } finally {
    clearTimeout(timer);
  }
}

async function recordLaunch(request: RecordedLaunchRequest): Promise<DebugRecording> {
  const { manager, configuration, options, execute, signal, current, resolveExecutable } = request;
  if (!isProgramLaunch(configuration)) throw new Error('recording_requires_program_launch');
  const launch = await manager.resolveLaunch(configuration, { ...options, signal, assertCurrent: current });
  const capability = await debugRecordingCapability(
    configuration,
    options.cwd,
    [launch.adapter],
    execute,
    signal,
    resolveExecutable,
  );
  if (!capability.available) throw new Error(capability.reason);
  current();
  const { provider } = capability;
  return provider === 'js-debug'
    ? await recordStatements(request, launch)
    : await recordByScript(request, launch, provider);
}

/** Starts the launch that was resolved for the recording, and no other, with these changes. */
function startGuarded(
  { manager, configuration, options, signal, current }: RecordedLaunchRequest,
  expected: ResolvedDebugLaunch,
  change: (configuration: DebugLaunchConfiguration) => DebugLaunchConfiguration,
  observeEvent?: (event: DebugSessionEvent) => void,
): ReturnType<DebugManager['start']> {
  return manager.start(configuration, {
    ...options,
    signal,
    observeEvent,
    assertCurrent: current,
    withoutBreakpoints: true,
    transformResolvedLaunch(resolved) {
      current();
      const isSame =
        resolved.adapter.id === expected.adapter.id &&
        JSON.stringify(resolved.configuration) === JSON.stringify(expected.configuration);
      if (!isSame) throw new Error('Recording launch changed during preparation');
      return { ...resolved, configuration: change(resolved.configuration) };
    },
  });
}

/**
 * Now and then a Node on a busy machine crashes over its own first stop. The program has done nothing by then, so it is
 * started again.
 */
async function recordStatements(request: RecordedLaunchRequest, launch: ResolvedDebugLaunch): Promise<DebugRecording> {
  for (let attempt = 1; ; attempt++) {
    const start = { hasStopped: false, hasCrashed: false };
    try {
      return await recordOnce(request, launch, (event) => {
        if (event.kind === 'state') start.hasStopped ||= event.state.status === 'stopped';
        if (event.kind === 'output') start.hasCrashed ||= event.text.includes(NODE_CRASH);
      });
    } catch (error) {
      const mayTryAgain = start.hasCrashed && !start.hasStopped && attempt < MAX_RECORDING_STARTS;
      if (!mayTryAgain || request.signal.aborted) throw error;
    }
  }
}

async function recordOnce(
  request: RecordedLaunchRequest,
  launch: ResolvedDebugLaunch,
  observeEvent: (event: DebugSessionEvent) => void,
): Promise<DebugRecording> {
  const { manager, projectId, revision, signal } = request;
  // js-debug's `stopOnEntry` is a breakpoint on the first line, which may lie in a function. This is Node's own first stop.
  const port = await reserveFreeDapPort(signal);
  const ownArguments = [launch.configuration.runtimeArgs ?? []].flat();
  const fromStart = {
    stopOnEntry: false,
    attachSimplePort: port,
    runtimeArgs: [`--inspect-brk=${port}`, ...ownArguments],
  };
  const change = (configuration: DebugLaunchConfiguration) => ({ ...configuration, ...fromStart });
  const { sessionId } = await startGuarded(request, launch, change, observeEvent);
  const recorded = new AbortController();
  try {
    const session = manager.session(sessionId);
    if (!session) throw new Error('Recording session ended');
    void releaseUntilStopped(session, port, AbortSignal.any([signal, recorded.signal]));
    return await session.recording.record(projectId, revision, signal, true);
  } finally {
    recorded.abort();
    await manager.stop(sessionId);
  }
}

/**
 * Now and then a Node on a busy machine goes on waiting at its start although js-debug has released it, and would wait
 * for ever. Another release frees it.
 */
async function releaseUntilStopped(session: DebugSession, port: number, signal: AbortSignal): Promise<void> {
  while (!signal.aborted && session.stopRevision === 0) {
    await delay(systemClock, RELEASE_AGAIN_MS, signal).catch(() => undefined);
    if (session.stopRevision === 0 && session.hasReleasedProcess) await releaseWaitingNode(port, signal);
  }
}

async function recordByScript(
  request: RecordedLaunchRequest,
  launch: ResolvedDebugLaunch,
  provider: DebugRecordingProvider,
): Promise<DebugRecording> {
  const artifacts = new DebugRecordingArtifacts(request.options.cwd);
  try {
    await artifacts.prepare();
    if (provider === 'rr') await recordWithRr(launch.configuration, artifacts, request, request.signal);
    else await monitorPython(request, launch, artifacts);
    request.signal.throwIfAborted();
    request.current();
    return await artifacts.read(request.projectId, request.revision, provider);
  } finally {
    await artifacts.dispose();
  }
}

async function monitorPython(
  request: RecordedLaunchRequest,
  launch: ResolvedDebugLaunch,
  artifacts: DebugRecordingArtifacts,
): Promise<void> {
  const { manager, signal } = request;
  const program = await artifacts.writePythonScript(PYTHON_RECORDER, { program: launch.configuration.program });
  const ended = Promise.withResolvers<string | undefined>();
  const { sessionId } = await startGuarded(
    request,
    launch,
    ({ module: _module, ...configuration }) => ({ ...configuration, program, stopOnEntry: false }),
    (event) => {
      if (event.kind === 'ended') ended.resolve(event.error);
      if (event.kind !== 'state' || event.state.status !== 'stopped') return;
      // Nobody is there to look at an uncaught exception. A program that does not go on is cut off in time.
      manager
        .session(event.state.sessionId)
        ?.resume('continue')
        .catch(() => undefined);
    },
  );
  const cutOff = (): void => ended.resolve(undefined);
  const timer = setTimeout(cutOff, RECORDING_RUN_MS);
  signal.addEventListener('abort', cutOff);
  try {
    const error = await ended.promise;
    if (error !== undefined) throw new Error(error);
  } finally {
    clearTimeout(timer);
    signal.removeEventListener('abort', cutOff);
    await manager.stop(sessionId);
  }
}
