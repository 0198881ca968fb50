/** The sample as a package that the application ships. */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { AGENT_SESSIONS_CONTRACT } from '#contracts/plugin-api/services/host-contracts.ts';
import type { PluginManifest } from '#contracts/plugin-api/packages/manifest.ts';
import { agentSessionOperations, agentSessionProfiles } from '#test/agents/operations.ts';
import { bundleSamplePlugin, type BundledSample } from '../bundle.ts';
import { SIGNING, terminalProfile } from '../terminal-tool.ts';
import { GATEWAY_MANIFEST, gatewayProfilesOf, writeGatewayDescriptors } from './gateway-package.ts';

/** Those of its sessions, and one that leaves a file where its terminal runs. */
function nativeOperations(): PluginManifest['nativeOperations'] {
  // The signing tool and its operation are added as a pair to the two lists of the agent sessions.
  const { tools, operations } = agentSessionOperations();
  return { tools: [...tools, SIGNING.tool], operations: [...operations, SIGNING.operation] };
}

/** Outside agents reach it on `gatewayPort`, once somebody starts the gateway. */
export async function bundleAgentPlugin(parent: string, gatewayPort = 41_737): Promise<BundledSample> {
  // The dependency names the contract by coordinate and digest and asks for all of its operations,
  // taken from the same constant so that they can't drift apart.
  const { coordinate, contractDigest, operations } = AGENT_SESSIONS_CONTRACT;
  // Made once and used twice, in the manifest and for the descriptors, so both speak of the same
  // profiles. The settings get the same port.
  const gatewayProfiles = gatewayProfilesOf(gatewayPort);
  const { configTargets, settings, members } = GATEWAY_MANIFEST;
  // Of `plugin.json` just the contributions are taken here, and its settings are replaced by those
  // for this port.
  const { contributes } = JSON.parse(readFileSync(join(import.meta.dirname, 'plugin.json'), 'utf8')) as PluginManifest;
  const declared = {
    ...members,
    contributes: { ...contributes, settings: settings(gatewayPort) },
    dependencies: {
      hostServices: [{ id: 'agent-sessions', catalog: coordinate, contractDigest, operations }],
      configTargets,
    },
    nativeOperations: nativeOperations(),
    nativeProfiles: [...agentSessionProfiles(), terminalProfile(), ...gatewayProfiles],
  };
  const sample = await bundleSamplePlugin('agent', parent, declared as unknown as Partial<PluginManifest>);
  // Must come after the bundling, which makes the folder that the descriptors are written to.
  writeGatewayDescriptors(sample.folder, gatewayProfiles);
  return sample;
}
