/** One session with an agent tool, without an application around it. */
import { mkdirSync, realpathSync } from 'node:fs';
import { join } from 'node:path';
import { nativeProfilesFor } from '#contracts/plugin-api/native/profiles.ts';
import type { AgentPermissionCatalogue } from '#contracts/shared/ai-tasks/permissions.ts';
import type { AgentSessionEvent } from '#contracts/shared/ai-tasks/session-events.ts';
import type { AgentModelCatalogue } from '#contracts/shared/ai-tasks/session-models.ts';
import { createResourceScope } from '#core/shared/lifecycle/resource-scope.ts';
import { agentProfileId, agentSessionOperations, agentSessionProfiles } from '#test/agents/operations.ts';
import { agentEnvironment, agentToolsIn, type AgentToolName } from '#test/agents/tools.ts';
import type { Environment } from '../../../platform/process/environment.ts';
import { resolveProcessExecutable } from '../../../platform/process/tools/executable.ts';
import { createProcessExecution } from '../../../platform/process/process-execution.ts';
import { spawnDirectly } from '../../../platform/process/supervised-child.ts';
import { PluginTextStreamRegistry } from '../../../plugin-host/resources/streams/registry.ts';
import { PluginTextStreamRoom } from '../../../plugin-host/resources/streams/room.ts';
import { locateCommand } from '../../../plugin-host/runtime/native/launch/locate.ts';
import { assertAgentSessionPermit } from '../../../plugin-host/runtime/native/launch/session-admission.ts';
import { PluginNativeProcesses } from '../../../plugin-host/runtime/native/processes.ts';
import { PluginProcessQuota } from '../../../plugin-host/runtime/native/quota.ts';
import { PluginNativeOperationRunner } from '../../../plugin-host/runtime/native/runner.ts';
import type { SessionGateway } from '../../../plugin-host/runtime/sidecars/gateway.ts';
import { SESSION_EXECUTABLE_VERSION_PATTERN } from '../providers/admission/executables.ts';
import { createAgentSessionNativeComposition } from './composition.ts';
import type { AgentSessionTransport, NativeSessionPorts } from './contract.ts';

/**
 * A live view of one session: the lists and `state` are filled by the transport's callbacks while
 * it runs, so read them again after each wait instead of keeping a copy.
 */
export interface TriedSession {
  readonly transport: AgentSessionTransport;
  readonly events: readonly AgentSessionEvent[];
  /** Codes with which the session failed. */
  readonly failures: readonly string[];
  readonly degraded: readonly string[];
  readonly state: {
    /**
     * `exited` turns true once and stays so. The catalogues are undefined until the transport
     * first reports them, and then hold the latest one.
     */
    exited: boolean;
    models: AgentModelCatalogue | undefined;
    permissions: AgentPermissionCatalogue | null | undefined;
  };
  /** The attempt as the ledger has it. A test may change it. */
  readonly attempt: Record<string, unknown>;
  /**
   * With symbolic links resolved, as the session gets it, so that paths built from it agree with
   * those of the tool.
   */
  readonly cwd: string;
  readonly environment: Environment;
  /** Of the tool's process; also once it has ended. */
  readonly pids: readonly number[];
  /** Ends the session, and its scope like its host does. */
  end(): Promise<void>;
}

/**
 * `folder` holds the home, the tools and the project. Two sessions given the same folder share
 * them, which is what resuming with `resumeSessionId` relies on.
 */
export interface TrySession {
  readonly tool: AgentToolName;
  readonly folder: string;
  readonly modelUrl: string;
  readonly resumeSessionId?: string | null;
  /**
   * Its presence also changes the manifest, whose operations are then declared with a gateway.
   */
  readonly gateway?: SessionGateway;
  /**
   * Laid over the ports built here, so a port given by a test wins.
   */
  readonly ports?: Partial<NativeSessionPorts>;
  /**
   * Laid over the attempt one level deep: a `runtimeBinding` given here replaces the whole
   * binding, not single fields of it.
   */
  readonly attempt?: Readonly<Record<string, unknown>>;
  /** Told of each event as it comes. */
  readonly heard?: (event: AgentSessionEvent) => void;
}

const WINDOW_OWNER = 'window-1';
const PLUGIN = 'acme.agents';

/**
 * Builds the session but does not start it; the caller calls `transport.start()`. The tool is
 * located and asked for its version first, because the attempt and the transport's binding both
 * carry that version. Rejects if the tool cannot be found.
 */
