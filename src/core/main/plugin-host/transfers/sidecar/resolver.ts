/*
 * Turns the references a plugin holds into file paths that a sidecar transfer can read or write.
 * The factory binds a resolver to one window and plugin, and resolveTransferSlot uses that
 * resolver to make one frozen slot per field. Reads use the source path itself, while writes go to
 * a staging path derived from the destination and the binding id. Failures on either side come out
 * as one transfer error with the original as its cause.
 */
import type { PluginRef } from '#contracts/plugin-api/contracts/refs.ts';
import type { Page } from '#contracts/shared/shell/index.ts';
import type { FileAccess } from '../../../filesystem/access/file-access.ts';
import type { PluginResourceRegistry } from '../../resources/registry.ts';
import { transferTargetIdentity } from '../../resources/targets/identity.ts';
import type { PluginTargetRegistry } from '../../resources/targets/registry.ts';
import type { TransferResolver, TransferSlot } from './contract.ts';
import { PluginTransferError } from './errors.ts';
import { stagingPathFor } from './staging-path.ts';

export interface TransferResolverPorts {
  readonly targets: Pick<PluginTargetRegistry, 'pickedPath' | 'savePath' | 'close' | 'completeAdoptedSave'>;
  readonly resources: Pick<PluginResourceRegistry, 'spooledPath' | 'stat'>;
  readonly access: Pick<FileAccess, 'assert'>;
  /** What a plugin may reach depends on the window's project, also when a queue or a sidecar asks. */
  readonly runFor: <Answer>(window: Page, work: () => Answer) => Answer;
  readonly windowOwnerId: (window: Page) => string;
  /** Throws for a plugin that has none. */
  readonly subjectFor: (pluginId: string) => { readonly installationId: string };
}

export type TransferResolverFactory = (window: Page, pluginId: string) => TransferResolver;

/** The files that a plugin holds in a window, as a sidecar may read or write them. */
export function createPluginTransferResolver(deps: TransferResolverPorts): TransferResolverFactory {
  const { targets, resources } = deps;
  return (window, pluginId) => {
    const ownerId = deps.windowOwnerId(window);
    // Runs the check inside the window's context and passes on the path that the check returns,
    // which callers use instead of the one they put in.
    const assertAccess = (path: string, mode: 'read' | 'write'): string =>
      deps.runFor(window, () => deps.access.assert(path, mode, pluginId));

    // Null means that the reference is not a picked file, whatever the reason, so source() goes on
    // to try it as a spooled resource.
    function pickedPath(ref: PluginRef): string | null {
      try {
        return targets.pickedPath(ownerId, pluginId, ref);
      } catch {
        return null;
      }
    }

    return {
      source(ref) {
        const picked = pickedPath(ref);
        // The prefix keeps a picked file and a resource with equal handles from sharing a key.
        if (picked !== null) return { path: assertAccess(picked, 'read'), key: `picked:${ref.handle}` };
        const { installationId } = deps.subjectFor(pluginId);
        // Size and digest are known for a spooled resource. A picked file is returned without
        // them.
        const { bytes, digest } = resources.stat(ownerId, ref, installationId);
        return {
          path: resources.spooledPath(ownerId, ref, installationId),
          key: `resource:${ref.handle}`,
          bytes,
          digest,
        };
      },
      target(ref) {
        const destination = targets.savePath(ownerId, pluginId, ref);
        return { path: assertAccess(destination, 'write'), key: `save:${ref.handle}` };
      },
      spendTarget: (ref) => targets.close(ownerId, ref, pluginId),
      completeTarget: (ref) => targets.completeAdoptedSave(ownerId, pluginId, ref),
      authorizeWrite: (path) => assertAccess(path, 'write'),
    };
  };
}

type WireSlot = { readonly source: PluginRef; readonly once?: string | undefined } | { readonly target: PluginRef };

export function resolveTransferSlot(
  bindingId: string,
  field: string,
  slot: WireSlot,
  resolver: TransferResolver,
): TransferSlot {
  // The destination is kept beside the staging path, together with its identity as it was when the
  // slot was resolved.
  if ('target' in slot) {
    const { target } = slot;
    try {
      const { path: destination, key } = resolver.target(target);
      const targetIdentity = transferTargetIdentity(destination);
      const hostPath = stagingPathFor(destination, bindingId);
      return Object.freeze({
        field,
        direction: 'write',
        hostPath,
        key,
        exclusive: true,
        destination,
        targetIdentity,
        target,
      });
    } catch (cause) {
      throw new PluginTransferError('targetUnknown', 'that save target is not held', { cause });
    }
  }
  const { source, once } = slot;
  try {
    // The rest picks up bytes and digest where the source gave them, so slots for picked files
    // simply lack both.
    const { path: hostPath, key, ...known } = resolver.source(source);
    // A once value replaces the file's key: with "a1" the key is "once:a1" and the slot is
    // exclusive, even if another slot reads the same file. Without it, the slots of one file share
    // its key and are not exclusive.
    const use = once === undefined ? { key, exclusive: false } : { key: `once:${once}`, exclusive: true, once };
    return Object.freeze({ field, direction: 'read', hostPath, ...use, ...known });
  } catch (cause) {
    throw new PluginTransferError('sourceUnknown', 'that source is not held', { cause });
  }
}
