import { descriptorRow, operationContract } from '#core/main/plugin-host/config/catalog/testing.ts';
import { bundledScript, commandsOf, writeConfigSample } from './package.ts';

const contracts = [
  operationContract(),
  operationContract({ id: 'remove-owned', params: { type: 'object', properties: {}, additionalProperties: false } }),
];
const row = (format: 'json' | 'toml' | 'yaml' | 'dotenv-compose', file: string, selector: readonly string[]) =>
  descriptorRow({ coordinate: `tool.${format}`, format, selector, relativeFile: ['.tool', file], contracts });

/** The files in the home folder's ".tool" that the sample changes, by the ids of its targets. */
export const TOOL_FILES = { json: 'settings.json', toml: 'config.toml', yaml: 'rules.yaml', env: '.env' };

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
};

/** A shipped package whose commands change four files of another tool, edit one and recover. */
export async function bundleConfigTool(): Promise<string> {
  return writeConfigSample({
    targets: {
      json: row('json', TOOL_FILES.json, ['mcp', 'vorn']),
      toml: row('toml', TOOL_FILES.toml, ['mcp', 'vorn']),
      yaml: row('yaml', TOOL_FILES.yaml, ['mcp', 'vorn']),
      env: row('dotenv-compose', TOOL_FILES.env, ['VORN']),
    },
    manifest: commandsOf(TITLES),
    files: { 'main.js': await bundledScript('main.ts') },
  });
}
