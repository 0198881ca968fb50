/*
 * Joins the target registry, the resource registry and file permissions into the three file
 * effects a plugin can ask for: writing content to a save target, exporting a resource to one, and
 * taking a snapshot of a picked file. Plugins pass refs, and the paths behind them are looked up
 * here. Permission is asked when an effect starts and again while it runs, because a target or a
 * grant may change during the awaits.
 */
import type { PluginRef } from '#contracts/plugin-api/contracts/refs.ts';
import { MAX_PLUGIN_TARGET_WRITE_BYTES } from '#contracts/plugin-api/resources/records.ts';
import type { FileAccess } from '../../../filesystem/access/file-access.ts';
import { authorizeFor, beforePluginFileWrite } from '../../../filesystem/effects/actor.ts';
import { assertPluginCallCurrent } from '../../runtime/broker/contract.ts';
import type { PluginFileActor } from '../contract.ts';
import type { PluginResourceRegistry } from '../registry.ts';
import { pickedSnapshotError } from './picked-errors.ts';
import type { TargetContent } from './publication.ts';
import type { PluginTargetRegistry } from './registry.ts';

export interface PluginTargetEffectPorts {
  readonly access: FileAccess;
  readonly targets: PluginTargetRegistry;
  readonly resources: PluginResourceRegistry;
  readonly onDispatchedEffect: (pluginId: string) => void;
}

export type PluginTargetEffects = ReturnType<typeof createPluginTargetEffects>;

/** Reads the files that were picked for a plugin and writes its save targets. `FileAccess` is asked for each. */
export function createPluginTargetEffects({ access, targets, resources, onDispatchedEffect }: PluginTargetEffectPorts) {
  async function write(actor: PluginFileActor, target: PluginRef, content: TargetContent): Promise<PluginRef> {
    assertPluginCallCurrent(actor);
    const { ownerId, pluginId } = actor;
    const authorize = authorizeFor(access, actor, 'write');
    // Looks the path up without spending the target, so a refusal before the write leaves it
    // usable.
    const destination = targets.savePath(ownerId, pluginId, target);
    const announced = beforePluginFileWrite(actor, onDispatchedEffect, authorize);
    // The registry calls the announcing check once, before it takes the target. The last argument
    // runs before the bytes are staged and again just before they are published, so permission is
    // asked anew at both points.
    return targets.write(ownerId, pluginId, target, content, announced, () => void authorize(destination));
  }

  return {
    write,

    /** The bytes never pass through the plugin. */
    async exportResource(actor: PluginFileActor, target: PluginRef, resource: PluginRef): Promise<PluginRef> {
      const { ownerId, installationId } = actor;
      return write(
        actor,
        target,
        await resources.readOwned(ownerId, installationId, resource, MAX_PLUGIN_TARGET_WRITE_BYTES, actor),
      );
    },

    async snapshotPicked(actor: PluginFileActor, picked: PluginRef): Promise<PluginRef> {
      const { ownerId, pluginId, installationId } = actor;
      const pathNow = (): string => targets.pickedPath(ownerId, pluginId, picked);
      const allow = authorizeFor(access, actor, 'read');
      // Looks the target up again at each authorization, so a handle that was closed, has expired
      // or lost its folder stops the snapshot even after it began.
      const authorize = (candidate: string): string => {
        pathNow();
        return allow(candidate);
      };
      try {
        return await resources.snapshot(ownerId, pathNow(), authorize, installationId, actor);
      } catch (error) {
        throw pickedSnapshotError(error);
      }
    },
  };
}
