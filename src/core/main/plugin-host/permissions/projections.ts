/** What the rest of the host gets of the plugins' permissions: paths, terminal locations, and files that close. */
import {
  PLUGIN_SCOPED_FILE_CAPABILITIES,
  pluginDeclaredCapabilities,
  pluginFileScopes,
} from '#contracts/plugin-api/packages/capabilities.ts';
import type { PluginManifest } from '#contracts/plugin-api/packages/manifest.ts';
import { isPluginReadPath, pluginWritePaths } from '#contracts/plugin-api/packages/paths.ts';
import { terminalLocationContributionIssue } from '#contracts/plugin-api/views/terminal-locations.ts';
import type { PluginPathDeclaration } from '../../filesystem/access/access-contract.ts';
import type { FileAccess } from '../../filesystem/access/file-access.ts';
import type { DeclaredTerminalLocation } from '../../terminal/locations/contract.ts';
import type { PluginRuntimeFacts } from './capability-authority.ts';
import type { PluginConsentJournal } from './consent/journal.ts';
import { WHOLE_SCOPE_KEY } from './consent/scopes.ts';

/** The first plugin to offer a scheme keeps it. */
export function collectTerminalLocationProviders(
  ids: readonly string[],
  runtimeOf: (id: string) => PluginRuntimeFacts | null,
  permits: (id: string) => boolean,
): DeclaredTerminalLocation[] {
  // Keyed by scheme, and a Map keeps insertion order, so the answer follows the order of the ids.
  // If 'a' and 'b' both offer one scheme and 'a' comes first, only the entry of 'a' is returned.
  const providers = new Map<string, DeclaredTerminalLocation>();
  for (const pluginId of ids) {
    const runtime = runtimeOf(pluginId);
    // A product plugin passes without its permission being asked for. Any other tier needs permits
    // to say yes.
    if (!runtime || (runtime.admission.tier !== 'product' && !permits(pluginId))) continue;
    for (const contribution of runtime.manifest.contributes?.terminalLocations ?? []) {
      // A contribution with an issue is skipped before it can take the scheme, so a later plugin
      // with a valid one still gets it.
      if (terminalLocationContributionIssue(contribution) !== null || providers.has(contribution.scheme)) continue;
      providers.set(contribution.scheme, { pluginId, contribution });
    }
  }
  return [...providers.values()];
}

/**
 * Decides whether the plugin has unscoped file access. A declared "files" is settled by its
 * permission alone. Without it, only a builtin plugin that declares none of the scoped file
 * capabilities qualifies.
 */
function hasLegacyFileAccess(manifest: PluginManifest, builtin: boolean, permitsFiles: () => boolean): boolean {
  const declared = pluginDeclaredCapabilities(manifest);
  // Asked first, so that denying "files" takes it from a builtin plugin too.
  if (declared.includes('files')) return permitsFiles();
  return builtin && !PLUGIN_SCOPED_FILE_CAPABILITIES.some((scoped) => declared.includes(scoped));
}

export function collectDeclaredPluginPaths(
  plugins: readonly { readonly id: string; readonly builtin: boolean }[],
  enabled: (id: string) => boolean,
  manifestOf: (id: string) => PluginManifest | null,
  dataDirectory: (id: string) => string,
  homeLocation: (id: string, declared: string) => string | null,
  permits?: (id: string, capability: string) => boolean,
): PluginPathDeclaration[] {
  return plugins.flatMap(({ id, builtin }) => {
    // The manifest is looked up only for an enabled plugin. One that is disabled or has no
    // manifest adds no entry at all.
    const manifest = enabled(id) ? manifestOf(id) : null;
    if (!manifest) return [];
    // Without a permits function, a declared "files" counts as permitted.
    const legacy = hasLegacyFileAccess(manifest, builtin, () => permits?.(id, 'files') ?? true);
    // Undefined and an empty list differ here. Undefined means that scopes don't apply, and
    // workspaceAccess falls back to legacy or builtin. An empty list is truthy, so it is kept and
    // yields no workspace access, even for a builtin plugin.
    const fileScopes =
      permits && !legacy ? pluginFileScopes(manifest, false, (capability) => permits(id, capability)) : undefined;
    return {
      id,
      readPaths: builtin ? (manifest.readPaths ?? []).filter(isPluginReadPath) : [],
      writePaths: builtin ? pluginWritePaths(manifest).map(({ path }) => path) : [],
      workspaceAccess: fileScopes ? fileScopes.includes('workspace') : legacy || builtin,
      ...(fileScopes && { fileScopes }),
      dataDirectory: dataDirectory(id),
      // Turns null into undefined, which is how the declaration says that there is no location.
      homeLocation: (declared) => homeLocation(id, declared) ?? undefined,
    };
  });
}

export interface FilePermissionHolder {
  readonly consent: PluginConsentJournal;
  isBuiltin(id: string): boolean;
  allows(id: string, capability: string): boolean;
}

/** Ties an open file to the permission that admits it. The answer lets go without closing. */
export function retainPluginFilePermission(
  plugins: FilePermissionHolder,
  access: Pick<FileAccess, 'fileCapabilityFor'>,
  pluginId: string,
  target: string,
  close: () => void,
): () => void {
  // Null means that no capability admits the plugin to this target, and the file is then refused
  // like one whose permission is denied.
  const capability = access.fileCapabilityFor(target, pluginId);
  // For a builtin plugin 'files' is enough by itself; in the other cases the holder's allows has
  // the word.
  const isAllowed =
    capability !== null &&
    ((capability === 'files' && plugins.isBuiltin(pluginId)) || plugins.allows(pluginId, capability));
  if (!isAllowed) {
    // The file is closed before the throw, so a caller that gets the error has no handle left to
    // release.
    close();
    throw new Error('plugin_file_permission_revoked');
  }
  // No await lies between the check above and this registration, so a decision can't slip in
  // between and leave an open file that the journal doesn't know of.
  const installationId = plugins.consent.installationFor(pluginId);
  const resource = { installationId, capability, scopeKey: WHOLE_SCOPE_KEY, resourceClass: 'resource-handle', close };
  return plugins.consent.registerDerived(resource);
}
