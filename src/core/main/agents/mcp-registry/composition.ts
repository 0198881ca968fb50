/** The MCP servers of this machine and its projects, for whoever edits, publishes or runs them. */
import type { RegistryScope } from '#contracts/shared/agent-registries/names.ts';
import type { RegistryAnswer } from '#contracts/shared/channels/agents/registries.ts';
import type { PluginPrincipal } from '#contracts/shared/channels/principal.ts';
import type { Page } from '#contracts/shared/shell/index.ts';
import type { ConfigHostSourceProvider } from '../../plugin-host/config/catalog/contract.ts';
import type { SecretsStore } from '../../settings/secrets/secrets-store.ts';
import { captureRegistryCaller, type RegistryCallerPorts } from '../registries/caller.ts';
import { RegistryStores } from '../registries/documents.ts';
import type { AgentRegistryPolicy } from '../../plugin-host/manager/agent-registry-policy.ts';
import { createMcpRegistryConfigSource } from './config-source.ts';
import type { McpCredentialValue } from './credential-method.ts';
import { McpCredentials } from './credentials.ts';
import { MCP_REGISTRY } from './documents.ts';
import { McpRegistryOwner } from './owner.ts';
import { isMcpRegistryRuntimeAgent, projectMcpRegistry, type McpRegistryProjection } from './runtime.ts';

/**
 * `contexts` and `assertProduct`, used below, come from `RegistryCallerPorts`.
 */
export interface McpRegistryPorts extends RegistryCallerPorts {
  readonly dataDirectory: string;
  readonly registries: AgentRegistryPolicy;
  readonly secrets: Pick<SecretsStore, 'get' | 'set' | 'delete' | 'storedEntries'>;
  /** Throws for a principal that can't use plugins' channels. */
  readonly authorize: (page: Page, principal: PluginPrincipal) => string;
  /** The plugin whose configuration targets get the servers. */
  readonly provider: () => string | null;
  /** The text that a draft stands for. */
  readonly draftText: (page: Page, pluginId: string, value: Exclude<McpCredentialValue, { clear: true }>) => string;
  readonly signIn: (page: Page, url: string, signal: AbortSignal) => Promise<string>;
}

/**
 * `capture` and `credential` act for a principal and authorize it; `source` and `runtime` serve
 * the host itself, which has a plugin's id but no principal.
 */
export interface McpRegistryComposition {
  capture(page: Page, principal: PluginPrincipal): McpRegistryOwner;
  readonly source: ConfigHostSourceProvider;
  /** The servers for an agent that the host starts for a plugin. Null when that plugin or agent gets none. */
  runtime(page: Page, pluginId: string, agent: string): McpRegistryProjection | null;
  credential(
    page: Page,
    principal: PluginPrincipal,
    scope: RegistryScope,
    expected: string | null,
    id: string,
    name: string,
    value: McpCredentialValue,
    options: { readonly assertCurrent: () => void; readonly signal: AbortSignal },
  ): Promise<RegistryAnswer>;
  dispose(): void;
}

/**
 * Owners are made anew for each call, while the one `RegistryStores` here is shared by them all.
 */
export function createMcpRegistryComposition(ports: McpRegistryPorts): McpRegistryComposition {
  const { contexts, secrets, authorize, assertProduct } = ports;
  const stores = new RegistryStores(ports.dataDirectory, MCP_REGISTRY);

  // Every way into the registry ends here. They differ in `assertCaller`, the check that the
  // captured caller uses to tell whether it may still act.
  function ownerFor(page: Page, pluginId: string, assertCaller: () => void): McpRegistryOwner {
    const caller = captureRegistryCaller(ports, page, pluginId, 'mcp_registry_stale', assertCaller);
    return new McpRegistryOwner({
      caller,
      place(scope) {
        // The same key picks the document and the prefix of its secrets, so both must come from
        // this one value. Null means the machine's.
        const projectKey = scope === 'machine' ? null : caller.projectKey;
        return { store: stores.of(scope, projectKey), credentials: new McpCredentials(secrets, projectKey) };
      },
      signIn: (url, signal) => ports.signIn(page, url, signal),
    });
  }
  function capture(page: Page, principal: PluginPrincipal): McpRegistryOwner {
    const pluginId = authorize(page, principal);
    // Authorized at once, so a principal without the right gets no owner at all, and again in each
    // later check, where the plugin's id is worked out afresh instead of being reused.
    return ownerFor(page, pluginId, () => {
      assertProduct(authorize(page, principal));
    });
  }
  // Page and provider are looked up at each call, as the config source outlives any one of them.
  // Without a sending page or a provider there is no owner, and the source answers null.
  function current(): McpRegistryOwner | null {
    const page = contexts.sender();
    const provider = ports.provider();
    return page && provider !== null ? ownerFor(page, provider, () => assertProduct(provider)) : null;
  }

  return {
    capture,
    source: createMcpRegistryConfigSource(current, ports.registries),
    runtime(page, pluginId, agent) {
      // Tested before an owner is made, so an agent that gets no servers costs no capture of the
      // caller.
      if (!isMcpRegistryRuntimeAgent(agent)) return null;
      return projectMcpRegistry(
        ownerFor(page, pluginId, () => assertProduct(pluginId)),
        agent,
      );
    },
    // Capturing comes first, so the principal is authorized and an aborted call stopped before the
    // draft's text is read. A clear becomes a null text, which `McpCredentials.put` treats as a
    // deletion. `authorize` runs a second time because the owner that `capture` returns doesn't
    // hand out the plugin's id here.
    async credential(page, principal, scope, expected, id, name, value, { assertCurrent, signal }) {
      const owner = capture(page, principal);
      signal.throwIfAborted();
      const text = 'clear' in value ? null : ports.draftText(page, authorize(page, principal), value);
      return await owner.credential(scope, expected, id, name, text, assertCurrent);
    },
    dispose: () => stores.clear(),
  };
}
