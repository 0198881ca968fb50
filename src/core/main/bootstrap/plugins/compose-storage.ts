/*
 * Builds plugins' transactional storage, their secrets and the private files of their processes,
 * and offers them to pages over channels and to containers through the data plane. Transactions
 * lie at the bottom: effects are built on them, and secrets on the effects. Recovery of the
 * transactions runs first, while abandoned private files are dealt with only once the host has
 * started. Process code gets at the private files and secret values through `processHooks`, which
 * is filled in here.
 */
import path from 'node:path';
import { systemClock as clock } from '#core/shared/lifecycle/clock.ts';
import { registerPluginSecretIpc, registerStorageTransactionIpc } from '../../ipc/plugins/storage-channels.ts';
import { createPluginStorageFamily } from '../../ipc/plugins/storage-data-plane.ts';
import { attachPluginUpdateIpc } from '../../ipc/plugins/packages/update-participants.ts';
import { realPathOrParent } from '../../platform/paths/real-path.ts';
import { confirmPluginSecretImport } from '../../plugin-host/permissions/questions.ts';
import { unknownResource } from '../../plugin-host/resources/errors.ts';
import { createPluginResourceBytes } from '../../plugin-host/resources/transfer-resources.ts';
import type { PluginDataPlane } from '../../plugin-host/runtime/broker/data-plane.ts';
import { createPluginSecrets, type PluginSecrets } from '../../plugin-host/secrets/effects.ts';
import type { PluginSecretImportPorts } from '../../plugin-host/secrets/import.ts';
import { PluginPrivateFiles, recoverAbandonedPrivateFiles } from '../../plugin-host/secrets/private-files.ts';
import { PluginSecretDraftSessions } from '../../plugin-host/secrets/session-drafts.ts';
import { createPluginStorageTransactions, pluginConfigIn } from '../../plugin-host/storage/transactions/composition.ts';
import { createPluginStorageEffects } from '../../plugin-host/storage/transactions/effects.ts';
import type { HostFeature } from '../feature.ts';
import type { WindowOwner } from '../release.ts';
import type { PluginProcessHooks } from './compose-process-rights.ts';
import type { PluginResources } from './compose-resources.ts';
import type { PluginHostServices } from './feature.ts';

/** Whoever puts a plugin's secret into a request or a program takes it from here. */
export interface PluginStorage extends HostFeature {
  readonly secrets: PluginSecrets;
  /** `of(actor).wire(handle)` is the value of a draft that a host-bound call names. */
  readonly draftSessions: PluginSecretDraftSessions;
  readonly privateFiles: PluginPrivateFiles;
}

function importPorts(host: PluginHostServices, { pluginResources }: PluginResources): PluginSecretImportPorts {
  const ask = confirmPluginSecretImport(host.confirmations);
  const resourceBytes = createPluginResourceBytes(pluginResources, (pluginId) => {
    const installationId = host.plugins.installationIdOf(pluginId);
    // Without an installation there is nothing to look the resource up under, so the read is
    // refused before it begins.
    if (installationId === null) throw unknownResource('this snapshot is not held by this window');
    return installationId;
  });
  return {
    resourceBytes: (resource, maxBytes, actor) =>
      resourceBytes(actor.ownerId, actor.pluginId, resource, maxBytes, actor),
    async confirm(facts, { senderId }) {
      // The question is put to the window that sent the import. If that window is gone, the answer
      // is no and nobody is asked.
      const window = host.registry.list().find(({ page }) => page.id === senderId);
      return window !== undefined && (await ask(window.page, facts));
    },
  };
}

