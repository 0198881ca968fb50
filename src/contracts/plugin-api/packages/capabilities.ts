/** What a manifest may ask for, which tier is served it, and which declaration meets which need. */
import type { PluginTrustTier } from '../contracts/identity.ts';
import { distinct, listOf } from '../workers/argument-primitives/shapes.ts';
import { manifestProperty, manifestValues } from './manifest-reading.ts';

export const PLUGIN_FILE_SCOPES = Object.freeze(['private', 'workspace', 'picked'] as const);
export type PluginFileScope = (typeof PLUGIN_FILE_SCOPES)[number];

export const PLUGIN_SCOPED_FILE_CAPABILITIES = Object.freeze([
  'files-private',
  'files-workspace',
  'files-picked',
] as const);
export const FILES_CAPABILITY_CANDIDATES = Object.freeze(['files', ...PLUGIN_SCOPED_FILE_CAPABILITIES] as const);

const STANDARD_CAPABILITIES = Object.freeze([
  ...FILES_CAPABILITY_CANDIDATES,
  'http',
  'secrets',
  'exec',
  'service',
  'terminal-location',
  // These reach only what the manifest's dependencies and the product's catalogues both name.
  'external-config',
  'host-service',
  'network-tunnel',
] as const);

export const PLUGIN_CAPABILITIES = Object.freeze([
  ...STANDARD_CAPABILITIES,
  'agent-orchestration',
  'external-credential',
  'managed-opencode',
  'private-network',
] as const);
export type PluginCapability = (typeof PLUGIN_CAPABILITIES)[number];

export function isPluginCapability(value: unknown): value is PluginCapability {
  return PLUGIN_CAPABILITIES.some((capability) => capability === value);
}

export function pluginWorkerCapabilitiesFor(tier: PluginTrustTier): readonly PluginCapability[] {
  return tier === 'product' ? PLUGIN_CAPABILITIES : STANDARD_CAPABILITIES;
}

/** The required capabilities, then the optional ones. Declared is not granted: that is the person's to say. */
export function pluginDeclaredCapabilities(manifest: unknown): PluginCapability[] {
  const lists = ['capabilities', 'optionalCapabilities'].map((field) => manifestProperty(manifest, field));
  return [...new Set(lists.flatMap(manifestValues))].filter(isPluginCapability);
}

/** The declared capabilities that meet a need: "files" meets every file scope, and any file scope meets "files". */
export function pluginCapabilityCandidates<Declared extends string>(
  declared: readonly Declared[],
  capability: string,
): Declared[] {
  return candidatesFor(capability).filter((candidate): candidate is Declared =>
    declared.includes(candidate as Declared),
  );
}

function candidatesFor(capability: string): readonly string[] {
  if (capability === 'files') return FILES_CAPABILITY_CANDIDATES;
  return PLUGIN_SCOPED_FILE_CAPABILITIES.some((scoped) => scoped === capability) ? ['files', capability] : [capability];
}

/** What the plugin's file methods may reach. `permits` says whether this installation may use a capability now. */
export function pluginFileScopes(
  manifest: unknown,
  builtin: boolean,
  permits: (capability: PluginCapability) => boolean,
): PluginFileScope[] {
  const declared = pluginDeclaredCapabilities(manifest);
  const holds = (capability: PluginCapability): boolean => declared.includes(capability) && permits(capability);
  const namesScopes = PLUGIN_SCOPED_FILE_CAPABILITIES.some((scoped) => declared.includes(scoped));
  if ((builtin && !namesScopes) || holds('files')) return [...PLUGIN_FILE_SCOPES];
  return PLUGIN_FILE_SCOPES.filter((scope) => holds(`files-${scope}`));
}

const isCapabilityList = distinct(listOf(isPluginCapability, 0, PLUGIN_CAPABILITIES.length));

/** Either list may be absent, and no name stands twice in the two together. */
export function pluginCapabilityDeclarationsValid(required: unknown = [], optional: unknown = []): boolean {
  return isCapabilityList(required) && isCapabilityList(optional) && !optional.some((name) => required.includes(name));
}
