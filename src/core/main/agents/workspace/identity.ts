import { workspaceIdentifier } from '#core/shared/platform/workspace-identifier.ts';
import type { PlatformId } from '#core/shared/platform/workspace-path.ts';

/** How agents' tasks name the folder that they work in, without its path. The window names it alike. */
export function agentWorkspaceIdentity(folder: string, platform: NodeJS.Platform = process.platform): string {
  return workspaceIdentifier(folder, platform as PlatformId);
}
