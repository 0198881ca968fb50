/** Which declared operation of the plugin starts a session's tool, and what the session gives it. */
import { manifestProperty, manifestRows } from '#contracts/plugin-api/packages/manifest-reading.ts';
import { pluginNativeOperation } from '#contracts/plugin-api/native/operations/materialisation.ts';
import type { PluginNativeOperation } from '#contracts/plugin-api/native/operations/vocabulary.ts';
import type { AgentSessionBinding, AgentSessionCaller } from '../contract.ts';
import type { NativeSessionPorts, SessionLaunch } from './contract.ts';

/** Parameters that the host fills in where the operation declares them. */
export interface SessionLaunchParameters {
  /** The tool's own id of the session that goes on. */
  readonly resumeSession: string | null;
  /** The address of the session's tool gateway. */
  readonly gatewayUrl: string | null;
  /** The MCP servers that the person gave the tool, as JSON. */
  readonly mcpConfig: string | null;
}

export interface DeclaredSessionLaunch extends SessionLaunch {
  readonly operation: PluginNativeOperation;
  readonly profileId: string;
}

const GATEWAY_SLOT = 'gatewayToken';
const GATEWAY_BINDING = { secret: { key: 'vorn-session-gateway' } };

/** The tool's id is the provider's. Without a route it is the first operation that holds a session. */
export function sessionLaunchOf(
  ports: Pick<NativeSessionPorts, 'manifestFor' | 'nativeProfile' | 'routeLaunch'>,
  { providerId, route }: Pick<AgentSessionBinding, 'providerId' | 'route'>,
  { ownerId }: Pick<AgentSessionCaller, 'ownerId'>,
): DeclaredSessionLaunch {
  const manifest = ports.manifestFor(ownerId);
  const routed = route && ports.routeLaunch?.(providerId, route);
  if (route && !routed) throw new Error('native_route_unavailable');
  const rows = manifestRows(manifestProperty(manifestProperty(manifest, 'nativeOperations'), 'operations'));
  for (const { id, tool } of rows) {
    if (tool !== providerId || typeof id !== 'string' || (routed && routed.operationId !== id)) continue;
    const operation = pluginNativeOperation(manifest, providerId, id)?.operation;
    const profileId = operation?.profile;
    if (!operation || profileId === undefined) continue;
    if (ports.nativeProfile(ownerId, profileId).surface !== 'agent-session') continue;
    const { params = {}, bindings = {} } = routed ?? {};
    return { toolId: providerId, operationId: id, operation, profileId, params, bindings };
  }
  throw new Error('agent_session_operation_missing');
}

export function bindsGatewayToken({ operation }: Pick<DeclaredSessionLaunch, 'operation'>): boolean {
  return operation.bindings?.some(({ id }) => id === GATEWAY_SLOT) ?? false;
}

export function completedLaunch(launch: DeclaredSessionLaunch, parameters: SessionLaunchParameters): SessionLaunch {
  const { toolId, operationId, operation, params, bindings } = launch;
  const own = Object.entries(parameters).filter(
    ([name, value]) => value !== null && operation.params?.some((declared) => declared.name === name),
  );
  return {
    toolId,
    operationId,
    params: { ...params, ...Object.fromEntries(own) },
    bindings: bindsGatewayToken(launch) ? { ...bindings, [GATEWAY_SLOT]: GATEWAY_BINDING } : bindings,
  };
}
