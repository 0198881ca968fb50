/** Where the files lie that one subscription follows: below one open root of the plugin, or below any of them. */
import path from 'node:path';
import type { PluginRef } from '#contracts/plugin-api/contracts/refs.ts';
import type { PluginWorkerSubscriptionFilter } from '#contracts/plugin-api/workers/subscriptions.ts';
import type { FileAccess } from '../../../filesystem/access/file-access.ts';
import { isInsideFsPath } from '../../../platform/paths/comparable-path.ts';
import { realPathOrParent } from '../../../platform/paths/real-path.ts';
import { PluginRootError } from '../../resources/errors.ts';
import type { PluginRootRegistry } from '../../resources/roots/registry.ts';
import { assertPluginCallCurrent } from '../../runtime/broker/contract.ts';
import type { PluginServiceCaller } from '../plugin-services/contract.ts';

export interface PluginSubscriptionLocation {
  isCurrent(): boolean;
  /** With "/" between the parts, and empty for the root itself. Null for whatever the plugin may not read here. */
  relative(target: unknown): string | null;
  /** The same within one turn, for real paths that the plugin may read. */
  locator(): (realPath: string) => string | null;
}

interface HeldRoot extends PluginRef {
  readonly path: string;
}

/** Throws "root_unknown" for a named root that isn't open for the plugin. */
export function capturePluginSubscriptionLocation(
  actor: PluginServiceCaller,
  roots: Pick<PluginRootRegistry, 'list' | 'pathOf'>,
  access: Pick<FileAccess, 'allows'>,
  filter: PluginWorkerSubscriptionFilter | undefined,
): PluginSubscriptionLocation {
  const { ownerId, pluginId, installationId } = actor;
  const pathOf = (ref: PluginRef): string | null => {
    const held = roots.pathOf(ownerId, ref, pluginId, installationId);
    return held !== null && access.allows(held, 'read', pluginId) ? held : null;
  };
  const capture = (): readonly HeldRoot[] =>
    (filter?.root ? [filter.root] : roots.list(ownerId)).map((ref) => {
      const held = pathOf(ref);
      if (held === null) throw new PluginRootError('root_unknown', 'this root is not open for this package');
      return Object.freeze({ handle: ref.handle, revision: ref.revision, path: held });
    });
  assertPluginCallCurrent(actor);
  const named = filter?.root && capture();

  const current = (): readonly HeldRoot[] | null => {
    try {
      assertPluginCallCurrent(actor);
      const held = named ?? capture();
      return held.length > 0 && held.every((root) => !named || pathOf(root) === root.path) ? held : null;
    } catch {
      return null;
    }
  };
  const locator = (): ((realPath: string) => string | null) => {
    const deepestFirst = (current() ?? []).toSorted((left, right) => right.path.length - left.path.length);
    return (realPath) => {
      const root = deepestFirst.find((held) => isInsideFsPath(realPath, held.path));
      return root ? relativeTo(root.path, realPath) : null;
    };
  };
  return Object.freeze<PluginSubscriptionLocation>({
    isCurrent: () => current() !== null,
    relative(target) {
      if (typeof target !== 'string') return null;
      const realPath = realPathOrParent(target);
      return access.allows(realPath, 'read', pluginId) ? locator()(realPath) : null;
    },
    locator,
  });
}

function relativeTo(root: string, inner: string): string {
  const rest = inner.slice(root.length);
  const relative = rest.startsWith(path.sep) ? rest.slice(1) : rest;
  return path.sep === '/' ? relative : relative.replaceAll(path.sep, '/');
}