/** Plugins' private data and secret slots. What a crash left is rolled forward before any plugin is listed. */
export function composeStorage(
  host: PluginHostServices,
  dataPlane: PluginDataPlane,
  resources: PluginResources,
  processHooks: PluginProcessHooks,
): PluginStorage {
  const { manager, settings, instances, principals } = host;
  // A caller that has only a message still reports an error with a stack, made from that message.
  const reportFailure = (message: string, error: unknown = new Error(message)): void =>
    host.reportFailure({
      ownerId: 'main:plugins',
      operationId: 'plugin.storage',
      code: 'plugin_storage_failed',
      message,
      error,
    });
  const manifestFor = (pluginId: string): unknown => manager.admittedManifest(pluginId);
  const transactions = createPluginStorageTransactions({
    userDataDir: host.userDataDirectory,
    settings,
    secrets: host.secrets,
    manifestOf: (pluginId) => manager.readManifest(pluginId),
    activeWorkspace: () => settings.activeWorkspace,
    report: reportFailure,
  });
  // This comes before the effects, channels and data plane below are set up, so that no call
  // through them meets a transaction left half done.
  transactions.recoverAll();
  // With plugins disabled nothing is updated, and there is no graph to take part in.
  if (manager.packagesAvailable) attachPluginUpdateIpc(manager, { storage: transactions });

  const effects = createPluginStorageEffects(transactions, manifestFor);
  const secrets = createPluginSecrets({
    store: host.secrets,
    storage: effects,
    clock,
    manifestFor,
    imports: importPorts(host, resources),
    onDispatchedEffect: (pluginId) => host.plugins.onDispatchedEffect(pluginId),
    activeFolder: () => settings.activeWorkspace,
    isHostOwnedSecret: (key) => manager.ports.isHostOwnedSecret(key),
    rootFolder(ownerId, root) {
      // A root has its real path, while a project's state is kept under the path by which it was opened.
      const real = resources.pluginRoots.pathOf(ownerId, root);
      // Without an active workspace the empty array vanishes in `flat`: null with the roots /a and
      // /b leaves /a and /b. The active one stands first, so it wins when two folders have the
      // same real path.
      const opened = [settings.activeWorkspace ?? [], host.access.workspaceRoots()].flat();
      // For a project opened as /home/link, which points to /data/app, the root's path is
      // /data/app and the result is /home/link. Null means that no opened folder matches the root.
      return opened.find((folder) => realPathOrParent(folder) === real) ?? null;
    },
  });
  const draftSessions = new PluginSecretDraftSessions();
  registerStorageTransactionIpc(host, effects);
  registerPluginSecretIpc(host, secrets, draftSessions);
  dataPlane.join(
    createPluginStorageFamily({
      effects,
      secrets,
      draftSessions,
      principals,
      clock,
      // The active workspace is read on each call, so a change of project also changes the config
      // that is looked up.
      pluginConfig: (pluginId) => pluginConfigIn(settings, pluginId, settings.activeWorkspace),
      reportFailure: (error) => reportFailure('A secret draft could not be settled', error),
    }),
  );

  const privateHomes = path.join(host.userDataDirectory, 'plugin-private-files');
  // Each instance has a directory under its own id, so that a later start can ask whether the
  // instance behind a directory is still alive.
  const privateFiles = new PluginPrivateFiles(path.join(privateHomes, instances.id));
  processHooks.privateFiles = privateFiles;
  processHooks.resolveSidecarSecret = async (owner, binding) => {
    // Checked before any secret is read: a binding that names a resource is refused, and so is a
    // plugin without the `secrets` permission. As the function is async, the caller sees a
    // rejection and not a throw.
    if ('resource' in binding || !manager.allows(owner.pluginId, 'secrets')) throw principals.principalDenied();
    return secrets.bindingValue(owner, binding);
  };
  // Transactions are dropped by page id and secrets by owner id, so both are needed. Without
  // `pluginId` this covers the whole window, with it only that one plugin.
  const forget = ({ page, ownerId }: WindowOwner, pluginId?: string): void => {
    transactions.dropSender(page.id, pluginId);
    secrets.forget(ownerId, pluginId);
  };
  return {
    secrets,
    draftSessions,
    privateFiles,
    project: { revokeProjectSessions: (window) => forget(window) },
    release: { pluginSecrets: (window) => forget(window) },
    revoke: { pluginSecrets: (plugin) => forget(plugin, plugin.pluginId) },
    async onStarted() {
      // The liveness check is there for other instances that run beside this one on the same user
      // data. The result counts the files that were kept: 0 stays silent, 2 is reported as two
      // files.
      const left = await recoverAbandonedPrivateFiles(privateHomes, (instance) => instances.isAlive(instance));
      if (left > 0) reportFailure(`${left} private files of an ended instance could not be proven ours and were kept`);
    },
    shutdown: { lifecycle: () => privateFiles.recover() },
  };
}
