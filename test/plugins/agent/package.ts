/** The sample as a package that the application ships. */
import { AGENT_SESSIONS_CONTRACT } from '#contracts/plugin-api/services/host-contracts.ts';
import type { PluginNativeProfile } from '#contracts/plugin-api/native/profile-vocabulary.ts';
import { sampleNativeProfile } from '#contracts/plugin-api/native/testing.ts';
import type { PluginManifest } from '#contracts/plugin-api/packages/manifest.ts';
import { agentSessionOperations, agentSessionProfiles } from '#test/agents/operations.ts';
import { bundleSamplePlugin, type BundledSample } from '../bundle.ts';

/** For the terminals in agents' copies of the project. */
function terminalProfile(): PluginNativeProfile {
  const platform = process.platform as PluginNativeProfile['platform'];
  const streams = { stdout: 'visible-terminal', stderr: 'visible-terminal' } as const;
  return sampleNativeProfile(
    { id: 'terminal.launch', surface: 'terminal', platform },
    { workingDirectory: 'interactive-profile', output: streams },
  );
}

export function bundleAgentPlugin(parent: string): Promise<BundledSample> {
  const { coordinate, contractDigest, operations } = AGENT_SESSIONS_CONTRACT;
  const declared = {
    dependencies: { hostServices: [{ id: 'agent-sessions', catalog: coordinate, contractDigest, operations }] },
    nativeOperations: agentSessionOperations(),
    nativeProfiles: [...agentSessionProfiles(), terminalProfile()],
  };
  return bundleSamplePlugin('agent', parent, declared as unknown as Partial<PluginManifest>);
}
