/*
 * Composes the files and data that plugins hold: roots, resources, text streams and chosen
 * targets. `createServices` builds the registries and the effects on top of them; the same
 * services then back the channels and the family that joins the data plane. Holdings are kept by
 * window owner id, so the project, release and revoke steps can drop them for a project change, a
 * closed window or a single plugin. Spooled data lies in a folder per running instance, removed at
 * shutdown or swept by a later start.
 */
import path from 'node:path';
import { createBulkFileEffects } from '../../filesystem/effects/bulk-file-effects.ts';
import { createPathFileEffects } from '../../filesystem/effects/path-file-effects.ts';
import { registerWorkspaceRootFsIpc } from '../../ipc/filesystem/root-channels.ts';
import { registerPluginTargetIpc } from '../../ipc/filesystem/target-channels.ts';
import {
  createPluginCallActors,
  withResourceRefusals,
  type PluginResourceServices,
} from '../../ipc/plugins/resources/resource-calls.ts';
import { registerPluginResourceIpc } from '../../ipc/plugins/resources/resource-channels.ts';
import { createPluginResourceComposition } from '../../ipc/plugins/resources/resource-composition.ts';
import { createPluginResourceFamily } from '../../ipc/plugins/resources/resource-data-plane.ts';
import { pluginLabel } from '../../plugin-host/permissions/disclosure.ts';
import { createPluginResourceEffects } from '../../plugin-host/resources/effects.ts';
import { createPluginRootFiles } from '../../plugin-host/resources/roots/root-files.ts';
import { removeQuietly, sweepAbandonedSpools } from '../../plugin-host/resources/spool/directories.ts';
import { createPluginTargetEffects } from '../../plugin-host/resources/targets/effects.ts';
import type { PluginDataPlane } from '../../plugin-host/runtime/broker/data-plane.ts';
import type { HostFeature } from '../feature.ts';
import { authorizeWebPreviewConsumer, productLocationFile, productRootDirectory } from '../plugin-ports.ts';
import type { PluginHostServices } from './feature.ts';

/** Later features take the registries, `files` and `retireRef` from here. */
export interface PluginResources extends HostFeature, PluginResourceServices {}

/**
 * Builds the registries first, then `files` on the roots, then the effects on `files`: each layer
 * takes the one before it, so the order is fixed.
 */
function createServices(host: PluginHostServices, spoolRoot: string): PluginResourceServices {
  const { access, contexts, manager, plugins, principals, windowOwnerId } = host;
  const { onDispatchedEffect, installationIdOf } = plugins;
  const composition = createPluginResourceComposition(
    () => spoolRoot,
    (ownerId) => {
      // An owner id leads back to its window by searching the open ones; a destroyed page is
      // skipped even if it is still listed.
      const window = host.registry.list().find(({ page }) => !page.destroyed && windowOwnerId(page) === ownerId);
      // Workspace roots depend on the window's context, so they are read inside it. Null means
      // that no live window has this owner, which is different from a window with no roots.
      return window ? contexts.run(window.page, () => access.workspaceRoots()) : null;
    },
  );
  const { pluginRoots: roots, pluginResources: resources, pluginTargets: targets } = composition;
  const files = createPluginRootFiles({
    access,
    roots,
    privateDataDirectory: (pluginId) => manager.pluginDataDir(pluginId),
    onDispatchedEffect,
    trashItem: (entry) => host.shell.trash(entry),
  });
  return {
    ...composition,
    files,
    effects: createPluginResourceEffects(files, resources),
    targetEffects: createPluginTargetEffects({ access, targets, resources, onDispatchedEffect }),
    actors: createPluginCallActors({ principals, windowOwnerId, installationIdOf }),
    async admitDeclaredRoot(actor, declaredPath) {
      // A declared path that matches no product directory is refused as a denied principal.
      const directory = productRootDirectory(host, actor.pluginId, declaredPath);
      if (directory === null) throw principals.principalDenied();
      // A path that the host resolves to a location file gets a read-only root; any other declared
      // directory may be written to.
      const isReadOnly = productLocationFile(host, actor.pluginId, declaredPath) !== null;
      return files.productRoot(actor, directory, isReadOnly ? 'read' : 'write');
    },
  };
}

