/*
 * Builds the registries of MCP servers and of skills on common ports and offers both over the
 * window channels. They also feed the plugin configuration as host sources, and the MCP registry
 * supplies credentials to sessions of the data plane. Provider plugins are looked up by coordinate
 * in the catalogue at the time of the call. Access is limited to builtin plugins with the
 * `agent-orchestration` right. Shutdown disposes of both registries.
 */
import { createMcpRegistryComposition, type McpRegistryComposition } from '../../../agents/mcp-registry/composition.ts';
import { bindMcpRegistryCredential } from '../../../agents/mcp-registry/credential-method.ts';
import { AGENT_REGISTRY_POLICY } from '../../../plugin-host/manager/agent-registry-policy.ts';
import {
  createSkillsRegistryComposition,
  type SkillsRegistryComposition,
} from '../../../agents/skills-registry/composition.ts';
import { createSkillsRegistryConfigSource } from '../../../agents/skills-registry/config-source.ts';
import { errorCode } from '../../../filesystem/file-errors.ts';
import {
  registerMcpRegistryIpc,
  registerSkillsRegistryIpc,
} from '../../../ipc/agents/register-agent-registries-ipc.ts';
import { confirmMcpSignIn } from '../../../ipc/agents/sign-in-question.ts';
import type { PluginDataPlane } from '../../../plugin-host/runtime/broker/data-plane.ts';
import type { HostFeature } from '../../feature.ts';
import type { PluginConfiguration } from '../compose-configuration.ts';
import type { PluginStorage } from '../compose-storage.ts';
import type { PluginHostServices } from '../feature.ts';

/** Sessions take the servers of an agent from here, by `mcp.runtime`. */
export interface AgentRegistries extends HostFeature {
  readonly mcp: McpRegistryComposition;
  readonly skills: SkillsRegistryComposition;
}

/** A plugin may learn why the registry refused, never what an error says. */
function failureCode(error: unknown): string | null {
  // Only codes that match the pattern as a whole get through. `mcp_registry_denied` is passed on,
  // while `ENOENT` gives null, as does `document_v2`, since digits are not allowed. A new code
  // must keep to this form to be seen by plugins.
  const code = errorCode(error);
  return code !== undefined && /^(?:mcp_registry|document)_[a-z_]+$/.test(code) ? code : null;
}

export function composeAgentRegistries(
  host: PluginHostServices,
  dataPlane: PluginDataPlane,
  { catalogue, ports: configuration }: PluginConfiguration,
  { draftSessions, secrets }: PluginStorage,
): AgentRegistries {
  const { manager, principals, contexts, channels, rooms, shell } = host;
  // A composition may bring registries of its own; otherwise the default policy applies. The same
  // value serves the providers and the configuration source below, which keeps them in agreement.
  const registries = manager.composition.registries ?? AGENT_REGISTRY_POLICY;
  // Both conditions are needed: a builtin plugin without the right is refused, and so is a plugin
  // that has the right but is not builtin.
  const assertProduct = (id: string): void => {
    if (!manager.isBuiltin(id) || !manager.allows(id, 'agent-orchestration')) throw principals.principalDenied();
  };
  // Null covers both cases, no coordinate configured and a coordinate that the catalogue does not
  // know.
  const providerOf = (coordinate: string | undefined): string | null =>
    coordinate === undefined ? null : (catalogue.descriptorForCoordinate(coordinate)?.pluginId ?? null);
  const common = {
    dataDirectory: host.userDataDirectory,
    contexts,
    authorize: principals.resolvePluginPrincipal,
    installation: (id: string) => manager.installationIdentity(id),
    assertProduct,
  };
  const confirm = confirmMcpSignIn(host.questions);
  const mcp = createMcpRegistryComposition({
    ...common,
    registries,
    secrets: host.secrets,
    provider: () => providerOf(registries.mcpProviderCoordinate),
    // The binding is looked up under the window's owner together with the plugin, so a draft
    // belongs to one plugin in one window.
    draftText: (page, pluginId, value) => secrets.bindingValue({ ownerId: host.windowOwnerId(page), pluginId }, value),
    async signIn(page, url, signal) {
      // Loaded at the first sign-in, so that starting the app does not pay for it. Later calls get
      // the module that is already loaded.
      const { signInToMcpServer } = await import('../../../agents/mcp-registry/sign-in/sign-in.ts');
      const ports = {
        fetch,
        openExternal: (address: string) => shell.openExternal(address),
        // The question runs in the context of the page that asked for the sign-in, because the
        // current context may be another one by the time it is put.
        confirm: (endpoint: string, until: AbortSignal) => contexts.run(page, () => confirm(endpoint, until)),
      };
      return await signInToMcpServer(url, ports, signal);
    },
  });
  const skills = createSkillsRegistryComposition({
    ...common,
    provider: () => providerOf(registries.skillsProviderCoordinate),
  });
  // The signal is taken from the page's resource scope and ties the registry's work for a page to
  // the life of that page.
  registerMcpRegistryIpc(channels, mcp, (page) => rooms.resourcesFor(page).scope.signal);
  registerSkillsRegistryIpc(channels, skills);
  configuration.bindHostSources([mcp.source, createSkillsRegistryConfigSource(() => skills.current(), registries)]);
  // Runs for a session and gives it bindings of its own. The checks and drafts go through that
  // session, while `mcp` is shared. Errors reach the plugin only through `failureCode`.
  dataPlane.join((session) => ({
    bind: bindMcpRegistryCredential({
      assertCurrent: () => session.assertCurrent(),
      registry: () => mcp,
      drafts: {
        wire: (...draft) => draftSessions.of(session).wire(...draft),
        release: (handle) => draftSessions.of(session).release(handle),
      },
      sender: session.page,
      principal: session.principal,
    }),
    failureCode,
  }));

  return {
    mcp,
    skills,
    provides: {
      mcpRuntimeView(page, pluginId, consumer) {
        // The same two conditions as in `assertProduct`, but a plugin that fails them gets null
        // here instead of an error.
        const isProduct = manager.isBuiltin(pluginId) && manager.allows(pluginId, 'agent-orchestration');
        return isProduct ? mcp.runtime(page, pluginId, consumer) : null;
      },
    },
    shutdown: {
      // If disposing of the first registry throws, the second is not reached, so `dispose` is
      // expected not to throw.
      lifecycle() {
        mcp.dispose();
        skills.dispose();
      },
    },
  };
}
