/*
 * Translates calls made by a plugin's actor into the owner, ref and holder arguments of the
 * resource registry. Methods that name only a ref go through one helper that first checks the call
 * is current. Methods that also name a file let the root files turn root and location into a path,
 * a check and a control, which the registry receives together. No state is kept here.
 */
import type { PluginRef } from '#contracts/plugin-api/contracts/refs.ts';
import type { PluginResourceWritePolicy } from '#contracts/plugin-api/resources/records.ts';
import { assertPluginCallCurrent } from '../runtime/broker/contract.ts';
import type { PluginFileActor } from './contract.ts';
import type { PluginResourceRegistry } from './registry.ts';
import type { PluginRootFiles } from './roots/root-files.ts';

export type PluginResourceEffects = ReturnType<typeof createPluginResourceEffects>;

/** The resource registry as one plugin meets it: in its window, as its installation, with the files of its roots. */
export function createPluginResourceEffects(files: PluginRootFiles, resources: PluginResourceRegistry) {
  /** The window, the ref and the holder, as the registry takes them. */
  function held(actor: PluginFileActor, ref: PluginRef): [string, PluginRef, string] {
    // This throws before the registry is touched. The tuple is spread into the calls below, so its
    // order must match their first three parameters.
    assertPluginCallCurrent(actor);
    return [actor.ownerId, ref, actor.installationId];
  }

  return {
    // Being async turns a refusal thrown by resourceLocation into a rejection, and gives the
    // broker's table the promise it chains on.
    async snapshot(actor: PluginFileActor, root: PluginRef, location: string) {
      const { path, authorize, control } = files.resourceLocation(actor, root, location, 'read');
      return resources.snapshot(actor.ownerId, path, authorize, actor.installationId, control);
    },
    async writeInto(
      actor: PluginFileActor,
      resource: PluginRef,
      root: PluginRef,
      location: string,
      policy: PluginResourceWritePolicy,
    ) {
      // The 'write' mode yields beforeMutation in place of authorize. The registry takes the
      // holder before the ref here, so the tuple from held would not fit.
      const { path, beforeMutation, control } = files.resourceLocation(actor, root, location, 'write');
      return resources.writeInto(actor.ownerId, actor.installationId, resource, path, policy, beforeMutation, control);
    },
    stat: (actor: PluginFileActor, resource: PluginRef) => resources.stat(...held(actor, resource)),
    // Reads also receive the actor as their control, since it carries both the abort signal and
    // assertCurrent.
    readText: (actor: PluginFileActor, resource: PluginRef) => resources.readText(...held(actor, resource), actor),
    openStream: (actor: PluginFileActor, resource: PluginRef) => resources.openStream(...held(actor, resource)),
    readStream: (actor: PluginFileActor, stream: PluginRef) => resources.readStream(...held(actor, stream), actor),
    closeStream: (actor: PluginFileActor, stream: PluginRef) => resources.closeStream(...held(actor, stream)),
    close: (actor: PluginFileActor, resource: PluginRef) => resources.close(...held(actor, resource)),
  };
}
