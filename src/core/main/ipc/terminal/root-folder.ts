import type { Page } from '#contracts/shared/shell/index.ts';

export interface RootFolderPorts<Root> {
  readonly ownerOf: (page: Page) => string;
  /** The windows' plugin roots. Both answer nothing for a root that is not open there. */
  readonly roots: {
    pathOf(ownerId: string, root: Root, pluginId: string, installationId: string): string | null | undefined;
    resolve(
      ownerId: string,
      root: Root,
      relativePath: string,
      plugin: { pluginId: string; installationId: string },
    ): string | null | undefined;
  };
  /** The canonical path of a folder that the plugin may read; throws for any other. */
  readonly authorizeFolder: (folder: string, pluginId: string) => string;
}

/** The folder that a plugin names within one of its roots, for a process to start in. */
export function resolveRootCwd<Root>(
  { ownerOf, roots, authorizeFolder }: RootFolderPorts<Root>,
  page: Page,
  root: Root,
  relativePath: string,
  installationId: string,
  pluginId: string,
): string {
  const ownerId = ownerOf(page);
  const folder =
    relativePath === ''
      ? roots.pathOf(ownerId, root, pluginId, installationId)
      : roots.resolve(ownerId, root, relativePath, { pluginId, installationId });
  if (!folder) throw new Error('root_unknown: this root is not open for this window');
  return authorizeFolder(folder, pluginId);
}
