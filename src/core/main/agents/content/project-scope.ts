import { realpathSync } from 'node:fs';
import { isInsideFsPath } from '../../platform/paths/comparable-path.ts';

export interface AgentProjectPorts {
  readonly platform?: NodeJS.Platform;
  readonly projectKey: () => string;
  /** Null without a project. */
  readonly activeFolder: () => string | null;
  readonly windowOwners: () => readonly string[];
  /** The real paths of all roots that a window's plugins hold. */
  readonly rootsOf: (windowOwnerId: string) => readonly string[];
}

/** The open project, as agents' content and workspaces see it. */
export interface AgentProjectScope {
  key(): string;
  /** Whether a path lies in the project, or in a root that a window holds. */
  holdsOrigin(originRoot: unknown): boolean;
}

function realPathOf(folder: string): string {
  try {
    return realpathSync(folder);
  } catch {
    return folder;
  }
}

export function createAgentProjectScope({
  platform = process.platform,
  projectKey,
  activeFolder,
  windowOwners,
  rootsOf,
}: AgentProjectPorts): AgentProjectScope {
  return Object.freeze({
    key: projectKey,
    holdsOrigin(originRoot: unknown) {
      const folder = activeFolder();
      if (folder === null || typeof originRoot !== 'string' || originRoot === '') return false;
      const roots = [realPathOf(folder), ...windowOwners().flatMap(rootsOf)];
      return roots.some((root) => isInsideFsPath(originRoot, root, platform));
    },
  });
}
