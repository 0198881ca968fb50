import { join } from 'node:path';
import { build } from 'esbuild';
import { automationContract, automationRecipe, projectRow } from '#core/main/plugin-host/config/automation/testing.ts';
import { gatewayDescriptor, gatewayProfiles } from '#core/main/plugin-host/integrations/machine-gateway/testing.ts';
import { writeConfigSample } from './package.ts';

/** In each project. */
export const TOOL_PROJECT_FILE = '.tool.json';

const TITLES = { configure: 'Tool: Connect projects', inspect: 'Tool: Tell of the connection' };

/** A shipped package that is the gateway of outside agents, and may tell a tool of it in each project. */
export async function bundleGatewayTool(): Promise<string> {
  const { outputFiles } = await build({
    entryPoints: [join(import.meta.dirname, 'main.ts')],
    bundle: true,
    format: 'esm',
    write: false,
  });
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
      activationEvents: Object.keys(TITLES).map((name) => `onCommand:tool.${name}`),
      contributes: {
        commands: Object.entries(TITLES).map(([name, literal]) => ({
          id: `tool.${name}`,
          title: { literal },
          actionSlots: ['dialog'],
        })),
      },
    },
    files: { 'main.js': outputFiles[0]!.text, 'gateway.json': JSON.stringify(gateway) },
  });
}
