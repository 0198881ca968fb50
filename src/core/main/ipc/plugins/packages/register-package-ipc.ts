/*
 * Lets a builtin plugin lease a library package as an assembled bundle, and close that lease
 * again. An ensure request goes from principal to plugin to installation, reserves a lease,
 * installs the package, assembles and digests the bundle, and then publishes the reservation.
 * Failure after the reservation cancels it. The page's life is followed throughout, so a page that
 * has gone gets neither progress nor a lease.
 */
import { type ChannelRegistrar, sendEvent } from '#contracts/shared/channels/host.ts';
import { packageChannels } from '#contracts/shared/channels/lsp.ts';
import type { PluginPrincipal } from '#contracts/shared/channels/principal.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import type { Page } from '#contracts/shared/shell/index.ts';
import { pluginPackageCatalogDigest } from '../../../language-services/packages/catalog/generations.ts';
import type { LspPackageManager } from '../../../language-services/packages/manager.ts';
import { recordedPluginPackageClosureDigest } from '../../../plugin-host/packages/bundle-closure.ts';
import { assemblePluginBundle, closureOf } from './library-bundle.ts';
import type { PackagePluginCollaborators } from './package-contract.ts';

export interface PackageIpcPorts extends Pick<
  PackagePluginCollaborators,
  'isBuiltin' | 'manifestFor' | 'packageAuthorityBindings' | 'packageLeases'
> {
  /** Null for a principal that was not issued to that window. */
  readonly resolveIssuedPrincipal: (page: Page, principal: PluginPrincipal) => string | null;
  readonly installationFor: (pluginId: string) => string | null;
  readonly ownerOf: (page: Page) => string;
  /** Fires when the present life of the page ends. */
  readonly lifeOf: (page: Page) => AbortSignal;
  readonly manager: () => Promise<LspPackageManager>;
  readonly bundlesRoot: () => string;
  readonly onDispatchedEffect?: (pluginId: string) => void;
}

export function registerPackageIpc(ipc: ChannelRegistrar, deps: PackageIpcPorts): void {
  ipc.handle(packageChannels.pkgEnsure, async ({ page }, packageId, principal) => {
    const pluginId = deps.resolveIssuedPrincipal(page, principal);
    // An unknown principal and a plugin that is not builtin get the same message, so the caller
    // can't tell them apart.
    if (pluginId === null || !deps.isBuiltin(pluginId)) throw new Error(t('ipcErrors.packageBuiltinOnly'));
    const installationId = deps.installationFor(pluginId);
    if (installationId === null) throw new Error(t('ipcErrors.pluginPrincipalDenied'));
    // Read before the first await, so it is the life that made the request. Read later, it could
    // belong to the page's next life, and the checks below would pass wrongly.
    const life = deps.lifeOf(page);
    const bindings = deps.packageAuthorityBindings(deps.manifestFor(pluginId), packageId, process.platform);
    const leases = deps.packageLeases();
    // Stands outside the `try`: if no place is free there is no reservation to cancel, and nothing
    // has been installed.
    const reservation = leases.reserve(deps.ownerOf(page), installationId, packageId, bindings);
    try {
      const manager = await deps.manager();
      // The result is dropped. A throw here ends the request before the effect is reported and
      // before anything is installed.
      closureOf(manager, packageId);
      deps.onDispatchedEffect?.(pluginId);
      await manager.ensureInstalled(packageId, (progress) => {
        if (!life.aborted) sendEvent(page, packageChannels.onPackageInstallProgress, progress);
      });
      // The drain is handed over as a callback, so users of the package are stopped when the
      // assembly asks for it and not on every request.
      const root = await assemblePluginBundle(manager, deps.bundlesRoot(), packageId, () =>
        leases.drainPackage(packageId),
      );
      const closureDigest = await recordedPluginPackageClosureDigest(root);
      // Checked after the last await. From here to `publish` the code runs without a pause, so the
      // page can't end in between.
      if (life.aborted) throw new Error(t('ipcErrors.pluginPrincipalDenied'));
      if (closureDigest === null) throw new Error('package_closure_changed: the assembled bundle has no digest');
      const { packages } = manager.catalog;
      const version = packages[packageId]?.version ?? '';
      return reservation.publish(root, version, closureDigest, pluginPackageCatalogDigest(packages));
    } catch (error) {
      // Also covers a throw by `publish` itself. The error goes on to the caller.
      reservation.cancel();
      throw error;
    }
  });

  ipc.handle(packageChannels.pkgClose, ({ page }, lease, principal) => {
    const pluginId = deps.resolveIssuedPrincipal(page, principal);
    const installationId = pluginId === null ? null : deps.installationFor(pluginId);
    // A principal that resolves to nothing, or a plugin without an installation, closes nothing
    // and raises no error.
    if (installationId !== null) deps.packageLeases().close(deps.ownerOf(page), installationId, lease);
  });
}
