import type { DebugRecording, DebugRecordingProvider } from '#contracts/shared/debug/recording.ts';
import type { DebugLaunchConfiguration, DebugSessionEvent } from '#contracts/shared/debug/records.ts';
import type { ExecuteProcess } from '../../../platform/process/process-execution.ts';
import type { ResolvedDebugLaunch } from '../contract.ts';
import { RECORDING_DEADLINE_MS, RECORDING_RUN_MS } from '../limits.ts';
import type { DebugManager, DebugManagerStartOptions } from '../manager.ts';
import { reserveFreeDapPort } from '../protocol/loopback.ts';
import { DebugRecordingArtifacts } from './artifacts.ts';
import { debugRecordingCapability, isProgramLaunch, type ResolveExecutable } from './capability.ts';
import { PYTHON_RECORDER } from './recorder-scripts.ts';
import { recordWithRr } from './rr-recording.ts';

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

async function recordStatements(request: RecordedLaunchRequest, launch: ResolvedDebugLaunch): Promise<DebugRecording> {
  const { manager, projectId, revision, signal } = request;
  // js-debug's `stopOnEntry` is a breakpoint on the first line, which may lie in a function. This is Node's own first stop.
  const port = await reserveFreeDapPort(signal);
  const ownArguments = [launch.configuration.runtimeArgs ?? []].flat();
  const fromStart = {
    stopOnEntry: false,
    attachSimplePort: port,
    runtimeArgs: [`--inspect-brk=${port}`, ...ownArguments],
  };
  const { sessionId } = await startGuarded(request, launch, (configuration) => ({ ...configuration, ...fromStart }));
  try {
    const session = manager.session(sessionId);
    if (!session) throw new Error('Recording session ended');
    return await session.recording.record(projectId, revision, signal, true);
  } finally {
    await manager.stop(sessionId);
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
