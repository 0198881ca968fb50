/** The sample as a package that the application ships. */
import { AGENT_SESSIONS_CONTRACT } from '#contracts/plugin-api/services/host-contracts.ts';
import type { PluginManifest } from '#contracts/plugin-api/packages/manifest.ts';
import { agentSessionOperations, agentSessionProfiles } from '#test/agents/operations.ts';
import { bundleSamplePlugin, type BundledSample } from '../bundle.ts';

export function bundleAgentPlugin(parent: string): Promise<BundledSample> {
  const { coordinate, contractDigest, operations } = AGENT_SESSIONS_CONTRACT;
  const declared = {
    dependencies: { hostServices: [{ id: 'agent-sessions', catalog: coordinate, contractDigest, operations }] },
    nativeOperations: agentSessionOperations(),
    nativeProfiles: agentSessionProfiles(),
  };
  return bundleSamplePlugin('agent', parent, declared as unknown as Partial<PluginManifest>);
}
