import { sha256Hex } from '#contracts/shared/json/index.ts';
import { canonicalWorkspacePath, type PlatformId } from './workspace-path.ts';

/** Names a workspace folder in requests, without its path. Throws for a path without a canonical form. */
export function workspaceIdentifier(folder: string, platform: PlatformId): string {
  return `workspace:${sha256Hex(canonicalWorkspacePath(folder, platform))}`;
}

/** The folder, as the window writes it, that a request's `workspaceId` names; null when none does. */
export function folderSpellingFor(
  request: { readonly workspaceId?: unknown },
  folders: readonly string[],
  platform: PlatformId | undefined,
): string | null {
  const { workspaceId } = request;
  if (typeof workspaceId !== 'string' || !platform) return null;
  const isNamed = (folder: string): boolean => {
    try {
      return workspaceIdentifier(folder, platform) === workspaceId;
    } catch {
      return false;
    }
  };
  return folders.find(isNamed) ?? null;
}

/** Keys what the developer workflow keeps for a root; it is the `workspaceId` of that root's requests. */
export const workspaceKey = workspaceIdentifier;
