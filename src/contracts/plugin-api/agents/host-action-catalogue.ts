/** The actions that the product itself offers to agents, as the host hands them to a window. */
import { validateAgentActionDefinition, type AgentActionDefinition } from '../../shared/ai-tasks/actions.ts';
import { isContributionId, isPluginId, PLUGIN_MANIFEST_MAX_BYTES } from '../contracts/identity.ts';
import { isLocalizedText } from '../contracts/localized-text.ts';
import { isRecord } from '../workers/argument-primitives/primitives.ts';
import {
  distinct,
  having,
  listOf,
  oneOf,
  optional,
  shape,
  text,
  wholeNumber,
  type Test,
  type Tested,
} from '../workers/argument-primitives/shapes.ts';
import { isPluginAgentActionConfig, type PluginAgentActionConfig } from './configs.ts';
import { RESERVED_AGENT_CONTRIBUTION_OWNER as OWNER } from './host-contributions.ts';
import { isPluginAgentContributionId } from './references.ts';

export const HOST_ACTION_CATALOGUE_FORMAT = 'vorn.host-action-catalogue@1';
const MAX_HOST_ACTIONS = 256;
const MAX_DEPENDENCIES = 160;
const MAX_COMMANDS = 32;

/**
 * The owner passed along is the reserved 'builtin', so each definition is checked as one of the
 * workbench's own and not as a plugin's.
 */
const isDefinition: Test<AgentActionDefinition> = (value) => validateAgentActionDefinition(value, OWNER);

/** Beside what a plugin's action has, the workbench's commands that the action serves. */
export type HostActionConfig = PluginAgentActionConfig & { readonly commands?: readonly string[] };

/**
 * The member may be missing, but a list that is there names 1 to 32 different commands; an empty
 * list or a repeated command is refused.
 */
const areCommands = optional(distinct(listOf(text(1, 128), 1, MAX_COMMANDS)));
/**
 * `commands` is taken off first and tested by itself, so the check for plugins' configs gets only
 * what such a config may hold. A new member that only host actions have must be split off here in
 * the same way.
 */
const isHostActionConfig: Test<HostActionConfig> = (value): value is HostActionConfig => {
  if (!isRecord(value)) return false;
  const { commands, ...config } = value;
  return areCommands(commands) && isPluginAgentActionConfig(config);
};

/**
 * The shape tests each member alone; the function after it ties the names together. With the local
 * id 'ide-tools', both `canonicalId` and the id of the definition must be 'builtin/ide-tools'.
 */
const isHostAction = having(
  shape({
    canonicalId: isPluginAgentContributionId,
    pluginId: oneOf(OWNER),
    localId: isContributionId,
    kind: oneOf('agent.action@1'),
    generation: wholeNumber(),
    title: isLocalizedText,
    tier: oneOf('product'),
    config: optional(isHostActionConfig),
    actionDefinition: isDefinition,
    dependencyGenerations: listOf(
      shape({ canonicalId: isPluginAgentContributionId, pluginId: oneOf(OWNER), generation: wholeNumber() }),
      0,
      MAX_DEPENDENCIES,
    ),
  }),
  ({ canonicalId, localId, actionDefinition }) =>
    canonicalId === `${OWNER}/${localId}` && actionDefinition.id === canonicalId,
);
export type HostAction = Tested<typeof isHostAction>;

const isCatalogue = shape({
  format: oneOf(HOST_ACTION_CATALOGUE_FORMAT),
  provider: isPluginId,
  actions: listOf(isHostAction, 1, MAX_HOST_ACTIONS),
});
export type HostActionCatalogue = Tested<typeof isCatalogue>;

/** Throws for any other text. */
export function parseTrustedHostActionCatalogue(text: unknown): HostActionCatalogue {
  // Text over the limit is never parsed. It becomes null, as does a value that is no string, and
  // so ends in the same error as a catalogue of the wrong form. Text that is not JSON throws the
  // SyntaxError of `JSON.parse` instead.
  const fits = typeof text === 'string' && text.length <= PLUGIN_MANIFEST_MAX_BYTES;
  const catalogue: unknown = fits ? JSON.parse(text) : null;
  if (!isCatalogue(catalogue)) throw new Error('host_action_catalogue_invalid');
  return catalogue;
}
