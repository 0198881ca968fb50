/** Whether a running session may go on: for the same caller, in the same place, with the same tool. */
import { PLUGIN_NATIVE_SESSION_PROTOCOL } from '#contracts/plugin-api/native/profile-vocabulary.ts';
import { isAgentRuntimeBinding, validateRunAttempt } from '#contracts/shared/ai-tasks/ledger/attempts.ts';
import {
  validateStructuredSessionRoute,
  type StructuredSessionRoute,
} from '#contracts/shared/ai-tasks/session-models.ts';
import { isSha256Digest } from '#contracts/shared/ai-tasks/values.ts';
import { isSameFsPath } from '../../../platform/paths/comparable-path.ts';
import type { SessionGateway } from '../../../plugin-host/runtime/sidecars/gateway.ts';
import type { NativeProfile } from '../../../plugin-host/runtime/sidecars/launch/admission.ts';
import type { AgentSessionBinding, AgentSessionCaller } from '../contract.ts';
import type { NativeSessionPorts } from './contract.ts';
import { capabilityOfPlace, EXTERNAL_TOOL, NEEDED_CAPABILITIES } from './runtime-binding.ts';

/**
 * What the attempt's record says of the tool at one moment. A later reading is compared with an
 * earlier one by `captured` alone, so a value that must not change under a running session has to
 * be part of that text.
 */
export interface SessionRuntime {
  /** The executable that is started, and its digest, as the attempt recorded them. */
  readonly path: string;
  readonly digest: string;
  readonly route?: StructuredSessionRoute;
  /** Changes with the record and with the route. */
  readonly captured: string;
}

/** Throws a code when the attempt has ended, or was bound to something else. */
export function readSessionRuntime(
  { attempts }: Pick<NativeSessionPorts, 'attempts'>,
  binding: AgentSessionBinding,
  profileId: string,
): SessionRuntime {
  const { taskId, attemptId, generation, providerId, transportVersion, workspace, route } = binding;
  // The ledger's rows are of unknown shape, so only the id is looked at here, and a row that is
  // null is passed over. The guard below checks the whole row before another field is read.
  const attempt = attempts(binding).find((one) => (one as { readonly id?: unknown } | null)?.id === attemptId);
  // The id alone is not enough. A binding of generation 1 finds an attempt of generation 2 under
  // the same id and is still refused as retired, as is an attempt that has an end or was never
  // bound to a tool.
  const isRunning =
    validateRunAttempt(attempt) &&
    attempt.taskId === taskId &&
    attempt.endedAt === null &&
    attempt.generation === generation &&
    attempt.runtimeBinding !== null;
  if (!isRunning) throw new Error('agent_session_attempt_retired');
  const { runtimeBinding } = attempt;
  // The workspace kind adds one capability to those that are always needed, so a tool may fit one
  // kind of place and not another. A changed version or profile fails here too, even with the same
  // executable.
  const fits =
    isAgentRuntimeBinding(runtimeBinding) &&
    runtimeBinding.source === EXTERNAL_TOOL &&
    runtimeBinding.executableId === providerId &&
    runtimeBinding.detectedVersion === transportVersion &&
    runtimeBinding.profileId === profileId &&
    [...NEEDED_CAPABILITIES, capabilityOfPlace(workspace.kind)].every((capability) =>
      runtimeBinding.capabilities.includes(capability),
    );
  if (!fits) throw new Error('agent_session_runtime_binding_invalid');
  if (route !== undefined && !validateStructuredSessionRoute(route)) throw new Error('native_route_invalid');
  // `captured` is a JSON text, so two readings compare with a plain string comparison. A missing
  // route is written as null in it, and gaining or losing a route therefore changes the text as
  // well.
  return {
    path: runtimeBinding.executablePath,
    digest: runtimeBinding.digest,
    ...(route !== undefined && { route }),
    captured: JSON.stringify([runtimeBinding, route ?? null]),
  };
}

/** Throws the code of the first thing that no longer holds. */
export function createSessionCurrency(input: {
  readonly binding: AgentSessionBinding;
  readonly caller: AgentSessionCaller;
  readonly signals: readonly AbortSignal[];
  readonly readRuntime: () => SessionRuntime;
  /** As they were when the session started. */
  readonly captured: string;
  readonly resolution: NativeProfile;
  readonly liveProfile: () => NativeProfile;
  /**
   * A function and not a value, because the gateway may come into being after this check was made.
   * While it gives undefined, the gateway is passed over.
   */
  readonly gateway: () => Pick<SessionGateway, 'assertCurrent'> | undefined;
  readonly assertRouteCurrent: NativeSessionPorts['assertRouteCurrent'];
}): () => void {
  const { binding, caller, signals, resolution } = input;

  // Empty names count as missing: a `cwd` of '' fails just as an undefined one does. The window
  // must still exist and be the one that the session was bound to.
  function isCallerWhole(): boolean {
    const { window, installationId, windowOwnerId, cwd, projectRoot } = caller;
    const names = [installationId, windowOwnerId, cwd, projectRoot];
    return !window.destroyed && window.id === binding.windowId && names.every(Boolean);
  }

  // Compares the profile as it was resolved at the start with the one that holds now. The digest's
  // form is checked first, so two profiles that both lack a digest don't pass as equal.
  function isProfileSame(): boolean {
    const live = input.liveProfile();
    return (
      resolution.ok &&
      live.ok &&
      isSha256Digest(resolution.authorityDigest) &&
      resolution.authorityDigest === live.authorityDigest &&
      resolution.surface === 'agent-session' &&
      resolution.authority?.sessionProtocol === PLUGIN_NATIVE_SESSION_PROTOCOL
    );
  }

  // Runs anew at every step and keeps no result, so nothing may rely on an earlier pass once it
  // has waited. Aborted signals come first: a session that was ended reports its retired owner,
  // whatever else has changed meanwhile.
  return () => {
    if (signals.some(({ aborted }) => aborted)) throw new Error('agent_session_owner_retired');
    caller.assertCurrent();
    if (!isCallerWhole()) throw new Error('agent_session_caller_invalid');
    // Only a session of the project itself must run in the project's root. For other kinds of
    // workspace the two folders may differ.
    if (binding.workspace.kind === 'project' && !isSameFsPath(caller.cwd, caller.projectRoot))
      throw new Error('agent_session_root_changed');
    if (input.readRuntime().captured !== input.captured) throw new Error('agent_session_runtime_binding_changed');
    if (!isProfileSame()) throw new Error('agent_session_native_profile_changed');
    input.gateway()?.assertCurrent();
    if (binding.route === undefined) return;
    // A session with a route is refused when nobody can check that route. Without a route the
    // check has already ended above.
    if (!input.assertRouteCurrent) throw new Error('native_route_unavailable');
    input.assertRouteCurrent(binding.route, binding, caller);
  };
}
