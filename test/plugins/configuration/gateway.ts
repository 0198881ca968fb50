/*
 * Bundles a sample package whose gateway profiles are made for projects and whose one config
 * target is a file in each project. The gateway descriptor comes first, because the target's
 * contract is made from its `source`, and the automation recipe is made from the target in turn.
 * `writeConfigSample` then writes all of it into a package folder.
 */
import { automationContract, automationRecipe, projectRow } from '#core/main/plugin-host/config/automation/testing.ts';
import { gatewayDescriptor, gatewayProfiles } from '#core/main/plugin-host/integrations/machine-gateway/testing.ts';
import { bundledScript, commandsOf, writeConfigSample } from './package.ts';

/** In each project. */
export const TOOL_PROJECT_FILE = '.tool.json';

/**
 * The keys become the commands `tool.configure` and `tool.inspect`, so they have to match the
 * names that main.ts registers.
 */
const TITLES = { configure: 'Tool: Connect projects', inspect: 'Tool: Tell of the connection' };

/** A shipped package that is the gateway of outside agents, and may tell a tool of it in each project. */
export async function bundleGatewayTool(): Promise<string> {
  const profiles = gatewayProfiles(undefined, 'project');
  const gateway = gatewayDescriptor({}, profiles, 'tool');
  const targets = {
    project: projectRow(automationContract(gateway.source), {
      selector: ['mcp', 'vorn'],
      projectFile: [TOOL_PROJECT_FILE],
    }),
  };
  return writeConfigSample({
    targets,
    automations: [automationRecipe(targets)],
    manifest: {
      capabilities: ['external-config', 'exec', 'service'],
      nativeProfiles: profiles,
      hostDescriptors: [
        { id: 'targets', entry: 'targets.json', schema: 'config-targets@1', codecId: 'codec' },
        { id: 'gateway', entry: 'gateway.json', schema: 'machine-gateway@1', codecId: 'codec' },
      ],
      ...commandsOf(TITLES),
    },
    files: { 'main.js': await bundledScript('main.ts'), 'gateway.json': JSON.stringify(gateway) },
  });
}
