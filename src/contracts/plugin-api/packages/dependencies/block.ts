/** The manifest's "dependencies": what a plugin needs of the product outside its own package. */
import { pluginProvidedServiceNames } from '../../services/declarations.ts';
import { isRecord } from '../../workers/argument-primitives/primitives.ts';
import { pluginDeclaredCapabilities } from '../capabilities.ts';
import { manifestIssue, unknownFieldIssue, type PluginManifestIssue } from '../manifest-issue.ts';
import { manifestProperty } from '../manifest-reading.ts';
import {
  pluginConfigAutomationsIssue,
  pluginConfigTargets,
  pluginConfigTargetsIssue,
  type PluginConfigAutomation,
  type PluginConfigTarget,
} from './configuration.ts';
import {
  pluginHostServiceDependencyIssue,
  type PluginHostServiceContext,
  type PluginHostServiceDeclaration,
} from './host-services.ts';

/**
 * Admits the block by running one check for each of its three lists and returning the first issue
 * found. The lists are not independent: automations point at config targets, and host services are
 * held against a context drawn from the whole manifest. That is why the manifest is passed in
 * rather than the block alone.
 */
export const PLUGIN_DEPENDENCY_FIELDS = Object.freeze(['configTargets', 'configAutomations', 'hostServices']);

export interface PluginDependencies {
  readonly configTargets?: readonly PluginConfigTarget[];
  readonly configAutomations?: readonly PluginConfigAutomation[];
  readonly hostServices?: readonly PluginHostServiceDeclaration[];
}

/** What the rows of "hostServices" are held against. Whoever checks a row again takes it from here. */
export function pluginHostServiceContext(manifest: unknown): PluginHostServiceContext {
  // Built with tolerant readers, so it can be made from a manifest that has not been checked.
  // Config targets are reduced to their ids, and a row whose id is not a string adds none.
  return {
    capabilities: pluginDeclaredCapabilities(manifest),
    configTargets: pluginConfigTargets(manifest).map(({ id }) => id),
    services: pluginProvidedServiceNames(manifest),
  };
}

export function validateDependencies(manifest: unknown): PluginManifestIssue | null {
  const block = manifestProperty(manifest, 'dependencies');
  if (block === undefined) return null;
  if (!isRecord(block)) return manifestIssue('dependenciesObject');
  const { configTargets, configAutomations, hostServices } = block;
  // Targets come before automations, whose check takes the target ids from the raw list without
  // judging those rows itself. Host services come last, when the targets in their context have
  // already passed.
  return (
    unknownFieldIssue(block, PLUGIN_DEPENDENCY_FIELDS, 'dependencies') ??
    pluginConfigTargetsIssue(configTargets) ??
    pluginConfigAutomationsIssue(configAutomations, configTargets) ??
    pluginHostServiceDependencyIssue(hostServices, pluginHostServiceContext(manifest))
  );
}
