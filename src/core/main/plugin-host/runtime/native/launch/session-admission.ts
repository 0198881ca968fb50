/** Lets the process of an agent session start. The permit is known by its identity, so no plugin can make one. */
import { isPluginNativeTerminalEnvName } from '#contracts/plugin-api/native/operations/vocabulary.ts';
import {
  PLUGIN_NATIVE_INTERACTIVE_HELPERS,
  PLUGIN_NATIVE_SESSION_PROTOCOL,
} from '#contracts/plugin-api/native/profile-vocabulary.ts';
import { isWholeNumber, membersOf } from '#contracts/plugin-api/workers/argument-primitives/primitives.ts';
import { isAgentToken } from '#contracts/shared/ai-tasks/values.ts';
import { DefaultResourceScope } from '#core/shared/lifecycle/resource-scope.ts';
import type { PreparedNativeLaunch } from '../../../../language-services/plugins/contract.ts';
import type { Environment } from '../../../../platform/process/environment.ts';
import { PLUGIN_SECRET_SINK_LIMITS } from '../../../../platform/process/limits.ts';
import { codedError } from '../../../services/contract.ts';
import type { NativeProfile } from '../../sidecars/launch/admission.ts';
import type { prepareNativeLaunch } from './plan.ts';

export interface AgentSessionIdentity {
  readonly ownerId: string;
  readonly projectKey: string;
  readonly taskId: string;
  readonly attemptId: string;
  readonly windowId: number;
  readonly generation: number;
}

export interface SessionModelRoute {
  readonly providerId: string;
  readonly route: unknown;
}

/** The sessions' own rules for a model route. Without them no route is admitted. */
export interface SessionRouteRules {
  /** Whether the route is valid, and its provider can use it. */
  admits(modelRoute: SessionModelRoute): boolean;
  environment(modelRoute: SessionModelRoute): Environment;
}

export interface AgentSessionPermit {
  readonly identity: AgentSessionIdentity;
  readonly operationId: string;
  readonly modelRoute?: SessionModelRoute;
  readonly registryEnvironment?: () => Readonly<Record<string, unknown>>;
  assertCurrent(): void;
}

export interface AgentSessionAdmission extends AgentSessionPermit {
  readonly scope: DefaultResourceScope;
  readonly permissionEndpoint: { assertCurrent(): void };
  readonly routeRules?: SessionRouteRules;
  assertOwned(identity: AgentSessionIdentity): Promise<unknown>;
}

const RESERVED_NAME = /^(?:VORN|OPENCODE|CODEX|CLAUDE|ANTHROPIC|OPENAI)_/i;
const REGISTRY_NAME = /^VORN_MCP_[0-9A-F]{16}_[A-Z][A-Z0-9_]{0,62}$/;
const INVALID_REGISTRY = 'mcp_registry_runtime_environment_invalid';

const livePermits = new WeakMap<object, { readonly routeRules: SessionRouteRules | undefined }>();

export async function admitAgentSessionLaunch(input: AgentSessionAdmission): Promise<AgentSessionPermit> {
  const { operationId, scope, permissionEndpoint, registryEnvironment, routeRules } = input;
  const { ownerId, projectKey, taskId, attemptId, windowId, generation } = membersOf(input.identity);
  const isWellFormed =
    [ownerId, projectKey, taskId, attemptId, operationId].every(isAgentToken) &&
    [windowId, generation].every((number) => isWholeNumber(number, 1)) &&
    scope instanceof DefaultResourceScope &&
    typeof permissionEndpoint?.assertCurrent === 'function';
  if (!isWellFormed) throw codedError('agent_session_admission_invalid');
  const identity = Object.freeze({ ...input.identity });
  const assertCurrent = (): void => {
    if (scope.signal.aborted) throw codedError('agent_session_admission_retired');
    input.assertCurrent();
    permissionEndpoint.assertCurrent();
  };
  assertCurrent();
  await input.assertOwned(identity);
  assertCurrent();
  if (registryEnvironment !== undefined && typeof registryEnvironment !== 'function')
    throw codedError(INVALID_REGISTRY);
  const modelRoute = structuredClone(input.modelRoute);
  if (modelRoute && !routeRules?.admits(modelRoute)) throw codedError('native_route_invalid');
  const permit = Object.freeze({
    identity,
    operationId,
    assertCurrent,
    ...(modelRoute && { modelRoute }),
    ...(registryEnvironment && { registryEnvironment }),
  });
  livePermits.set(permit, { routeRules });
  scope.own(() => livePermits.delete(permit));
  return permit;
}

export function assertAgentSessionPermit(permit: object): void {
  if (!livePermits.has(permit)) throw codedError('agent_session_admission_required');
  (permit as AgentSessionPermit).assertCurrent();
}

/** The variables that the registry of MCP servers has for the agent. None may stand in for one of the agent's own. */
export function agentSessionRegistryEnvironment(permit: AgentSessionPermit): Readonly<Record<string, string>> {
  assertAgentSessionPermit(permit);
  const variables = Object.entries(permit.registryEnvironment?.() ?? {}).map(([name, value]) => {
    const nameFits =
      isPluginNativeTerminalEnvName(name) &&
      name.length <= 128 &&
      (!RESERVED_NAME.test(name) || REGISTRY_NAME.test(name));
    if (!nameFits || typeof value !== 'string' || value === '' || value.includes('\0'))
      throw codedError(INVALID_REGISTRY);
    if (Buffer.byteLength(value) > PLUGIN_SECRET_SINK_LIMITS.secretBytes) throw codedError(INVALID_REGISTRY);
    return [name, value] as const;
  });
  if (variables.length > PLUGIN_SECRET_SINK_LIMITS.secrets) throw codedError('mcp_registry_runtime_credentials_limit');
  permit.assertCurrent();
  return Object.freeze(Object.fromEntries(variables));
}

export function prepareAgentSessionLaunch(input: {
  readonly permit: AgentSessionPermit;
  readonly operationId: string;
  readonly resolution: NativeProfile;
  readonly cwd: string | undefined;
  readonly env: Environment;
  readonly prepare: typeof prepareNativeLaunch;
}): PreparedNativeLaunch {
  const { permit, resolution, cwd, env } = input;
  if (permit.operationId !== input.operationId) throw codedError('agent_session_admission_required');
  assertAgentSessionPermit(permit);
  const { ok, surface, authority } = resolution;
  const isSessionProfile =
    ok &&
    surface === 'agent-session' &&
    authority?.sessionProtocol === PLUGIN_NATIVE_SESSION_PROTOCOL &&
    authority.launchEnvironment === 'interactive-user-profile' &&
    authority.workingDirectory === 'bound-root' &&
    authority.output.stdout === 'projected-data' &&
    authority.output.stderr === 'discard';
  if (!isSessionProfile || !cwd) throw codedError('agent_session_profile_refused');
  const routed = permit.modelRoute && livePermits.get(permit)?.routeRules?.environment(permit.modelRoute);
  const launch = input.prepare(
    {
      kind: 'signed',
      environment: 'user-profile',
      workingDirectory: 'caller',
      disabledHelpers: PLUGIN_NATIVE_INTERACTIVE_HELPERS,
    },
    cwd,
    () => ({ ...env, ...routed }),
  );
  permit.assertCurrent();
  return launch;
}