/** The roots, snapshots, text streams and chosen files that plugins hold. Nothing is on disk until one is spooled. */
export function composeResources(host: PluginHostServices, dataPlane: PluginDataPlane): PluginResources {
  const { access, shell, instances } = host;
  const { onDispatchedEffect } = host.plugins;
  const spools = path.join(host.userDataDirectory, 'plugin-spool');
  // Each running instance has its own folder under `plugin-spool`, so two instances never write to
  // the same one and a sweep can tell them apart by name.
  const spoolRoot = path.join(spools, instances.id);
  const services = createServices(host, spoolRoot);
  const { pluginRoots: roots, pluginResourceText: lines, pluginTextStreams: streams } = services;
  const { pluginResources: resources, pluginTargets: targets } = services;

  // Registering through this wrapper lets the three groups of channels below refuse resource calls
  // in the same way.
  const channels = withResourceRefusals(host.channels);
  registerWorkspaceRootFsIpc(channels, services, access);
  registerPluginResourceIpc(channels, services, (png) => shell.clipboard.writePng(png));
  registerPluginTargetIpc(channels, services, {
    access,
    shell,
    windowFor: (page) => host.registry.windowFor(page) ?? undefined,
    // Read from the context current at the call, so it is the calling window's project, or null
    // when there is none.
    projectFolder: () => host.contexts.current()?.folder ?? null,
    packageName: (pluginId) => pluginLabel(pluginId, host.confirmations.packageName(pluginId)),
  });
  const pathFiles = createPathFileEffects({ access, onDispatchedEffect, trash: (entry) => shell.trash(entry) });
  const bulkFiles = createBulkFileEffects(access, onDispatchedEffect);
  dataPlane.join(createPluginResourceFamily(services, pathFiles, bulkFiles, host.manager));

  return {
    ...services,
    provides: {
      rootGrantIds: (ownerId) => roots.grantIds(ownerId),
      async sealWebPreviewImage(page, principal, png) {
        // Authorization comes first: it throws before any bytes are stored, and the owner and
        // installation it returns decide who holds the image.
        const { ownerId, installationId } = authorizeWebPreviewConsumer(host, page, principal);
        return resources.sealBytes(ownerId, installationId, png, { mediaType: 'image/png', name: 'web-preview.png' });
      },
    },
    project: {
      // On a project change the window stays open, so transfers are dropped but the root registry
      // is not cleared; `syncRoots` then brings its roots in line with the new folders.
      revokeProjectSessions({ ownerId }) {
        for (const holder of [lines, streams, resources, targets]) holder.forget(ownerId);
        roots.forgetTransfers(ownerId);
      },
      syncRoots: ({ ownerId }, folders) => roots.sync(ownerId, folders),
      forgetProductRoots: ({ ownerId }) => roots.forgetProducts(ownerId),
    },
    release: {
      // A closing window, unlike a project change, loses its roots altogether.
      pluginRoots: ({ ownerId }) => roots.forget(ownerId),
      resourceTextIndexes: ({ ownerId }) => lines.forget(ownerId),
      textStreams: ({ ownerId }) => streams.forget(ownerId),
      resources: ({ ownerId }) => resources.forget(ownerId),
      targets: ({ ownerId }) => targets.forget(ownerId),
    },
    revoke: {
      resourceTextIndexes: ({ ownerId, installationId }) => lines.forgetPlugin(ownerId, installationId),
      textStreams: ({ ownerId, installationId }) => streams.forgetPlugin(ownerId, installationId),
      resources: ({ ownerId, installationId }) => resources.forgetPlugin(ownerId, installationId),
      // Takes the plugin id as well as the installation, while targets below are kept by plugin id
      // alone.
      pluginRoots: ({ ownerId, installationId, pluginId }) =>
        roots.forgetInstallation(ownerId, installationId, pluginId),
      targets: ({ ownerId, pluginId }) => targets.forgetPlugin(ownerId, pluginId),
    },
    // Folders left by instances that are no longer alive are removed after the start. This
    // instance's own folder stays, since its id counts as alive.
    onStarted: () => sweepAbandonedSpools(spools, (instance) => instances.isAlive(instance)),
    shutdown: { lifecycle: () => removeQuietly(spoolRoot) },
  };
}
