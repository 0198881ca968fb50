/** The rules of what a plugin reaches outside itself, and of how its declarations refer to each other. */
import { validateActivationEvents } from '../../activation/reachability.ts';
import { pluginAgentContributionsIssue, pluginAgentRequirementsIssue } from '../../agents/declarations.ts';
import { isPluginAgentTaskAccess } from '../../agents/tasks/consent.ts';
import { pluginPermissionScopesIssue, pluginSecretDeclarationGraphIssue } from '../../http/scopes.ts';
import { pluginBackgroundTaskContributionIssue } from '../../schedules/tasks.ts';
import { pluginSecretSlotsIssue } from '../../secrets/slots.ts';
import { pluginServicesIssue } from '../../services/declarations.ts';
import { validateDependencies } from '../dependencies/block.ts';
import { MAX_PLUGIN_PRIVATE_HTTP_TARGETS } from '../limits.ts';
import { manifestIssue } from '../manifest-issue.ts';
import { pluginManifestProcessBoundaryIssue } from '../process-boundary.ts';
import { ruleOf, type PluginManifestRule } from './rule.ts';

export const processBoundaryRule: PluginManifestRule = {
  // The limit on private targets is passed in from here, so the check itself does not fix the
  // number.
  issue: (manifest) => pluginManifestProcessBoundaryIssue(manifest, MAX_PLUGIN_PRIVATE_HTTP_TARGETS),
};

export const secretsAndOriginsRule: PluginManifestRule = {
  // The order matters: slots and scopes are each checked by themselves before the last check,
  // which takes the whole manifest to relate them. The scopes also need the capabilities, since a
  // large download is refused without the files capability.
  issue: (manifest) =>
    pluginSecretSlotsIssue(manifest['secretSlots']) ??
    pluginPermissionScopesIssue(manifest['permissionScopes'], manifest['capabilities']) ??
    pluginSecretDeclarationGraphIssue(manifest),
};

export const servicesRule: PluginManifestRule = {
  issue: ({ services }) => pluginServicesIssue(services),
};

/**
 * The validator is used directly, so its parameters must stay compatible with the manifest and
 * context that a rule is given.
 */
export const dependenciesRule: PluginManifestRule = {
  issue: validateDependencies,
};

/**
 * ruleOf reads this kind from under contributes and passes it as the first argument, with the
 * manifest and the context after it.
 */
export const backgroundTasksRule = ruleOf('backgroundTasks', pluginBackgroundTaskContributionIssue);

export const agentContributionsRule = ruleOf('agentContributions', pluginAgentContributionsIssue);

export const agentRequirementsRule = ruleOf('agentRequirements', pluginAgentRequirementsIssue);

/**
 * The rule is asked for every manifest, so undefined has to pass here; a plugin that declares no
 * task access is valid.
 */
export const agentTaskAccessRule = ruleOf('agentTaskAccess', (access) =>
  access === undefined || isPluginAgentTaskAccess(access) ? null : manifestIssue('agentTaskAccess'),
);

/**
 * This one stands last in the table because events are compared with what the other blocks
 * declare, such as commands, panels and schedules.
 */
export const activationRule: PluginManifestRule = { issue: validateActivationEvents };
