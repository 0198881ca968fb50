/*
 * Builds the plugin manager together with the services that other plugin features share. An
 * installed-set change, a changed enablement state and a consent notice marked as coming from
 * elsewhere all end in `announce`, which drops the access policy and tells the windows the
 * manager's current install generation. Retiring a plugin takes a separate path: the binding to
 * the manager runs the steps that features have added to `retirement`, beside the host's own
 * revocation. The manager, consent journal and notices refer to each other through closures, so
 * the order of construction matters.
 */
import type { Page } from '#contracts/shared/shell/index.ts';
import { endObservationTurn } from '../../platform/paths/observations.ts';
import { selectE2EPrivateHttpGrants } from '../../ipc/plugins/automation-selections.ts';
import type { PluginListings } from '../../ipc/plugins/packages/listing-channels.ts';
import { createPluginListings } from '../../ipc/plugins/packages/listings.ts';
import { PluginQuiesceBroadcaster } from '../../ipc/plugins/quiesce-broadcaster.ts';
import type { PluginRuntimeChannelPorts } from '../../ipc/plugins/runtime-contract.ts';
import { bindPluginRuntimeRevocation } from '../../ipc/plugins/runtime-revocation.ts';
import { pluginDirectories } from '../../plugin-host/manager/directories.ts';
import { PluginManager } from '../../plugin-host/manager/plugin-manager.ts';
import { readBuiltinDeployment } from '../../plugin-host/packages/admission/builtins/deployment.ts';
import { PluginConsentJournal } from '../../plugin-host/permissions/consent/journal.ts';
import { createPluginConsentJournalStore } from '../../plugin-host/permissions/consent/store.ts';
import type { PluginConfirmationPorts } from '../../plugin-host/permissions/questions.ts';
import { createIpcPluginPrincipals, type IpcPluginPrincipals } from '../../plugin-host/principals/principals.ts';
import { applyPluginReadPaths } from '../compose-workspace.ts';
import type { HostFeature, HostServices } from '../feature.ts';
import { managerCollaborators } from './manager-collaborators.ts';

/** What every feature of the plugin host builds on. */
export interface PluginCore {
  /** Supply its ports with `usePorts`, and set its hooks, from a feature that loads `withManager`. */
  readonly manager: PluginManager;
  readonly principals: IpcPluginPrincipals;
  readonly quiesce: PluginQuiesceBroadcaster;
  /** For `confirmPluginSecretImport` and `confirmPluginOriginGrant`. */
  readonly confirmations: PluginConfirmationPorts;
  /** Add what must happen beside the `revoke` steps when a plugin is retired in a window, or all are. */
  readonly retirement: {
    /**
     * Each step gets the window and the plugin being retired; a promise it returns is awaited
     * before the invalidation counts as done.
     */
    readonly invalidate: Set<(page: Page, pluginId: string) => unknown>;
    readonly stopContainers: Set<() => unknown>;
  };
  readonly runtimePorts: PluginRuntimeChannelPorts;
  readonly listings: PluginListings;
}

/** Tells the windows when what may run has changed, also when a file was edited or another process did it. */
function createChangeNotices(host: HostServices, quiesce: PluginQuiesceBroadcaster, generation: () => number) {
  // Enablement is read inside each window's own context, since the answer may differ between
  // windows. Joining them into one string makes the comparison a plain `!==`: flipping a plugin in
  // one of two windows changes the string, and so does a window opening or closing.
  const switches = (): string =>
    JSON.stringify(
      host.registry.list().map(({ page }) => host.contexts.run(page, () => host.settings.pluginEnablementStates())),
    );
  let announced = switches();
  const announce = (): void => {
    // The snapshot is retaken first, so a settings event that follows the same change finds
    // nothing new and does not announce it twice.
    announced = switches();
    endObservationTurn();
    // The policy is dropped before the windows hear of the change, so what they ask for in
    // response is judged afresh.
    host.access.invalidatePolicy();
    quiesce.changed(generation());
  };
  return {
    announce,
    onSettingsChanged(): void {
      // A settings change that leaves every enablement state as it was stops here and costs the
      // windows nothing.
      if (switches() !== announced) announce();
    },
  };
}

