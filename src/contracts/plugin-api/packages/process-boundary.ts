/*
 * Checks a manifest's process isolation first and its private HTTP targets second, answering the
 * first issue or null. The targets are checked for shape and number, then for the capability they
 * need, then for repeats.
 */
import { isPluginPrivateHttpTarget, pluginPrivateHttpTargetIdentity } from '../http/origins.ts';
import { listOf } from '../workers/argument-primitives/shapes.ts';
import { pluginDeclaredCapabilities } from './capabilities.ts';
import { isRepeat } from './contributions/rows.ts';
import { manifestIssue, type PluginManifestIssue } from './manifest-issue.ts';
import { manifestProperty } from './manifest-reading.ts';

/** Whether a package runs in a process of its own, and which endpoints of private networks it may reach. */
export function pluginManifestProcessBoundaryIssue(
  manifest: unknown,
  maxPrivateHttpTargets: number,
): PluginManifestIssue | null {
  const isolation = manifestProperty(manifest, 'processIsolation');
  if (isolation !== undefined && isolation !== 'dedicated') return manifestIssue('manifestProcessIsolation');
  const targets = manifestProperty(manifest, 'privateHttp');
  if (targets === undefined) return null;
  // Narrows `targets` to a list of valid entries, which the steps below rely on. An empty list
  // passes.
  if (!listOf(isPluginPrivateHttpTarget, 0, maxPrivateHttpTargets)(targets))
    return manifestIssue('manifestPrivateHttp');
  // An empty list reaches nothing, so it needs no capability.
  if (targets.length > 0 && !pluginDeclaredCapabilities(manifest).includes('http')) {
    return manifestIssue('manifestPrivateHttpRequiresCapability');
  }
  // Repeats are found by identity, not by object, and the first repeated one is named in the
  // issue.
  const seen = new Set<string>();
  const target = targets.map(pluginPrivateHttpTargetIdentity).find((identity) => isRepeat(seen, identity));
  return target === undefined ? null : manifestIssue('manifestPrivateHttpDuplicate', { target });
}