export async function trySession(input: TrySession): Promise<TriedSession> {
  const { tool, folder, modelUrl, resumeSessionId = null, gateway } = input;
  const [home, cwd] = [join(folder, 'home'), join(folder, 'project')];
  // `recursive` also keeps this from failing when an earlier session has already made the folder.
  mkdirSync(cwd, { recursive: true });
  const tools = agentToolsIn(join(folder, 'tools'));
  const environment: Environment = agentEnvironment({ home, tools, modelUrl });
  const manifest = {
    nativeOperations: agentSessionOperations({ gateway: gateway !== undefined }),
    nativeProfiles: agentSessionProfiles(),
  };
  const pids: number[] = [];
  const { executeProcess } = createProcessExecution();
  // Puts the test's environment in place of whatever the caller passes, so that helper commands
  // see the same home and tools as the session.
  const execute: typeof executeProcess = (program, argv, options) =>
    executeProcess(program, argv, { ...options, env: environment });
  const textStreams = new PluginTextStreamRegistry(new PluginTextStreamRoom());
  const processes = new PluginNativeProcesses((...launch) => {
    const child = spawnDirectly(...launch);
    // A child that could not be spawned has no pid. Pids are never taken out, so a test can check
    // after the end that their process groups are gone.
    if (child.pid !== undefined) pids.push(child.pid);
    return child;
  });
  const runner = new PluginNativeOperationRunner({
    manifestFor: () => manifest,
    quota: new PluginProcessQuota(),
    spawn: spawnDirectly,
    // Ignores the environment that the runner derived. On the same name, a literal value of the
    // operation wins over the test's.
    environment: (_derived, literal) => ({ ...environment, ...literal }),
    commandOf: async (_owner, { command }, searched) => await locateCommand(command, searched),
    admitNetwork() {},
    textStreams,
    privateFiles: { materialize: () => Promise.reject(new Error('no private files')) },
    resources: {
      read: () => Promise.reject(new Error('none')),
      seal: () => Promise.reject(new Error('none')),
      close() {},
    },
    resolveSecret: () => null,
    sessionAdmission: { assert: assertAgentSessionPermit },
    // A monotonic clock, which a change of the system's time does not move.
    now: () => performance.now(),
  });

  const command = await resolveProcessExecutable(tool, { cwd, env: environment });
  if (command === null) throw new Error(`${tool} is not there`);
  const told = await execute(command, ['--version'], { cwd });
  // The pattern's first group is the version. Without a match it is "none", and the session is
  // still built with that.
  const version = SESSION_EXECUTABLE_VERSION_PATTERN.exec(told.stdout)?.[1] ?? 'none';
  // Its id, task and generation are the same as in the binding below; keep them in step when
  // changing either, or override them through `input.attempt` on purpose.
  const attempt = {
    id: 'attempt-1',
    taskId: 'task-1',
    generation: 1,
    startedAt: '2026-01-02T03:04:05.678Z',
    endedAt: null,
    modelBinding: null,
    runtimeBinding: {
      source: 'external-user-managed',
      executableId: tool,
      detectedVersion: version,
      profileId: agentProfileId(tool),
      executablePath: command,
      digest: 'sha256:0',
      capabilities: ['structuredToolEvents', 'permissionProtocol', 'workspace:direct-confirmed'],
    },
    ...input.attempt,
  };
  const composition = createAgentSessionNativeComposition({
    // Hands out the very object that the caller gets as `attempt`, so a change made by a test is
    // there at the next look.
    attempts: () => [attempt],
    assertOwned: () => Promise.resolve(),
    manifestFor: () => manifest,
    nativeProfile(_plugin, profileId) {
      // Picks among the profiles for the platform that the test runs on. An unknown id gives `ok:
      // false` and does not throw.
      const row = nativeProfilesFor(manifest, process.platform).find(({ id }) => id === profileId);
      if (!row) return { ok: false };
      return { ok: true, surface: row.surface, authority: row.profile, authorityDigest: row.authorityDigest };
    },
    runner,
    processes,
    textStreams,
    execute,
    environment: () => Promise.resolve(environment),
    homeDirectory: home,
    ...(gateway && { captureGateway: () => Promise.resolve(gateway) }),
    ...input.ports,
  });
  const events: AgentSessionEvent[] = [];
  const failures: string[] = [];
  const degraded: string[] = [];
  const state: TriedSession['state'] = { exited: false, models: undefined, permissions: undefined };
  const scope = createResourceScope('main:agent-session-test');
  const transport = composition.createTransport({
    binding: {
      ownerId: PLUGIN,
      projectKey: 'project',
      taskId: 'task-1',
      attemptId: 'attempt-1',
      generation: 1,
      windowId: 1,
      providerId: tool,
      transportVersion: version,
      workspace: { kind: 'project' },
      models: ['default'],
      efforts: [],
    },
    caller: {
      window: { id: 1, destroyed: false },
      ownerId: PLUGIN,
      installationId: 'installation-1',
      windowOwnerId: WINDOW_OWNER,
      cwd: realpathSync(cwd),
      projectRoot: realpathSync(cwd),
      signal: new AbortController().signal,
      // Does nothing, so the caller counts as current for the whole session.
      assertCurrent() {},
    },
    scope,
    signal: scope.signal,
    resumeSessionId,
    events: {
      emit(event) {
        // Stored before `heard` is told, so a listener already finds the event in the list.
        events.push(event);
        input.heard?.(event);
      },
      degraded: (reason) => void degraded.push(reason),
      modelCatalogue: (catalogue) => void (state.models = catalogue),
      permissionCatalogue: (catalogue) => void (state.permissions = catalogue),
      imageCapabilities() {},
      withdrawn() {},
      failed: (code) => void failures.push(code),
      exited: () => void (state.exited = true),
    },
  });
  // The scope owns the stop, so `end()` stops the transport by disposing of the scope.
  scope.own(() => transport.stop('test'));
  return {
    transport,
    events,
    failures,
    degraded,
    state,
    attempt,
    cwd: realpathSync(cwd),
    environment,
    pids,
    end: () => scope.dispose(),
  };
}
