export type FileAccessMode = 'read' | 'write';

/** The rights over files that a plugin's capabilities give: its own directory, the project, files picked for it. */
export type PluginFileScope = 'private' | 'workspace' | 'picked';

export type PluginFileCapability = 'files' | 'files-private' | 'files-workspace' | 'files-picked';

/** What an enabled plugin may reach in one project. */
export interface PluginPathDeclaration {
  readonly id: string;
  /** Paths below the home directory, from the manifest. */
  readonly readPaths: readonly string[];
  readonly writePaths: readonly string[];
  readonly workspaceAccess: boolean;
  /** Absent for plugins whose manifest names paths in place of capabilities. */
  readonly fileScopes?: readonly PluginFileScope[];
  readonly dataDirectory?: string;
  /** Where a declared home path really lives for this project; nothing when it has no place there. */
  readonly homeLocation?: (entry: string) => string | undefined;
}

/** A declared home path and the place it was moved to. */
export interface HomeAlias {
  readonly from: string;
  readonly to: string;
}

/** What a plugin may reach, in canonical paths. */
export interface PluginAccess {
  readonly read: readonly string[];
  /** The private data directory first. */
  readonly write: readonly string[];
  readonly workspaceAccess: boolean;
  readonly fileScopes: readonly PluginFileScope[] | undefined;
  readonly privateRoot: string;
  readonly homeAliases: readonly HomeAlias[];
}

/** Paths that a person picked for a plugin. */
export interface PluginGrants {
  readonly read: Set<string>;
  readonly write: Set<string>;
}
