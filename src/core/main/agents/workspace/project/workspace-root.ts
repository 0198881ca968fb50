import { realpathSync } from 'node:fs';
import path from 'node:path';
import type { PluginRef } from '#contracts/plugin-api/contracts/refs.ts';
import { isSameFsPath } from '../../../platform/paths/comparable-path.ts';
import { agentWorkspaceIdentity } from '../identity.ts';

export interface WindowRoots {
  list(ownerId: string): readonly PluginRef[];
  pathOf(ownerId: string, ref: unknown, pluginId?: string, installationId?: string): string | null;
}

export function identityOf(folder: string, platform?: NodeJS.Platform): string | null {
  try {
    return agentWorkspaceIdentity(folder, platform);
  } catch {
    return null;
  }
}

/**
 * The folder that a task's workspace names, if the window has it open. `folder` is the project as the window spells it:
 * the name may come from a path that leads to the open folder through a link.
 */
export function resolveAgentWorkspaceRoot(
  roots: WindowRoots,
  ownerId: string,
  workspaceId: string,
  folder: string | null = null,
  platform?: NodeJS.Platform,
): string | null {
  const live = roots.list(ownerId).flatMap((ref) => roots.pathOf(ownerId, ref) ?? []);
  const named = live.find((root) => identityOf(root, platform) === workspaceId);
  if (named !== undefined) return named;
  if (folder === null || !path.isAbsolute(folder) || identityOf(folder, platform) !== workspaceId) return null;
  try {
    const real = realpathSync(folder);
    return live.find((root) => isSameFsPath(root, real)) ?? null;
  } catch {
    return null;
  }
}
