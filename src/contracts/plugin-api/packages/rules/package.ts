/** The rules of what a package is called, what it is made of and what it asks for. */
import { isLocalizedText } from '../../contracts/localized-text.ts';
import { isRecord } from '../../workers/argument-primitives/primitives.ts';
import { distinct, listOf, optional } from '../../workers/argument-primitives/shapes.ts';
import {
  pluginFeatureEntriesIssue,
  pluginManifestAssetsIssue,
  pluginWorkerEntriesIssue,
  type BuildResourceTest,
} from '../artifacts/entries.ts';
import { pluginHostCodecsIssue, pluginHostDescriptorsIssue } from '../artifacts/host-modules.ts';
import { isPackageArtifactPath } from '../artifacts/inventory.ts';
import { PLUGIN_CAPABILITIES, pluginCapabilityDeclarationsValid } from '../capabilities.ts';
import { pluginSchemaDeclarationIssue } from '../data-schema.ts';
import { pluginEnginesIssue } from '../engines.ts';
import { MAX_PLUGIN_BUILD_PATHS, MAX_PLUGIN_HOME_PATHS } from '../limits.ts';
import { manifestIssue, unknownFieldIssue } from '../manifest-issue.ts';
import { isPluginReadPath, pluginWritePathEntry } from '../paths.ts';
import type { PluginManifestOptions, PluginManifestRule } from './rule.ts';

export const namesRule: PluginManifestRule = {
  issue(manifest) {
    // The name is always tested, so a manifest without one is refused. The other two count as
    // given unless they are undefined: with group null and no description the list is name, group,
    // and the null is tested too.
    const given = ['name', ...['description', 'group'].filter((field) => manifest[field] !== undefined)];
    const field = given.find((name) => !isLocalizedText(manifest[name]));
    return field === undefined ? null : manifestIssue('manifestLocalizedText', { field });
  },
};

export const enginesRule: PluginManifestRule = {
  // Only the form of the ranges can be judged when productVersion is undefined.
  issue: ({ engines }, { productVersion }) => pluginEnginesIssue(engines, productVersion),
};

/**
 * Adapts the lookup by path to the test that the entry checks expect. The kind of resource is
 * dropped, and without entryExists the result is undefined, not a test that always says yes.
 */
function resourceTest({ entryExists }: PluginManifestOptions): BuildResourceTest | undefined {
  return entryExists && ((_kind, path) => entryExists(path));
}

export const modulesRule: PluginManifestRule = {
  issue({ main, featureEntries, workerEntries, hostCodecs, hostDescriptors }, options) {
    // The path is checked for its form first, so entryExists is never asked about a main that is
    // not a package path.
    if (!isPackageArtifactPath(main)) return manifestIssue('manifestMain');
    // The comparison with false matters: without a lookup the optional call gives undefined, and
    // that must not count as a missing file.
    if (options.entryExists?.(main) === false) return manifestIssue('manifestMainMissing', { path: main });
    const exists = resourceTest(options);
    // The first issue found is the answer. Feature entries also get main, because a feature that
    // names the main file is refused as a duplicate. Descriptors come last since they refer to
    // codecs, which have passed by then; absent codecs become an empty list.
    return (
      pluginFeatureEntriesIssue(featureEntries, exists, main) ??
      pluginWorkerEntriesIssue(workerEntries, exists) ??
      pluginHostCodecsIssue(hostCodecs, exists) ??
      pluginHostDescriptorsIssue(hostDescriptors, exists, hostCodecs ?? [])
    );
  },
};

export const assetsRule: PluginManifestRule = {
  issue: ({ assets }) => pluginManifestAssetsIssue(assets),
};

const BUILD_FIELDS = ['visualScripts', 'packageData'];
/**
 * An absent list and an empty one both pass; a repeated path does not.
 */
const isBuildList = optional(distinct(listOf(isPackageArtifactPath, 0, MAX_PLUGIN_BUILD_PATHS)));

export const buildRule: PluginManifestRule = {
  // The default covers undefined alone, so a missing block passes as an empty record while null
  // goes on to the record test.
  issue({ build = {} }) {
    if (!isRecord(build)) return manifestIssue('manifestBuild');
    // Unknown fields are looked for only after both lists pass. With packageData holding 'a//b',
    // the field reported is build.packageData, even if the block has an unknown member as well.
    const field = BUILD_FIELDS.find((name) => !isBuildList(build[name]));
    if (field === undefined) return unknownFieldIssue(build, BUILD_FIELDS, 'build');
    return manifestIssue('manifestBuildPaths', { field: `build.${field}`, max: MAX_PLUGIN_BUILD_PATHS });
  },
};

export const capabilitiesRule: PluginManifestRule = {
  issue({ capabilities, optionalCapabilities }) {
    if (pluginCapabilityDeclarationsValid(capabilities, optionalCapabilities)) return null;
    // The pair has failed, so the first list is tested alone to find which one to name. If 'http'
    // stands in both lists, capabilities passes by itself and optionalCapabilities is reported.
    const field = pluginCapabilityDeclarationsValid(capabilities) ? 'optionalCapabilities' : 'capabilities';
    return manifestIssue('manifestCapabilities', { field, known: PLUGIN_CAPABILITIES.join(', ') });
  },
};

const areReadPaths = optional(listOf(isPluginReadPath, 0, MAX_PLUGIN_HOME_PATHS));
/**
 * A write entry may be a plain path or an object with path, kind and scope. It is valid when the
 * parser gives anything but null.
 */
const areWritePaths = optional(listOf((path) => pluginWritePathEntry(path) !== null, 0, MAX_PLUGIN_HOME_PATHS));

export const homePathsRule: PluginManifestRule = {
  issue({ readPaths, writePaths }) {
    // Read paths are judged first, so a manifest with both lists wrong reports the read paths.
    if (!areReadPaths(readPaths)) return manifestIssue('manifestReadPaths', { max: MAX_PLUGIN_HOME_PATHS });
    return areWritePaths(writePaths) ? null : manifestIssue('manifestWritePaths', { max: MAX_PLUGIN_HOME_PATHS });
  },
};

export const dataRule: PluginManifestRule = {
  issue({ dataScope = 'project', dataSchema }) {
    // An absent scope means 'project', but null is refused because the default does not replace
    // it.
    if (dataScope !== 'project' && dataScope !== 'machine') return manifestIssue('manifestDataScope');
    return pluginSchemaDeclarationIssue(dataSchema);
  },
};
