/*
 * Builds the list of values to keep from two server table paths and hands it to a single copy
 * node, together with the paths whose value is set to null. Environment paths stand in both lists,
 * so the variable stays known while its value does not.
 */
import {
  COPY_BOUNDS,
  object,
  type PluginNativeProjector,
  type ProjectorPath,
} from '#core/shared/plugin-api/native/projectors/descriptor.ts';

/**
 * Both tables get the same members: 2 × 5 server members, 2 environment paths and 5 others give 17
 * kept paths.
 */
const SERVER_TABLES: readonly ProjectorPath[] = [['mcpServers'], ['projects', '*', 'mcpServers']];

/** Where the values stand that never leave the projector. */
export const CLAUDE_USER_CONFIG_ENVIRONMENT: readonly ProjectorPath[] = SERVER_TABLES.map((table) => [
  ...table,
  '*',
  'env',
  '*',
]);

/** The values of the Claude tool's user configuration that the host reads. */
export const CLAUDE_USER_CONFIG_KEEP: readonly ProjectorPath[] = [
  ['autoUpdates'],
  ['installMethod'],
  ...SERVER_TABLES.flatMap((table) =>
    [['type'], ['url'], ['httpUrl'], ['command'], ['args', '*']].map((member) => [...table, '*', ...member]),
  ),
  ...CLAUDE_USER_CONFIG_ENVIRONMENT,
  ...['allowedTools', 'enabledMcpjsonServers', 'disabledMcpjsonServers'].map((list) => ['projects', '*', list, '*']),
];

/** Of "~/.claude.json". */
export const CLAUDE_USER_CONFIG_PROJECTOR: PluginNativeProjector = {
  id: 'claude.user-config@1',
  format: 'json',
  protected: {},
  truncations: [],
  root: object([
    'config',
    [],
    {
      t: 'copy',
      keep: CLAUDE_USER_CONFIG_KEEP.map((leaf) => ({ leaf })),
      protect: CLAUDE_USER_CONFIG_ENVIRONMENT.map((path) => ({ path, set: null })),
      ...COPY_BOUNDS,
    },
  ]),
};
