/*
 * Turns a tool's id into an installed folder, and an entry's relative path into a file proven to
 * lie in that folder. The catalogue is validated once, when the manager is built, and each later
 * request reads that validated copy. A request prefers a shipped tool; otherwise it picks the
 * target for the platform and processor and hands it to the `acquire` it was given. The manager
 * keeps no record of what it has installed, so repeated requests go to `acquire` again.
 */
import path from 'node:path';
import { isInsideFsPath, isSameFsPath } from '../../../platform/paths/comparable-path.ts';
import { realPathOrParent } from '../../../platform/paths/real-path.ts';
import { developerToolDefinition, resolveDeveloperToolTarget, validateDeveloperToolCatalog } from './catalog.ts';
import {
  type DeveloperToolCatalog,
  developerToolError,
  type DeveloperToolId,
  type DeveloperToolSource,
  type InstalledTool,
  throwIfCancelled,
  type ToolProgress,
} from '../../../language-services/packages/developer-tools.ts';
import { executableIdentity } from './executables.ts';

export interface ToolManagerOptions extends Pick<DeveloperToolSource, 'acquire' | 'shipped'> {
  readonly catalog: unknown;
  readonly platform?: NodeJS.Platform | undefined;
  readonly arch?: string | undefined;
}

/** Installs the tools of a catalogue on demand. */
export class DeveloperToolManager {
  readonly catalog: DeveloperToolCatalog;
  readonly #options: ToolManagerOptions;

  /** Throws for a catalogue with any fault. */
  constructor(options: ToolManagerOptions) {
    this.catalog = validateDeveloperToolCatalog(options.catalog);
    this.#options = options;
  }

  async ensure(
    toolId: DeveloperToolId,
    onProgress?: (progress: ToolProgress) => void,
    signal?: AbortSignal,
  ): Promise<InstalledTool> {
    const { acquire, shipped, platform = process.platform, arch = process.arch } = this.#options;
    throwIfCancelled(signal);
    developerToolDefinition(this.catalog, toolId);
    // Asked before a target is resolved, so a shipped tool does not depend on the catalogue's
    // targets for this platform.
    const own = shipped?.(toolId);
    if (own) return own;
    const { tool, target } = resolveDeveloperToolTarget(this.catalog, toolId, `${platform}-${arch}`);
    const { root, markerSha256 } = await acquire({
      ...target,
      packageId: toolPackageId(toolId),
      version: tool.version,
      onProgress: ({ state, bytes, total, detail }) => onProgress?.({ toolId, state, bytes, total, detail }),
      ...(signal && { signal }),
    }).catch((error: unknown) => {
      // Comes before the rethrow so that cancelling is reported as such, whatever error `acquire`
      // failed with.
      throwIfCancelled(signal);
      throw error;
    });
    return { root, version: tool.version, digest: markerSha256 };
  }
}

export function toolPackageId(toolId: DeveloperToolId): string {
  return `devtool-${toolId}`;
}

/** The absolute path of a file that really lies inside an installed tool. `name` is for the failures. */
export function resolvePayloadEntry(name: string, payloadRoot: string, entry: string): string {
  // Splitting on both separators lets one spelling of an entry work on each platform. Empty
  // segments are ignored by `resolve`, so a leading "/" does not restart at the root, but ".." can
  // still climb out and is caught next.
  const file = path.resolve(payloadRoot, ...entry.split(/[/\\]/));
  if (!isInsideFsPath(file, payloadRoot) || isSameFsPath(file, payloadRoot)) {
    throw developerToolError('VORN_DEVTOOL_INSTALL_FAILED', `${name} entry escapes its payload`);
  }
  const identity = executableIdentity(file);
  // The first check saw only the written path. This one compares resolved paths on both sides, so
  // a link in the payload that leads out is refused, while a payload root that itself lies behind
  // a link still passes.
  if (!identity || !isInsideFsPath(identity.realPath, realPathOrParent(payloadRoot))) {
    throw developerToolError('VORN_DEVTOOL_INSTALL_FAILED', `${name} payload does not contain its entrypoint`);
  }
  return file;
}
