/** Finds the agent tools that are installed, and admits the one that a session is to start. */
import { capabilityOfPlace, EXTERNAL_TOOL, NEEDED_CAPABILITIES } from '../transport/runtime-binding.ts';
import type { AgentRuntimeBinding } from '#contracts/shared/ai-tasks/ledger/attempts.ts';
import type { Tested } from '#contracts/shared/records/shapes.ts';
import type { Environment } from '../../../platform/process/environment.ts';
import type { ExecuteProcess } from '../../../platform/process/process-execution.ts';
import { resolveProcessExecutable } from '../../../platform/process/tools/executable.ts';
import type { NativeProfile } from '../../../plugin-host/runtime/sidecars/launch/admission.ts';
import type { AdmittedSession } from '../host/contract.ts';
import { assertSessionModelRouteCurrent, type RouteConfiguration } from '../models/routes.ts';
import { createSessionExecutableCache } from '../providers/admission/executables.ts';
import { resolveAgentStructuredSessionProfile } from '../providers/admission/profiles.ts';
import { sessionLaunchOf } from '../transport/launch.ts';
import type { CapturedSessionCaller, SessionOrchestration, SessionWorkspace } from './contract.ts';
import type { isStartRequest } from './requests.ts';

/**
 * Taken from the check itself, so the type follows when the check changes.
 */
export type StartRequest = Tested<typeof isStartRequest>;

/**
 * What admission needs from its surroundings. The environment is asked for by folder, and the
 * route configuration by caller, each time it is needed.
 */
export interface SessionAdmissionPorts {
  readonly manifestFor: (pluginId: string) => unknown;
  readonly nativeProfile: (pluginId: string, profileId: string) => NativeProfile;
  readonly environment: (cwd: string) => Promise<Environment>;
  readonly execute: ExecuteProcess;
  readonly routeConfiguration: (caller: CapturedSessionCaller) => RouteConfiguration;
}

export interface ToolProbe {
  readonly runtimeId: string;
  readonly displayName: string;
  readonly version: string;
  /** Tried with this transport, and not only believed to fit. */
  readonly verified: boolean;
  /** What an attempt with the tool has to name. */
  readonly runtimeBinding: AgentRuntimeBinding;
}

/**
 * The two steps are separate: probe looks at the installed tool, while admit starts no process
 * itself and goes by the version that the request names.
 */
export interface SessionAdmission {
  probe(runtimeId: string, caller: CapturedSessionCaller): Promise<ToolProbe>;
  admit(
    request: StartRequest,
    resume: boolean,
    caller: CapturedSessionCaller,
    orchestration: SessionOrchestration | null,
  ): Promise<{ readonly admitted: AdmittedSession; readonly cwd: string }>;
}

/**
 * A caller without a project root is refused here, in probe as well as in admit, whatever
 * workspace was chosen.
 */
function projectRootOf({ projectRoot }: CapturedSessionCaller): string {
  if (projectRoot === null) throw new Error('agent_session_root_unavailable');
  return projectRoot;
}

export function createSessionAdmission(ports: SessionAdmissionPorts): SessionAdmission {
  // Made once for each admission object, so its probes share one cache.
  const probeExecutable = createSessionExecutableCache();

  async function placeOf(
    { taskId, attemptId, generation, workspaceChoice, ...rest }: StartRequest,
    caller: CapturedSessionCaller,
    orchestration: SessionOrchestration | null,
  ): Promise<SessionWorkspace> {
    // The root is required even when the orchestration then answers with another folder.
    const cwd = projectRootOf(caller);
    if (workspaceChoice === 'project') return { workspace: { kind: 'project' }, cwd };
    // Any choice but 'project' needs the orchestration to provide the place, and without one there
    // is no falling back to the project folder.
    if (!orchestration) throw new Error('workspace_session_unavailable');
    const { ownerId, projectKey } = caller;
    const identity = { ownerId, projectKey, taskId, attemptId, generation };
    // The orchestration gets the identity apart from the request, because owner and project come
    // from the caller and not from what was requested.
    return await orchestration.workspace(identity, { taskId, attemptId, generation, workspaceChoice, ...rest }, caller);
  }

  return {
    async probe(runtimeId, caller) {
      const cwd = projectRootOf(caller);
      const profileId = sessionLaunchOf(ports, { providerId: runtimeId }, caller).profileId;
      const environment = await ports.environment(cwd);
      // The caller may have become outdated while the environment was awaited, so this is checked
      // before a tool is looked up for it. The same check follows the probe, before its answer is
      // used.
      caller.assertCurrent();
      const command = await resolveProcessExecutable(runtimeId, { cwd, env: environment });
      if (command === null) throw new Error('tool_not_installed');
      const { execute } = ports;
      const { assertCurrent } = caller;
      const input = { providerId: runtimeId, version: '', expectedPath: command, cwd, environment, execute };
      const answer = await probeExecutable({ ...input, assertCurrent }, command);
      caller.assertCurrent();
      // The code of the failure becomes the error's message, as with the other refusals here, so
      // callers can tell the cases apart by it.
      if (!answer.ok) throw new Error(answer.code);
      // The binding below takes the path and digest from this answer, not the command that the
      // lookup found, so that both describe the file that was probed.
      const { version, realPath, digest } = answer.value;
      const resolution = resolveAgentStructuredSessionProfile(runtimeId, version);
      // A version may be available without being verified. It passes here, and the result tells
      // the difference in its verified field.
      if (!resolution.available) throw new Error(resolution.reasonCode);
      return {
        runtimeId,
        displayName: resolution.profile.displayName,
        version,
        verified: resolution.verified,
        runtimeBinding: {
          source: EXTERNAL_TOOL,
          executableId: runtimeId,
          detectedVersion: version,
          profileId,
          executablePath: realPath,
          digest,
          capabilities: [...NEEDED_CAPABILITIES, capabilityOfPlace('project'), capabilityOfPlace('workstream')],
        },
      };
    },
    async admit(request, resume, caller, orchestration) {
      const { taskId, attemptId, generation, runtimeId, version, selection, route } = request;
      const { ownerId, projectKey, windowId } = caller;
      const { profile, reasonCode } = resolveAgentStructuredSessionProfile(runtimeId, version);
      // The profile is resolved again from the requested version, as nothing is kept from an
      // earlier probe.
      if (!profile) throw new Error(reasonCode);
      // This comes before the place is asked for, so a request with an outdated route is refused
      // without the orchestration having been called.
      if (route) assertSessionModelRouteCurrent(route, runtimeId, ports.routeConfiguration(caller));
      const { workspace, cwd } = await placeOf(request, caller, orchestration);
      // Without a route this is empty, and models and efforts are those of the profile. With one,
      // the lists are joined without duplicates, the profile's first: a, b and the routed b, c
      // give a, b, c.
      const routed = route?.catalogue.models ?? [];
      const admitted: AdmittedSession = {
        ownerId,
        projectKey,
        taskId,
        attemptId,
        generation,
        windowId,
        providerId: runtimeId,
        transportVersion: version,
        workspace,
        ...(route && { route }),
        models: [...new Set([...profile.models, ...routed.map(({ id }) => id)])],
        efforts: [...new Set([...profile.efforts, ...routed.flatMap(({ efforts }) => efforts)])],
        selection,
        resume,
      };
      // The folder is returned beside the session, since for a workspace of the orchestration it
      // may differ from the project root.
      return { admitted, cwd };
    },
  };
}
