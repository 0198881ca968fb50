/*
 * Connects the host for plugin visuals to windows, package files and resources, and puts its
 * operations on channels. A call arrives with a page and a principal, `actors` turns these into an
 * actor, and `callerOf` adds the window and the install generation before the visual host acts.
 * Events go the other way, from the visual host through `deliver` to the page of the window.
 * Visuals are released when their project, window or plugin goes away.
 */
import path from 'node:path';
import { VISUAL_BRIDGE_SCRIPT } from '#contracts/plugin-api/views/visuals/port.ts';
import { sendEvent } from '#contracts/shared/channels/host.ts';
import { pluginVisualChannels as rows } from '#contracts/shared/channels/plugins/visuals.ts';
import { systemClock } from '#core/shared/lifecycle/clock.ts';
import { withResourceRefusals } from '../../ipc/plugins/resources/resource-calls.ts';
import type { VisualCaller, VisualHostPorts } from '../../plugin-host/runtime/visuals/contract.ts';
import { PluginVisualHost } from '../../plugin-host/runtime/visuals/visual-host.ts';
import type { HostFeature } from '../feature.ts';
import type { PluginResources } from './compose-resources.ts';
import type { PluginHostServices } from './feature.ts';

/** The pages with which plugins draw: shown above a window's own, or hidden for one render. */
export function composeVisuals(
  host: PluginHostServices,
  { pluginResources: resources, actors }: PluginResources,
  decoder: VisualHostPorts['decoder'],
): HostFeature {
  const { manager, contexts, shell } = host;
  // Looked up afresh for each use, since a window may close between two calls. A destroyed page
  // counts as no window, and the ports below then give null or do nothing.
  const windowOf = (ownerId: string) =>
    host.registry.list().find(({ page }) => !page.destroyed && host.windowOwnerId(page) === ownerId);
  const visuals = new PluginVisualHost({
    shell,
    decoder,
    stage: resources,
    clock: systemClock,
    bridgeScript: path.join(host.built, 'runtime', VISUAL_BRIDGE_SCRIPT),
    // A visual outlives the request that opens it.
    createView: (windowId, options) => contexts.outside(() => windowOf(windowId)?.createView(options) ?? null),
    manifest: (pluginId) => manager.containerPlacement(pluginId)?.manifest ?? null,
    readAsset: (pluginId, file) => manager.readPackageBytes(pluginId, file),
    async readResource(windowId, pluginId, ref, maxBytes) {
      const installationId = host.plugins.installationIdOf(pluginId);
      if (installationId === null) return null;
      // The recorded size is tested before the read, so an oversized resource is not loaded. With
      // a limit of 1000, a record of 1000 bytes is read and one of 1001 gives `too-large`. Null is
      // the answer for a plugin with no installation.
      if (resources.recordOf(windowId, ref, installationId).bytes > maxBytes) return 'too-large';
      return resources.readOwned(windowId, installationId, ref, maxBytes);
    },
    workbenchPid: async (windowId) => (await windowOf(windowId)?.page.processId()) ?? null,
    deliver(windowId, event) {
      const page = windowOf(windowId)?.page;
      // An event for a window that has gone is dropped, as nobody is left to draw for.
      if (page) contexts.outside(() => sendEvent(page, rows.onVisualEvent, event));
    },
  });
  // The manager's authority gets the same object that the channels use, so both act on one set of
  // visuals.
  manager.authority.visuals = visuals;

  // The owner id doubles as the window id, which is what `windowOf` compares. The generation is
  // read on each call, so a caller carries the one in force at that moment and not the one from
  // composing.
  const callerOf = (actor: ReturnType<typeof actors.running>): VisualCaller => ({
    ...actor,
    windowId: actor.ownerId,
    generation: manager.installGeneration(),
  });
  const running = (...values: Parameters<typeof actors.running>): VisualCaller => callerOf(actors.running(...values));
  const channels = withResourceRefusals(host.channels);
  channels.handle(rows.visualOpen, (call, principal, request) => visuals.open(running(call, principal), request));
  channels.handle(rows.visualRender, (call, principal, request) => visuals.render(running(call, principal), request));
  channels.handle(rows.visualFocus, (call, principal, id) => visuals.focus(running(call, principal), id));
  channels.handle(rows.visualModel, (call, principal, id, model, modelRevision) =>
    visuals.model(running(call, principal), id, { model, modelRevision }),
  );
  // A view is hidden and closed after its plugin has stopped, too.
  channels.handle(rows.visualBounds, (call, principal, id, bounds, visible) => {
    const actor = actors.closing(call, principal);
    // Unlike `running`, `closing` may yield no actor; the call then ends quietly.
    if (actor) visuals.bounds(callerOf(actor), id, bounds, visible);
  });
  channels.handle(rows.visualClose, (call, principal, id) => {
    const actor = actors.closing(call, principal);
    if (actor) visuals.close(callerOf(actor), id);
  });

  // A change of project and a closed window release everything of the owner. A revocation names
  // the plugin too, so the visuals of other plugins in that window stay.
  return {
    project: { revokeProjectSessions: ({ ownerId }) => visuals.release(ownerId) },
    release: { containerSessions: ({ ownerId }) => visuals.release(ownerId) },
    revoke: { containerSessions: ({ ownerId, pluginId }) => visuals.release(ownerId, pluginId) },
    shutdown: { lifecycle: () => visuals.dispose() },
  };
}
