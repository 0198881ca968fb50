/*
 * Builds the one record under which the workbench's fixed rows and the given host actions stand in
 * the registry. The actions are checked together, and a single unsound one throws before a record
 * exists. The record's `invoke` rejects whatever it is asked.
 */
import {
  HOST_AGENT_CONTRIBUTION_GENERATION,
  HOST_AGENT_CONTRIBUTIONS,
  RESERVED_AGENT_CONTRIBUTION_OWNER,
} from '#contracts/plugin-api/agents/host-contributions.ts';
import { AgentContributionError, type AgentContributionDescriptor, type AgentContributionOwner } from './contract.ts';

/** The workbench's own contributions and the host's actions. They answer to an admitted attempt, and to no direct call. */
export function createTrustedHostActionOwner(actions: readonly AgentContributionDescriptor[]): AgentContributionOwner {
  const rows = [...HOST_AGENT_CONTRIBUTIONS, ...actions];
  const descriptors = new Map<string, AgentContributionDescriptor>(rows.map((row) => [row.canonicalId, row]));
  // Dependencies are looked up among all rows, so one host action may rest on another or on a
  // fixed row.
  const isSound = actions.every(
    ({ pluginId, kind, canonicalId, actionDefinition, dependencyGenerations = [] }) =>
      pluginId === RESERVED_AGENT_CONTRIBUTION_OWNER &&
      kind === 'agent.action@1' &&
      actionDefinition?.id === canonicalId &&
      dependencyGenerations.every((dependency) => descriptors.has(dependency.canonicalId)),
  );
  // The map keeps one row per id. An action that repeats the id of a fixed row leaves it one
  // smaller than `rows`, and the catalogue is refused.
  if (!isSound || descriptors.size < rows.length) throw new Error('host_action_catalogue_invalid');
  return {
    pluginId: RESERVED_AGENT_CONTRIBUTION_OWNER,
    generation: HOST_AGENT_CONTRIBUTION_GENERATION,
    declared: false,
    descriptors,
    calls: new Set(),
    admissionOpen: true,
    revoked: false,
    supersededByLive: null,
    async invoke() {
      throw new AgentContributionError(
        'agent_contribution_host_only',
        'Host contributions require an admitted task attempt',
      );
    },
  };
}
