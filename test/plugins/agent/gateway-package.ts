/** What makes the sample the one package through which outside agents reach the IDE, and a tool's files can be changed. */
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import {
  PLUGIN_CONFIG_MATERIALIZE_OPERATION,
  PLUGIN_CONFIG_PLANNER_OPERATION,
  PLUGIN_CONFIG_PRODUCT_PARSER_OPERATION,
} from '#contracts/plugin-api/configuration/product-tasks.ts';
import type { PluginNativeProfile } from '#contracts/plugin-api/native/profile-vocabulary.ts';
import { descriptorRow, operationContract } from '#core/main/plugin-host/config/catalog/testing.ts';
import { MACHINE_GATEWAY_SCHEMA } from '#core/main/plugin-host/integrations/machine-gateway/descriptor.ts';
import { gatewayDescriptor, gatewayProfiles } from '#core/main/plugin-host/integrations/machine-gateway/testing.ts';

const ID = 'sample.agents';
/**
 * The profile and the manifest's setting both use this key; if they differed, the profile would
 * name a setting that the manifest does not declare.
 */
const PORT_SETTING = 'gatewayPort';

/**
 * The const assertion keeps 'host-source' and true as literal types instead of widening them to
 * string and boolean.
 */
const hostSource = (id: string, compatibility: string, source: string) =>
  ({ id, kind: 'host-source', required: true, compatibility, source }) as const;
/**
 * Parameters other than those listed do not fit the schema. The cast to never lets the plain
 * object stand wherever the contract expects its own schema type.
 */
const parameters = (properties: object) => ({ type: 'object', properties, additionalProperties: false }) as never;

/** By the id under which the sample declares each: the file, and the folder, of a made-up agent. */
const TARGETS = {
  mcp: descriptorRow({
    coordinate: 'agent.mcp.claude',
    selector: ['mcpServers', 'web'],
    relativeFile: ['.sample-agent', 'settings.json'],
    contracts: [
      operationContract({
        params: parameters({ scope: { type: 'string' }, serverId: { type: 'string' } }),
        bindings: [hostSource('registry', 'mcp-registry:entry:v1', 'mcp-registry')],
      }),
    ],
  }),
  skills: descriptorRow({
    coordinate: 'agent.skills.claude',
    relativeFile: ['.sample-agent', 'skills'],
    adapter: { id: 'json.skills', selector: null, ownership: 'owned-directory' },
    contracts: [
      operationContract({
        params: parameters({ scope: { type: 'string' }, skillIds: { type: 'array', items: { type: 'string' } } }),
        bindings: [hostSource('skills', 'skills-registry:folder:v1', 'skills-registry')],
      }),
    ],
  }),
};

/**
 * The port is fixed but can be set by the user, from 1024 to 65535. Pass the same number here and
 * to GATEWAY_MANIFEST.settings, so that the profile and the setting start from one default.
 */
export function gatewayProfilesOf(port: number): readonly PluginNativeProfile[] {
  return gatewayProfiles({ mode: 'fixed', port, configured: { setting: PORT_SETTING, min: 1024, max: 65_535 } }, 'mcp');
}

/**
 * The targets are derived from the same rows that writeGatewayDescriptors puts into targets.json,
 * so digests and operations in both agree. Changing a row in TARGETS changes both; copying a
 * digest in by hand would break that tie. The keys of TARGETS become the ids, here 'mcp' and
 * 'skills'.
 */
export const GATEWAY_MANIFEST = {
  configTargets: Object.entries(TARGETS).map(([id, { entry }]) => ({
    id,
    catalog: entry.coordinate,
    contractDigest: entry.contractDigest,
    operations: entry.operations,
    required: false,
  })),
  // A function, because the default port is known only to the caller.
  settings: (port: number) => [
    { key: PORT_SETTING, type: 'number', default: port, scope: 'machine', title: { literal: 'Port of the gateway' } },
  ],
  members: {
    sidecars: [{ id: 'machine-gateway', entry: 'sidecars/gateway.mjs', transport: 'loopback-http' }],
    hostCodecs: [
      {
        id: 'codec',
        entry: 'codec.mjs',
        operations: [
          PLUGIN_CONFIG_PRODUCT_PARSER_OPERATION,
          PLUGIN_CONFIG_PLANNER_OPERATION,
          PLUGIN_CONFIG_MATERIALIZE_OPERATION,
        ],
      },
    ],
    hostDescriptors: [
      { id: 'targets', entry: 'targets.json', schema: 'config-targets@1', codecId: 'codec' },
      { id: 'gateway', entry: 'gateway.json', schema: MACHINE_GATEWAY_SCHEMA, codecId: 'codec' },
    ],
  },
};

/** The documents that the manifest names. */
export function writeGatewayDescriptors(folder: string, profiles: readonly PluginNativeProfile[]): void {
  // Only the rows are written, without the ids 'mcp' and 'skills', which stand in the manifest
  // alone; the catalog coordinate links the two.
  const targets = { generation: 1, rows: Object.values(TARGETS), automations: [] };
  // This file name and the next must match the entries under hostDescriptors, and the folder must
  // exist already, since writeFileSync does not create it.
  writeFileSync(join(folder, 'targets.json'), JSON.stringify(targets));
  writeFileSync(join(folder, 'gateway.json'), JSON.stringify(gatewayDescriptor({}, profiles, ID)));
}