export function composeManager(host: HostServices): HostFeature & { readonly services: PluginCore } {
  const { shell, registry, rooms, access, diagnostics, reportFailure, pluginStartup } = host;
  const quiesce = new PluginQuiesceBroadcaster(() => registry.list().map(({ page }) => page));
  // `manager` is declared further down. The closure reads it only when something is announced; an
  // announcement before that assignment would throw.
  const changes = createChangeNotices(host, quiesce, () => manager.installGeneration());
  // With a window, the options also carry it as `typedFor`; without one, the spread adds nothing
  // and the box has no parent window.
  const show: PluginConfirmationPorts['show'] = (options, window) =>
    shell.messageBox({ ...options, ...(window && { typedFor: window }) }, window);
  const consent = new PluginConsentJournal({
    store: createPluginConsentJournalStore(host.userDataDirectory),
    reportFailure,
    // A decision made elsewhere may change what runs here, so it is announced in full. One made in
    // this process only needs the cached policy dropped.
    notify(_installationId, elsewhere) {
      endObservationTurn();
      if (elsewhere) changes.announce();
      else access.invalidatePolicy();
    },
  });
  const manager: PluginManager = new PluginManager({
    store: host.settings,
    directories: pluginDirectories(host),
    consent,
    diagnostics,
    reportFailure,
    show,
    worker: host.worker,
    signingPolicy: readBuiltinDeployment(host.built).policy,
    packagesEnabled: pluginStartup.pluginsAvailable,
    composition: pluginStartup.pluginHost,
    privateHttpGrants: selectE2EPrivateHttpGrants(host.commandLine, host.environment),
  });
  manager.onQuiesce = (notice) => quiesce.quiesce(notice);
  manager.onInstalledSetChanged = changes.announce;
  manager.onMachineKeysChanged = () => host.announcer.changed();
  // Settings ask the manager at each lookup, so they follow the installed set without being told
  // of changes.
  host.settings.usePluginMachineKeys((id) => manager.machineKeysOf(id));

  const principals = createIpcPluginPrincipals(manager, {
    record: (event) => diagnostics.record(event),
    // A window without resources still needs an owner id, so page 7 becomes `renderer:7`.
    rendererOwnerId: (page) => rooms.resourcesOf(page)?.scope.ownerId ?? `renderer:${page.id}`,
  });
  // Both sets start empty and are read anew at each retirement, so a step added after the binding
  // below still runs.
  const retirement: PluginCore['retirement'] = { invalidate: new Set(), stopContainers: new Set() };
  const unbind = bindPluginRuntimeRevocation(manager, {
    report: (error) =>
      reportFailure({
        ownerId: 'main:plugins',
        operationId: 'plugin.runtime.retire',
        code: 'plugin_revoke_failed',
        message: 'A plugin could not be retired in a window',
        error,
      }),
    invalidate(page, pluginId) {
      access.invalidatePolicy();
      // `Promise.try` turns a synchronous throw into a rejection, so one failing step does not
      // keep the later ones from starting.
      return Promise.all([...retirement.invalidate].map((step) => Promise.try(step, page, pluginId)));
    },
    revoke: (page, pluginId) => host.revokePluginResources(page, pluginId, 'authority-revoked'),
    resources: rooms,
    principals: principals.principals,
    stopContainers: () => Promise.all([...retirement.stopContainers].map((step) => Promise.try(step))),
  });

  const runtimePorts: PluginRuntimeChannelPorts = {
    plugins: manager,
    principals: principals.principals,
    revokePluginResources: host.revokePluginResources,
    // Quiesce notices reach a window's bookkeeping from here on; the `principals` release step
    // below is the counterpart that takes the window out again.
    ensureRendererResources(page) {
      rooms.resourcesFor(page);
      quiesce.enlist(page);
    },
    applyPluginReadPaths: () => applyPluginReadPaths(host),
  };
  const confirmations: PluginConfirmationPorts = {
    packageName: (pluginId) => manager.localizedManifest(pluginId)?.name,
    windowFor: (page) => registry.windowFor(page),
    show,
  };
  const listings = createPluginListings(runtimePorts);
  return {
    services: { manager, principals, quiesce, confirmations, retirement, runtimePorts, listings },
    provides: managerCollaborators(host, manager, principals),
    release: {
      principals({ page }) {
        quiesce.release(page);
        return principals.principals.clear(page);
      },
    },
    revoke: { principal: ({ page, pluginId, reason }) => principals.revokePrincipal(page, pluginId, reason) },
    onSettingsChanged: () => changes.onSettingsChanged(),
    shutdown: {
      pluginPublication: () => manager.disposePublication(),
      // Revocation is unbound before the journal goes.
      lifecycle() {
        unbind();
        consent.dispose();
      },
    },
  };
}
