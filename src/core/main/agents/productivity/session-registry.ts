/*
 * Works out which MCP servers a session gets, and hands them over as environment variables, as a
 * thread setting or as a JSON text. The three ports share one projection for each binding object,
 * made by whichever port needs it first. Later calls reuse it, but ask it again whether it is
 * still current.
 */
import { isRecord } from '#contracts/shared/records/members.ts';
import type { McpRegistryProjection } from '../mcp-registry/runtime.ts';
import type { AgentSessionBinding } from '../sessions/contract.ts';
import { resolveAgentStructuredSessionProfile } from '../sessions/providers/admission/profiles.ts';
import type { CapturedSessionCaller } from '../sessions/service/contract.ts';
import type { NativeSessionPorts } from '../sessions/transport/contract.ts';

export interface SessionRegistryPorts {
  readonly captureCaller: (binding: AgentSessionBinding) => CapturedSessionCaller;
  readonly enabled: (caller: CapturedSessionCaller) => boolean;
  /** Null for an agent that takes none. */
  readonly runtime: (caller: CapturedSessionCaller, agent: string) => object | null;
}

type RegistryPorts = Pick<NativeSessionPorts, 'registryEnvironment' | 'threadConfiguration' | 'serverConfiguration'>;

/** Gives each session the MCP servers that the person registered for its tool, as they are when it starts. */
export function sessionRegistryPorts(ports: SessionRegistryPorts): Required<RegistryPorts> {
  // The object around `value` lets a null result be remembered too; a bare null would be worked
  // out again at each call. The weak keys let an entry go together with its binding.
  const projections = new WeakMap<AgentSessionBinding, { readonly value: McpRegistryProjection | null }>();

  function project(binding: AgentSessionBinding): McpRegistryProjection | null {
    const caller = ports.captureCaller(binding);
    caller.signal.throwIfAborted();
    const { providerId, transportVersion } = binding;
    const { profile } = resolveAgentStructuredSessionProfile(providerId, transportVersion);
    // A switched-off registry, an unknown profile and a profile without this capability all end as
    // null, before the runtime is asked.
    if (!ports.enabled(caller) || !profile?.capabilities.mcpServerProjection) return null;
    const projection = ports.runtime(caller, providerId) as McpRegistryProjection | null;
    // Asked after the runtime has answered, so a caller that lapsed meanwhile gets no projection.
    caller.assertCurrent();
    // A projection without servers counts as none, so its environment isn't handed over either.
    return projection && Object.keys(projection.servers).length > 0 ? projection : null;
  }
  function registry(binding: AgentSessionBinding): McpRegistryProjection | null {
    // If `project` throws, nothing is stored, and the next call tries again.
    const known = projections.get(binding) ?? { value: project(binding) };
    projections.set(binding, known);
    known.value?.assertCurrent();
    return known.value;
  }
  /** Codex takes them with the thread, and Claude on its command line. */
  const serversFor = (binding: AgentSessionBinding, tool: string): Readonly<Record<string, unknown>> | undefined => {
    // The tool is compared first, so a port meant for another tool returns without making a
    // projection.
    const servers = binding.providerId === tool ? registry(binding)?.servers : undefined;
    return isRecord(servers) ? servers : undefined;
  };
  return {
    // The environment is made anew at each call; only the projection behind it is kept.
    registryEnvironment: (binding) => registry(binding)?.materializeEnvironment() ?? {},
    threadConfiguration(binding) {
      const servers = serversFor(binding, 'codex');
      return servers && { mcp_servers: servers };
    },
    serverConfiguration(binding) {
      const servers = serversFor(binding, 'claude');
      return servers ? JSON.stringify({ mcpServers: servers }) : null;
    },
  };
}
