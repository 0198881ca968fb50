import { automationContract, automationRecipe, projectRow } from '#core/main/plugin-host/config/automation/testing.ts';
import { descriptorRow, operationContract } from '#core/main/plugin-host/config/catalog/testing.ts';
import { gatewayDescriptor, gatewayProfiles } from '#core/main/plugin-host/integrations/machine-gateway/testing.ts';
import { bundledScript, commandsOf, writeConfigSample } from './package.ts';

const contracts = [
  operationContract(),
  operationContract({ id: 'remove-owned', params: { type: 'object', properties: {}, additionalProperties: false } }),
];
const row = (format: 'json' | 'toml' | 'yaml' | 'dotenv-compose', file: string, selector: readonly string[]) =>
  descriptorRow({ coordinate: `tool.${format}`, format, selector, relativeFile: ['.tool', file], contracts });

/** The files in the home folder's ".tool" that the sample changes, by the ids of its targets. */
export const TOOL_FILES = { json: 'settings.json', toml: 'config.toml', yaml: 'rules.yaml', env: '.env' };
/** In each project. */
export const TOOL_PROJECT_FILE = '.tool.json';

const TITLES = {
  add: 'Tool: Add entries',
  change: 'Tool: Change entries',
  retry: 'Tool: Change entries again',
  remove: 'Tool: Remove entries',
  open: 'Tool: Open settings',
  recover: 'Tool: Recover',
  look: 'Tool: Look at entries',
  // The same as the first two, each with a key of its own.
  fail: 'Tool: Fail to add',
  crash: 'Tool: Crash over a change',
  configure: 'Tool: Connect projects',
  inspect: 'Tool: Tell of the connection',
};

/**
 * A shipped package whose commands change four files of another tool, edit one and recover. It is also the gateway of
 * outside agents, and may tell the tool of it in each project.
 */
export async function bundleConfigTool(): Promise<string> {
  const profiles = gatewayProfiles(undefined, 'project');
  const gateway = gatewayDescriptor({}, profiles, 'tool');
  const project = projectRow(automationContract(gateway.source), {
    selector: ['mcp', 'vorn'],
    projectFile: [TOOL_PROJECT_FILE],
  });
  return writeConfigSample({
    targets: {
      json: row('json', TOOL_FILES.json, ['mcp', 'vorn']),
      toml: row('toml', TOOL_FILES.toml, ['mcp', 'vorn']),
      yaml: row('yaml', TOOL_FILES.yaml, ['mcp', 'vorn']),
      env: row('dotenv-compose', TOOL_FILES.env, ['VORN']),
      project,
    },
    automations: [automationRecipe({ project })],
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
